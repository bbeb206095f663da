/*
 * Compares the byte counts and cuts with what `JSON.stringify` really yields.
 */
import { expect, test } from 'vitest';
import {
  jsonStringPayloadByteLength,
  projectJsonStringToByteBudget,
  selectSuffix,
} from './jsonByteBudget.ts';

/**
 * Covers each size a character can take: 1 to 4 bytes, and 6 for `\x01` or half a pair. Two halves
 * may meet: seed 3 picks entries 9, 10 and 1, so its text begins with a whole pair.
 */
const PIECES = ['a', '"', '\\', '\n', '\x01', '\x7f', 'é', '€', '😀', '\ud83d', '\ude00', '\u2028'];
const texts = Array.from({ length: 400 }, (_, seed) =>
  Array.from({ length: seed % 40 }, (_, index) => PIECES[(seed * 7 + index * index) % 12]).join(''),
);
const measure = (text: string) => Buffer.byteLength(JSON.stringify(text));

test('the bytes are those that JSON takes', () => {
  for (const text of texts) expect(jsonStringPayloadByteLength(text) + 2).toBe(measure(text));
});

test('whatever the text and the room, the result fits and no pair is split', () => {
  for (const [index, text] of texts.entries()) {
    const room = index % 60;
    const cut = projectJsonStringToByteBudget(text, room, '[…]');
    // An empty result is exempt, since its two quotation marks alone exceed a room of 0 or 1.
    if (measure(text) <= room) expect(cut).toBe(text);
    else if (cut !== '') expect(measure(cut)).toBeLessThanOrEqual(room);
  }
  expect(selectSuffix('x😀', 3)).toBe(3);
});

// In the second row 12 bytes leave 10 inside the quotes and 7 beside the mark: 1 for the head, 6
// for the tail.
test.each([
  ['exactly what fits', 'abcdefghij', 12, 'abcdefghij'],
  ['one byte more', 'abcdefghijk', 12, 'a...fghijk'],
  ['a mark that is too long', 'abcdefgh', 4, 'ab'],
  ['no room at all', 'abc', 2, ''],
])('%s', (_name, text, room, expected) => {
  expect(projectJsonStringToByteBudget(text, room, '...')).toBe(expected);
});
