/*
 * Checks how the limit is chosen: an explicit value wins even when it is tiny, the limit for
 * starting can raise the default of 120,000 but not lower it, and an explicit value out of range
 * throws.
 */
import { expect, test } from 'vitest';
import {
  MAX_SESSION_RESTORE_TIMEOUT_MS,
  resolveSessionRestoreTimeoutMs,
} from './restoreTimeout.ts';

test.each([
  [{}, 120_000],
  [{ initializeTimeoutMs: 5 }, 120_000],
  [{ initializeTimeoutMs: 500_000 }, 500_000],
  [{ initializeTimeoutMs: 500_000, sessionRestoreTimeoutMs: 5 }, 5],
])('%j gives a stored session %d ms', (options, expected) => {
  expect(resolveSessionRestoreTimeoutMs(options)).toBe(expected);
});

test.each([0, 1.5, Number.NaN, MAX_SESSION_RESTORE_TIMEOUT_MS + 1])('%d is refused', value => {
  expect(() => resolveSessionRestoreTimeoutMs({ sessionRestoreTimeoutMs: value })).toThrow(
    `Invalid sessionRestoreTimeoutMs: ${value}. Must be a positive integer no greater than 2147483647.`,
  );
});
