/*
 * Pins down which wrappings and refusals cleanSummary drops, and how deep preTruncate reaches.
 */
import { expect, test } from 'vitest';
import { cleanSummary, preTruncate } from './summaryText.ts';

test.each([
  ['- **"Summary: Fixed the parser"**\nMore', 'Fixed the parser'],
  ['• label：x', 'x'],
  ['**', ''],
  ["I'm sorry, but", ''],
  ['Sorry', ''],
  ['Sorrynames were sorted', 'Sorrynames were sorted'],
  [`Output: ${'x'.repeat(99)} y`, 'x'.repeat(99)],
])('cleans %j', (raw, summary) => {
  expect(cleanSummary(raw)).toBe(summary);
});

// A text at depth 4 is still cut, because texts are tested before the depth limit. With five
// arrays, the one at depth 4 is returned as it is, with its text.
test('long texts are cut down to the fourth level', () => {
  const nest = (text: string, depth: number): unknown => (depth ? [nest(text, depth - 1)] : text);
  expect(preTruncate({ a: 'long', b: 7, c: null }, 2)).toEqual({ a: 'lo', b: 7, c: null });
  expect(preTruncate(nest('long', 4), 2)).toEqual(nest('lo', 4));
  expect(preTruncate(nest('long', 5), 2)).toEqual(nest('long', 5));
});
