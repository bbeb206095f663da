/*
 * Tests the calculations behind the statistics and the context bar with fixed inputs and worked
 * results. The times are built as local times in one stubbed zone, close to a day of 25 hours,
 * where adding or subtracting 24 hours would land on the wrong hour.
 */
import { getPreviousRangeBounds } from '@tarn-code/core/telemetry/usage/timeRanges';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { divideBar } from '../../components/messages/ContextUsageBar.tsx';
import { calculateCost, findPricing } from './cost.ts';
import { calculateStreaks } from './streaks.ts';
import { buildHeatmap, buildTokensPerDay, computeThresholds, drawHeatmap } from './usageHeatmap.ts';

// The clocks go back in the night to 2026-10-25, so that day has 25 hours.
beforeAll(() => void vi.stubEnv('TZ', 'Europe/Berlin'));
afterAll(() => void vi.unstubAllEnvs());

/**
 * Months count from 0 in `Date`, so 9 is October. Call it inside a test: in a `test.each` table it
 * would run before the zone is stubbed.
 */
const at = (day: number, hour = 12, month = 9) => new Date(2026, month, day, hour).getTime();

test.each([
  [[], 0, 0],
  [['2026-10-26'], 1, 1],
  [['2026-10-23'], 0, 1],
  [['2026-10-24', '2026-10-25'], 2, 2],
  [['2026-10-26', '2026-10-20', '2026-10-25', '2026-10-24', '2026-10-24'], 3, 3],
  [['2026-10-01', '2026-10-02', '2026-10-03', '2026-10-26'], 1, 3],
])('days in a row of %j', (dates, currentStreak, longestStreak) => {
  // Today is the 26th. In the row with five dates the second 24th has a gap of 0 and changes
  // nothing, so the 24th, 25th and 26th make 3.
  expect(calculateStreaks(dates, at(26))).toEqual({ currentStreak, longestStreak });
});

/**
 * 5 + 3 + 2 are the 10 tokens expected below for the record whose total is 0.
 */
const usage = { requests: 1, inputTokens: 5, outputTokens: 3, thoughtsTokens: 2, cachedTokens: 0 };
const record = (timestamp: number, model: string, totalTokens: number) => ({
  timestamp,
  models: { [model]: { ...usage, totalTokens, totalLatencyMs: 0 } },
});

test('usage belongs to the day of the user, also when the clocks change', () => {
  const records = [
    record(at(25, 23), 'b', 20),
    record(at(25, 0), 'a', 0),
    record(at(26, 0), 'a', 7),
  ];
  // The record of the 27th has no models and must leave no entry.
  const heatmap = buildHeatmap([...records, { timestamp: at(27) }], 0, at(28));
  expect([...heatmap]).toEqual([
    ['2026-10-25', 30],
    ['2026-10-26', 7],
  ]);
  // The end counts too: the last record lies exactly on it. Within a day `b` stays before `a`, as
  // recorded.
  expect(buildTokensPerDay(records, at(25, 0), at(26, 0))).toEqual([
    { date: '2026-10-25', model: 'b', tokens: 20 },
    { date: '2026-10-25', model: 'a', tokens: 10 },
    { date: '2026-10-26', model: 'a', tokens: 7 },
  ]);
  // Sunday, Monday; what is still to come stays empty.
  expect(drawHeatmap(heatmap, 2, at(26)).slice(0, 3)).toEqual(['·█', '·░', '· ']);
});

test.each([
  [[], [1, 2, 4, 8]],
  [
    [0, 500],
    [500, 500, 500, 500],
  ],
  [
    [1, 2, 3, 4, 5, 6, 7, 8, 9, 10],
    [3, 6, 8, 10],
  ],
])('levels of %j', (tokens, thresholds) => {
  // Days with 0 tokens are left out first. Of ten totals, the indexes 2, 5, 7 and 9 are taken,
  // which gives 3, 6, 8 and 10.
  expect(computeThresholds(new Map(tokens.map((count, day) => [`d${day}`, count])))).toEqual(
    thresholds,
  );
});

test('yesterday is a day of the calendar', () => {
  // 24 hours before this midnight it was 01:00 on the 25th, not 00:00.
  expect(getPreviousRangeBounds('today', at(26))).toEqual({ start: at(25, 0), end: at(26, 0) });
  expect(getPreviousRangeBounds('all')).toBeUndefined();
});

test.each([
  [{ inputPerMillionTokens: 0.5 }, 2_000_000, 0, 1],
  [{ inputPerMillionTokens: 0, outputPerMillionTokens: 2 }, 10, 500_000, 1],
  [{}, 10, 10, undefined],
  [{ inputPerMillionTokens: 1 }, 0, 0, undefined],
  [undefined, 10, 10, undefined],
])('the cost with %j', (pricing, input, output, cost) => {
  // A price of 0 is a price, while no price at all, or no tokens, gives no cost.
  expect(calculateCost(input, output, pricing)).toBe(cost);
});

test('prices stand beside the models of the user', () => {
  const pricing = { inputPerMillionTokens: 1, outputPerMillionTokens: 'much' };
  const providers = { openai: [{ id: 'a' }, { id: 'b', pricing }], odd: 'x' };
  // The price that is no number is dropped without losing the other one, and the provider that is
  // no list does no harm.
  expect(findPricing(providers, 'b')).toEqual({ inputPerMillionTokens: 1 });
  expect(findPricing(providers, 'a')).toBeUndefined();
});

test.each([
  [45, 55, 10, 5, 5],
  [120, 20, 10, 10, 0],
  [10, 20, 10, 1, 2],
])('a bar of %d and %d percent', (usedPercentage, bufferPercentage, width, used, buffer) => {
  // 45 percent of ten columns is 4.5, drawn as 5; the buffer then gets the 5 that are left.
  expect(divideBar({ usedPercentage, bufferPercentage, width })).toEqual({
    used,
    buffer,
    free: width - used - buffer,
  });
});
