import { expect, test } from 'vitest';
import { fmtDurationShort } from './shortDuration.ts';

const MINUTE = 60_000;

test.each([
  [MINUTE - 1, '0m'],
  [90 * MINUTE, '1h 30m'],
  [24 * 60 * MINUTE, '1d 0h 0m'],
  [25 * 60 * MINUTE, '1d 1h 0m'],
])('%i ms is %s', (ms, text) => {
  expect(fmtDurationShort(ms)).toBe(text);
});
