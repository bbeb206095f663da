import { expect, test } from 'vitest';
import { splitReply } from './splitReply.ts';

const bytes = (text: string) => Buffer.byteLength(text);

test.each([
  ['short', 'Hello', 10, ['Hello']],
  ['nothing', ' \n ', 10, []],
  ['between lines', 'one two\nthree\nfour', 14, ['one two\nthree', 'four']],
  ['a line too long', 'alpha beta gamma delta', 12, ['alpha beta', 'gamma delta']],
  ['no blank at all', 'abcdefghij', 4, ['abcd', 'efgh', 'ij']],
  ['never inside of a character', '😀😀😀', 5, ['😀😀', '😀']],
])('%s', (_, text, limit, parts) => {
  expect(splitReply(text, { limit })).toEqual(parts);
});

test('a block of code that is cut is one in both parts', () => {
  const lines = Array.from({ length: 8 }, (_, index) => `call(${index});`);
  const text = `See:\n\`\`\`ts\n${lines.join('\n')}\n\`\`\`\nDone.`;
  const parts = splitReply(text, { limit: 50 });
  expect(parts.length).toBeGreaterThan(2);
  for (const part of parts) {
    expect(part.length).toBeLessThanOrEqual(50);
    expect(part.match(/```/g)?.length ?? 0).toSatisfy(count => count % 2 === 0);
  }
  expect(parts[1]).toMatch(/^```ts\ncall/);
  const code = parts.join('\n').match(/call\(\d\);/g);
  expect(code).toEqual(lines);
  expect(parts.at(-1)).toContain('Done.');
});

test('a longer fence holds shorter ones', () => {
  const text = `\`\`\`\`\n${'a\n'.repeat(20)}\`\`\`\n${'*b*\n'.repeat(20)}\`\`\`\``;
  for (const part of splitReply(text, { limit: 40 })) expect(part).toMatch(/^````\n[\s\S]*\n````$/);
});

test('bytes count where the platform counts them', () => {
  const text = '请用手机扫描二维码。'.repeat(40);
  const parts = splitReply(text, { limit: 100, measure: bytes });
  expect(Math.max(...parts.map(bytes))).toBeLessThanOrEqual(100);
  expect(parts.join('')).toBe(text);
});
