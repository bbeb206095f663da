/*
 * Drives the token figures through changes of route, where reading another key puts the current
 * figures aside and brings back those kept for it.
 */
import { expect, test } from 'vitest';
import { MAX_RETAINED_ROUTE_COUNTS, RouteTokenCounts } from './routeTokenCounts.ts';

const counted = (promptTokenCount: number) => ({
  promptTokenCount,
  promptTokenCountIsEstimated: false,
  outputTokenCount: 5,
  historyLength: 2,
});

test('each route gets its own figures back, until there are too many of them', () => {
  const counts = new RouteTokenCounts(() => 0);
  // With 16 places, 18 routes are one too many: reading r17 stores r16 and drops r0, while r17
  // itself is still current.
  for (let route = 0; route < MAX_RETAINED_ROUTE_COUNTS + 2; route++) {
    expect(counts.read(`r${route}`).promptTokenCount).toBe(0);
    counts.update(`r${route}`, counted(route + 1));
  }
  expect(counts.read('r1')).toMatchObject(counted(2));
  expect(counts.read('r0').promptTokenCount).toBe(0);
});

test('figures from a transcript replace what was known, and nonsense counts as nothing', () => {
  const counts = new RouteTokenCounts(() => 0);
  counts.update('a', counted(10));
  counts.read('b');
  counts.seed('a', counted(Number.NaN));
  expect(counts.read('a').promptTokenCount).toBe(0);
  // Leaving the route stores its figures although the prompt count is 0, because the output count
  // of 5 is not.
  counts.read('b');
  expect(counts.read('a')).toMatchObject(counted(0));
});
