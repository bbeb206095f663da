import { getTimeRangeBounds, startOfDay, TIME_RANGES } from './timeRanges.ts';
import {
  buildDaily,
  buildHeatmap,
  type DailyUsage,
  type DatedUsage,
  type HeatmapEntry,
  inRange,
  type ModelUsage,
  modelTokens,
} from './usageDays.ts';
import { loadUsageHistoryWithLive } from './usageHistory.ts';

export interface UsageDashboard {
  range: string;
  totals: ModelUsage & { sessions: number };
  daily: DailyUsage[];
  heatmap: Record<string, HeatmapEntry>;
}

/** The user's usage over all projects: "today", "week", "month" or "all". */
export async function loadUsageDashboard(
  options: { range?: string; heatmapDays?: number } = {},
  readHistory: () => Promise<readonly DatedUsage[]> = () =>
    loadUsageHistoryWithLive({ sinceMs: 0 }),
): Promise<UsageDashboard> {
  const { range = 'today', heatmapDays = 365 } = options;
  const now = Date.now();
  const records = await readHistory();
  const start = getRangeStart(range, now, records);
  const heatmapStart = startOfDay(now, 1 - Math.min(366, Math.max(1, Math.trunc(heatmapDays))));
  return {
    range,
    totals: addUp(inRange(records, start, now)),
    daily: buildDaily(records, start, now),
    heatmap: buildHeatmap(records, heatmapStart, now),
  };
}

function getRangeStart(range: string, now: number, records: readonly DatedUsage[]): number {
  const known = TIME_RANGES.find(name => name === range);
  if (!known) throw new Error(`Unknown range "${range}". Expected today, week, month or all.`);
  if (known !== 'all') return getTimeRangeBounds(known, now).start;
  // Not from the epoch on, which would give a row for each day since then.
  return records.reduce((first, { timestamp }) => Math.min(first, timestamp), now);
}

function addUp(records: readonly DatedUsage[]): UsageDashboard['totals'] {
  const totals = {
    sessions: records.length,
    requests: 0,
    inputTokens: 0,
    outputTokens: 0,
    thoughtsTokens: 0,
    cachedTokens: 0,
    totalTokens: 0,
    totalLatencyMs: 0,
  };
  for (const usage of records.flatMap(({ models = {} }) => Object.values(models))) {
    totals.requests += usage.requests;
    totals.inputTokens += usage.inputTokens;
    totals.outputTokens += usage.outputTokens;
    totals.thoughtsTokens += usage.thoughtsTokens;
    totals.cachedTokens += usage.cachedTokens;
    totals.totalTokens += modelTokens(usage);
    totals.totalLatencyMs += usage.totalLatencyMs;
  }
  return totals;
}
