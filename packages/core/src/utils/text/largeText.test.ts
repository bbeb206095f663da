import { expect, test } from 'vitest';
import { digestText } from './digestText.ts';
import { countEqualEnd, countEqualStart } from './largeText.ts';

const long = 'a line of it\n'.repeat(20_000);

test.each([
  ['', '', 0, 0],
  ['same', 'same', 4, 0],
  ['one x', 'one y!', 4, 0],
  ['aaa', 'aa', 2, 0],
  ['x one', 'yy one', 0, 4],
  [`${long}old${long}`, `${long}new one${long}`, long.length, long.length],
  [`${long}${long}`, `${long}x${long}`, long.length, long.length],
])('what both texts begin and end with', (one, other, start, end) => {
  expect(countEqualStart(one, other)).toBe(start);
  const most = Math.min(one.length, other.length) - start;
  expect(countEqualEnd(one, other, most)).toBe(end);
});

test('texts that differ in one character, wherever it stands, have other digests', () => {
  const before = 'x'.repeat(65_535);
  const texts = ['', 'a', `${before}😀`, `${before}😁`, `${before}😀 `, `${before}é`];
  expect(new Set(texts.map(digestText)).size).toBe(texts.length);
});
