import { expect, test } from 'vitest';
import {
  cutText,
  cutTextStart,
  formatDuration,
  formatMemoryUsage,
  splitGraphemes,
  truncateCodePoints,
} from './formatters.ts';

test.each([
  [0, '0s', '0s'],
  [449.6, '450ms', '450ms'],
  [999.7, '1s', '1s'],
  [59_600, '1m 0s', '1m'],
  [3_723_000, '1h 2m 3s', '1h 2m 3s'],
  [3_600_000, '1h 0m 0s', '1h'],
  [3_603_000, '1h 0m 3s', '1h 0m 3s'],
  [90_000_000, '25h 0m 0s', '25h'],
])('%d ms', (ms, text, short) => {
  expect(formatDuration(ms)).toBe(text);
  expect(formatDuration(ms, { hideTrailingZeros: true })).toBe(short);
});

test.each([
  [0, '0.0 KB'],
  [512, '0.5 KB'],
  [1024 ** 2 - 1, '1.0 MB'],
  [1024 ** 3 - 1, '1.00 GB'],
  [1.5 * 1024 ** 3, '1.50 GB'],
])('%d bytes', (bytes, text) => {
  expect(formatMemoryUsage(bytes)).toBe(text);
});

test('no cut splits a character', () => {
  expect(truncateCodePoints('a😀b', 2)).toBe('a😀');
  expect([1, 2, 3, 9].map(length => cutText('a😀b', length))).toEqual(['a', 'a', 'a😀', 'a😀b']);
  expect([1, 2, 3, 9].map(length => cutTextStart('a😀b', length))).toEqual([
    'b',
    'b',
    '😀b',
    'a😀b',
  ]);
  expect(splitGraphemes('e\u0301👨‍👩‍👧\r\n')).toEqual(['e\u0301', '👨‍👩‍👧', '\r\n']);
});

test('a long text is split as quickly as many short ones', { timeout: 10_000 }, () => {
  const characters = ['e\u0301', '👨‍👩‍👧', 'a', '中', '👨‍🚀', 'か\u3099', '1️⃣', '😀', '\r\n', ' '];
  const text = characters.join('').repeat(10_000);
  const found = splitGraphemes(text);
  expect(found).toHaveLength(100_000);
  expect(new Set(found)).toEqual(new Set(characters));
});
