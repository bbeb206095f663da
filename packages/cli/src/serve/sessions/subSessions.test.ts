/*
 * Checks the counting of places and the reading of the limits apart from each other, without a
 * bridge or a settings file.
 */
import { expect, test } from 'vitest';
import { subSessionConcurrencyCapsFromSettings } from './subSessionCaps.ts';
import { SubSessionPlaces } from './subSessions.ts';

test('a caller has so many sessions at work, all together a few more, and an end frees a place', () => {
  const places = new SubSessionPlaces({ maxConcurrentPerCaller: 2, maxConcurrentTotal: 3 });
  const free = places.take('a');
  places.take('a');
  expect(() => places.take('a')).toThrow('already has 2 others');
  places.take('b');
  // Two places of `a` and one of `b` reach the total of 3, so `b` is refused although it is below
  // its own limit of 2.
  expect(() => places.take('b')).toThrow('Too many sessions');
  free();
  places.take('a');
});

test('a limit that is none is told, and the built-in one counts', () => {
  const warnings: string[] = [];
  const settings = { maxConcurrentSubSessionsPerCaller: 0, maxConcurrentSubSessionsTotal: 9 };
  const caps = subSessionConcurrencyCapsFromSettings(settings, line => warnings.push(line));
  expect(caps).toEqual({ maxConcurrentTotal: 9 });
  expect(warnings).toEqual([expect.stringContaining('maxConcurrentSubSessionsPerCaller (0)')]);
});
