import { expect, test } from 'vitest';
import { readSources } from '../projectSources.ts';
import { findSlowText } from './slowPatterns.ts';
import { findPatterns } from './sourcePatterns.ts';

const shipped = readSources().filter(({ file }) => !/\.test\.|^packages\/testkit\//.test(file));

// Repositories, models, servers and chats write texts of any length, and while a pattern reads one, no key
// counts. Usual remedies: `(?<!x)x+$`, `[ \t]*` behind `^`, and `{0,1000}` or `(?:end|$)` for what may have
// no end.
test('no pattern of the program takes minutes on a hostile text', { timeout: 120_000 }, () => {
  const patterns = findPatterns(shipped);
  expect(patterns.length).toBeGreaterThan(1000);
  const slow: string[] = [];
  for (const { source, flags, place } of patterns) {
    const text = findSlowText(source, flags);
    if (text) slow.push(`${place} /${source}/${flags} on ${JSON.stringify(text)}`);
    // Each takes some seconds.
    if (slow.length >= 10) break;
  }
  expect(slow).toEqual([]);
});

test.each([
  [/[.,]+$/, 'slow'],
  [/(?<![.,])[.,]+$/, 'fine'],
  [/<!--[\s\S]*?-->/g, 'slow'],
  [/<!--[\s\S]*?(?:-->|$)/g, 'fine'],
  [/\$\{[^}]+\}/y, 'slow'],
  [/\$\{[^}]{1,1000}\}/y, 'fine'],
  [/^#\s+(.*?)\s*#*\s*$/, 'slow'],
])('%s is %s', ({ source, flags }, verdict) => {
  expect(findSlowText(source, flags) ? 'slow' : 'fine').toBe(verdict);
});

test('a pattern is found wherever it stands', () => {
  const text = `// /no+/
const a = text.split(/,\\s*/).filter(it => !/a+/i.test(it));
const b = <p title={c / 2}>{\`\${/b*/.source} /no*/\`}</p>;
`;
  expect(findPatterns([{ file: 'a.tsx', text }])).toEqual([
    { source: ',\\s*', flags: 'g', place: 'a.tsx:2' },
    { source: 'a+', flags: 'i', place: 'a.tsx:2' },
    { source: 'b*', flags: '', place: 'a.tsx:3' },
  ]);
});
