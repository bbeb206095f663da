import { expect, test } from 'vitest';
import { getForegroundTimeout } from './foregroundLimit.ts';

test.each([
  ['nothing', undefined, undefined, 120_000],
  ['a usual time', undefined, 5_000, 5_000],
  ['no limit', undefined, 0, 0],
  // A timer would fire at once.
  ['more than a timer can wait', undefined, 10_000_000_000, 2_147_483_647],
  ['a time before now', undefined, -1, 120_000],
  ['no limit, and the model asks for an hour', 3_600_000, 0, 600_000],
])('with %s in the settings', (_, asked, configured, expected) => {
  expect(getForegroundTimeout(asked, configured)).toBe(expected);
});
