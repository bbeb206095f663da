/*
 * Checks the wait computed after a failed call, from plain doubling through jitter to the wait a
 * server asks for. Each case overrides a few fields of one base set of options, and `random` is
 * replaced where jitter counts, so the expected numbers are exact.
 */
import { expect, test } from 'vitest';
import { getRetryDelayMs, type RetryDelayOptions } from './retryDelay.ts';

const after = (value: string) => ({ headers: { 'Retry-After': value } });
const honor: Partial<RetryDelayOptions> = { retryAfterMode: 'honor' };

// The fourth failure gives 1000 * 2^3 = 8000. At the ceiling, 30000 plus 14700 of jitter is cut
// back to 30000. A server's 0 counts as no request, so jitter applies: 1000 - 500 = 500.
test.each<[string, Partial<RetryDelayOptions>, number]>([
  ['the first failure', {}, 1_000],
  ['a count from 0', { attempt: 0 }, 1_000],
  ['the fourth failure', { attempt: 4 }, 8_000],
  ['the fortieth failure', { attempt: 40 }, 30_000],
  ['the lowest jitter', { jitterRatio: 0.5, random: () => 0 }, 500],
  ['jitter at the ceiling', { attempt: 9, jitterRatio: 0.5, random: () => 0.99 }, 30_000],
  ['a server nobody listens to', { error: after('20') }, 1_000],
  ['a server that asks for more', { ...honor, error: after(' 2.5 ') }, 2_500],
  ['a server that asks for less', { ...honor, attempt: 4, error: after('2') }, 8_000],
  ['a server that asks for too much', { ...honor, error: after('120') }, 30_000],
  ['its own limit', { ...honor, error: after('120'), retryAfterMaxDelayMs: 60_000 }, 60_000],
  ['a header map', { ...honor, error: { headers: new Headers(after('3').headers) } }, 3_000],
  ['a response with the error', { ...honor, error: { response: after('3') } }, 3_000],
  ['no wait at all', { ...honor, error: after('0'), jitterRatio: 0.5, random: () => 0 }, 500],
  ['a date long ago', { ...honor, error: after('Wed, 21 Oct 2015 07:28:00 GMT') }, 1_000],
  ['a date far away', { ...honor, error: after('Wed, 21 Oct 2815 07:28:00 GMT') }, 30_000],
  ['nonsense', { ...honor, error: after('soon') }, 1_000],
])('waits after %s', (_, options, expected) => {
  const base = { attempt: 1, initialDelayMs: 1_000, maxDelayMs: 30_000, error: undefined };
  expect(getRetryDelayMs({ ...base, ...options })).toBe(expected);
});
