/*
 * Checks where mentions begin and end in a text and which names their raw form may stand for,
 * including the way back from a path to a mention.
 */
import { expect, test } from 'vitest';
import {
  escapeMentionTarget,
  findMentions,
  formatMention,
  getMentionTargets,
} from './mentionSyntax.ts';

test.each([
  ['read @src/a.ts, please', ['src/a.ts,']],
  ['(@a) [@b] @my\\ file.txt', ['a)', 'b]', 'my\\ file.txt']],
  ['me@example.com and a@b', []],
  ['@@ -1,3 +1,4 @@ class', []],
  ['first\n@second', ['second']],
  ['😀 @x', ['x']],
])('mentions of %j', (text, raw) => {
  const mentions = findMentions(text);
  expect(mentions.map(mention => mention.raw)).toEqual(raw);
  for (const { start, end, raw: found } of mentions) {
    expect(text.slice(start, end)).toBe(`@${found}`);
  }
});

test('marks at the end belong to the sentence unless a file has them in its name', () => {
  expect(getMentionTargets('src/a.ts).')).toEqual(['src/a.ts).', 'src/a.ts)', 'src/a.ts']);
  expect(getMentionTargets('odd\\)')).toEqual(['odd)']);
  // Ten forms at most come from cutting marks one by one. The core `a.ts` is added as the
  // eleventh, however long the tail.
  expect(getMentionTargets(`a.ts${')'.repeat(100_000)}`)).toHaveLength(11);
  expect(getMentionTargets(`a.ts${')'.repeat(100_000)}`).at(-1)).toBe('a.ts');
});

test.each([
  ['dir\\(x) y.ts', 'dir/(x) y.ts'],
  ['C:\\Users\\#me\\a.ts', 'C:/Users/#me/a.ts'],
])('the Windows path %s survives', (path, read) => {
  // The platform is passed in, so the escaping for Windows is tested on other systems, too.
  expect(getMentionTargets(escapeMentionTarget(path, 'win32'))[0]).toBe(read);
});

test('a folder whose name begins with "@" can be mentioned', () => {
  const [mention] = findMentions(`see ${formatMention('@types/a b.ts')} now`);
  // The added `./` avoids a double "@", which would be no mention.
  expect(getMentionTargets(mention?.raw ?? '')).toEqual(['./@types/a b.ts']);
});
