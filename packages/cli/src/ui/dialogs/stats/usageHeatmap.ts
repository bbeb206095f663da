import { startOfDay } from '@tarn-code/core/telemetry/usage/timeRanges';
import {
  buildHeatmap as buildUsageHeatmap,
  type DatedUsage,
  inRange,
  modelTokens,
  toLocalDate,
} from '@tarn-code/core/telemetry/usage/usageDays';

/** From day to tokens. Only days with usage have an entry. */
export type Heatmap = ReadonlyMap<string, number>;

export function buildHeatmap(records: readonly DatedUsage[], start: number, end: number): Heatmap {
  const days = Object.entries(buildUsageHeatmap(records, start, end));
  return new Map(days.map(([date, { tokens }]) => [date, tokens]));
}

export interface DayUsage {
  date: string;
  model: string;
  tokens: number;
}

/** The first day comes first; models stand in the order in which they were used. */
export function buildTokensPerDay(
  records: readonly DatedUsage[],
  start: number,
  end: number,
): DayUsage[] {
  const rows = new Map<string, DayUsage>();
  for (const { timestamp, models = {} } of inRange(records, start, end)) {
    const date = toLocalDate(new Date(timestamp));
    for (const [model, usage] of Object.entries(models)) {
      const key = `${date} ${model}`;
      const row = rows.get(key) ?? { date, model, tokens: 0 };
      rows.set(key, row);
      row.tokens += modelTokens(usage);
    }
  }
  return [...rows.values()].sort((a, b) => (a.date === b.date ? 0 : a.date < b.date ? -1 : 1));
}

export type Thresholds = readonly [number, number, number, number];

/** Where each level begins, so that the user's own days fill all of them. */
export function computeThresholds(heatmap: Heatmap): Thresholds {
  const totals = [...heatmap.values()].filter(tokens => tokens > 0).sort((a, b) => a - b);
  if (totals.length === 0) return [1, 2, 4, 8];
  const at = (share: number) => totals[Math.floor(totals.length * share)] ?? 0;
  return [at(0.25), at(0.5), at(0.75), at(0.9)];
}

/** One row for each day of the week, the newest week on the right. */
export function drawHeatmap(heatmap: Heatmap, weeks: number, now = Date.now()): string[] {
  const thresholds = computeThresholds(heatmap);
  const today = new Date(now).getDay();
  return Array.from({ length: 7 }, (_row, weekday) =>
    Array.from({ length: weeks }, (_column, week) => {
      const offset = (week - weeks + 1) * 7 + weekday - today;
      if (offset > 0) return ' ';
      const date = toLocalDate(new Date(startOfDay(now, offset)));
      return LEVEL_SIGNS[getHeatLevel(heatmap.get(date) ?? 0, thresholds)];
    }).join(''),
  );
}

/** From 0 for a day without usage to 4. */
function getHeatLevel(tokens: number, [, second, third, fourth]: Thresholds): 0 | 1 | 2 | 3 | 4 {
  if (tokens <= 0) return 0;
  if (tokens >= fourth) return 4;
  if (tokens >= third) return 3;
  return tokens >= second ? 2 : 1;
}

/** They differ without colours, too. */
export const LEVEL_SIGNS = ['·', '░', '▒', '▓', '█'] as const;
