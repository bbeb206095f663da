import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { loadUsageDashboard } from './usageDashboard.ts';
import { buildDaily, buildHeatmap, type DatedUsage } from './usageDays.ts';

// Its clocks go forward at midnight: 2026-09-06 begins at 1:00.
beforeAll(() => void vi.stubEnv('TZ', 'America/Santiago'));
afterAll(() => void vi.unstubAllEnvs());

function session(time: Date, inputTokens: number, cachedTokens = 0): DatedUsage {
  const model = {
    requests: 1,
    inputTokens,
    outputTokens: 5,
    thoughtsTokens: 0,
    cachedTokens,
    totalTokens: 0,
    totalLatencyMs: 1,
  };
  return { timestamp: time.getTime(), models: { m1: model } };
}

const noon = (day: number) => new Date(2026, 8, day, 12);

test('gives one row for each calendar day, whatever the clocks do', () => {
  const records = [session(noon(5), 10), session(noon(7), 20), { timestamp: +noon(7) }];
  expect(buildDaily(records, +noon(5), +noon(7))).toEqual([
    { date: '2026-09-05', tokens: 15, sessions: 1 },
    { date: '2026-09-06', tokens: 0, sessions: 0 },
    { date: '2026-09-07', tokens: 25, sessions: 2 },
  ]);
  expect(buildDaily(records, +noon(7), +noon(7))).toHaveLength(1);
  expect(buildDaily(records, +noon(7), +noon(5))).toEqual([]);
});

test('shows how much of the input came from a cache', () => {
  const records = [
    session(noon(5), 30, 10),
    session(noon(5), 10, 10),
    session(noon(6), 0),
    { timestamp: +noon(7) },
  ];
  expect(buildHeatmap(records, +noon(5), +noon(7))).toEqual({
    '2026-09-05': { tokens: 50, cacheReadRate: 0.5 },
    '2026-09-06': { tokens: 5, cacheReadRate: 0 },
  });
});

test('the dashboard sums up its range and refuses one that it does not know', async () => {
  const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 60 * 60 * 1_000);
  const records = [session(daysAgo(0), 10), session(daysAgo(3), 20), session(daysAgo(20), 40)];
  const load = (range?: string) =>
    loadUsageDashboard({ range, heatmapDays: 2 }, async () => records);
  const tokens = async (range?: string) => (await load(range)).totals.inputTokens;
  expect([await tokens(), await tokens('week'), await tokens('all')]).toEqual([10, 30, 70]);
  const { heatmap, daily } = await load('all');
  expect(Object.keys(heatmap)).toHaveLength(1);
  expect(daily.length).toBeLessThan(23);
  await expect(tokens('decade')).rejects.toThrow('Unknown range "decade"');
});
