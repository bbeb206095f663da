/*
 * Checks what readSessionTitleInfoFromFileSync reads from the end of a transcript. Each case
 * writes its lines over the same file and compares title and source; runs of 70,000 letters push
 * text out of the 65,536 bytes that are looked at.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { readSessionTitleInfoFromFileSync } from './titleTail.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarn-title-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * JSON.stringify leaves out a titleSource that is undefined. In the torn cases slice(0, -4) takes
 * the d, the quote and both braces off the line for bcd, so its value is never closed and must not
 * be taken.
 */
const title = (customTitle: string, titleSource?: string) =>
  JSON.stringify({ subtype: 'custom_title', systemPayload: { customTitle, titleSource } });

test.each([
  [
    'the last one',
    [title('a', 'auto'), title('b "c"\n', 'manual'), '{}'],
    { title: 'b "c"\n', source: 'manual' },
  ],
  ['a source nobody knows', [title('a', 'generated')], { title: 'a' }],
  ['an empty one', [title('a'), title('')], {}],
  ['text that looks like one', [title('a'), JSON.stringify({ text: title('b') })], { title: 'a' }],
  ['another field of that name', [title('a'), '{"customTitle":"b"}'], { title: 'a' }],
  ['a torn line', [title('a'), title('bcd').slice(0, -4)], { title: 'a' }],
  ['a torn line in between', [title('bcd').slice(0, -4), title('a')], { title: 'a' }],
  [
    'one that begins before the window',
    [`{"x":"${'x'.repeat(70_000)}",${title('a').slice(1)}`],
    { title: 'a' },
  ],
  ['one that is out of sight', [title('a'), 'x'.repeat(70_000)], {}],
])('reads the title: %s', (_name, lines, expected) => {
  const path = join(folder, 'transcript');
  writeFileSync(path, lines.join('\n'));
  expect(readSessionTitleInfoFromFileSync(path)).toEqual(expected);
});

test('a session without a transcript has no title', () => {
  expect(readSessionTitleInfoFromFileSync(join(folder, 'none'))).toEqual({});
});
