/*
 * Checks how the time limit for the start is chosen from an override and an environment variable.
 */
import { expect, test } from 'vitest';
import { resolveRuntimeStartupTimeoutMs } from './runtimeStartup.ts';

// An override wins over the variable, and an infinite one means no limit. Only a plain "0" in the
// variable does that; "00" gives the default.
test.each<[number | undefined, string | undefined, number]>([
  [undefined, undefined, 120_000],
  [undefined, '0', 0],
  [undefined, ' 42 ', 42],
  [undefined, '00', 120_000],
  [undefined, '-5', 120_000],
  [undefined, 'abc', 120_000],
  [undefined, '1.5', 120_000],
  [0, '42', 0],
  [Number.POSITIVE_INFINITY, '42', 0],
  [1.5, '42', 1.5],
])('override %s and variable %s: %s', (override, variable, expected) => {
  const env = { TARN_SERVE_STARTUP_TIMEOUT_MS: variable };
  expect(resolveRuntimeStartupTimeoutMs(override, env)).toBe(expected);
});
