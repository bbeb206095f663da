/*
 * Turns session digests into the figures of the report. The events of all sessions are replayed
 * into one new telemetry service, whose totals give the tokens, tools, models and changed lines,
 * while the times of the prompts give the days, hours and streaks. Counts by label pass through
 * sumCounts, which merges equal labels and puts the largest first. Nothing is kept from one call
 * to the next.
 */
import { UiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { toLocalDate } from '@tarn-code/core/telemetry/usage/usageDays';
import { calculateStreaks, type InsightStreaks } from './insightStreaks.ts';
import type { CountRecord } from './insightValues.ts';
import type { SessionDigest } from './sessionDigest.ts';

export interface InsightMetrics {
  /**
   * Those with at least one prompt, which can be fewer than the digests passed in.
   */
  sessions: number;
  prompts: number;
  streaks: InsightStreaks;
  promptsByDay: CountRecord;
  /** By hour of the day, in the user's time zone. */
  promptsByHour: number[];
  /** Sessions by the folder of the project. */
  projects: CountRecord;
  /** Calls by name. */
  tools: CountRecord;
  /** Tokens by model. */
  models: CountRecord;
  /**
   * The total is summed from the models' own totals, not from the other three.
   */
  tokens: { input: number; cached: number; output: number; total: number };
  linesAdded: number;
  linesRemoved: number;
}

export function generateMetrics(sessions: readonly SessionDigest[]): InsightMetrics {
  const figures = new UiTelemetryService();
  for (const event of sessions.flatMap(({ events }) => events)) figures.addEvent(event);
  const { models, tools, files } = figures.getMetrics();
  const tokens = { input: 0, cached: 0, output: 0, total: 0 };
  for (const { tokens: used } of Object.values(models)) {
    tokens.input += used.prompt;
    tokens.cached += used.cached;
    tokens.output += used.candidates;
    tokens.total += used.total;
  }
  // Others only hold what commands have used, such as the last report.
  const prompted = sessions.filter(({ promptTimes }) => promptTimes.length > 0);
  const times = sessions.flatMap(({ promptTimes }) => promptTimes);
  // Its keys come by count, not by date, so calculateStreaks has to sort them itself.
  const promptsByDay = countLabels(times.map(toLocalDate));
  // Starts with 24 zeros, so that an hour without prompts still gets its column.
  const promptsByHour = Array.from({ length: 24 }, () => 0);
  for (const time of times)
    promptsByHour[time.getHours()] = 1 + (promptsByHour[time.getHours()] ?? 0);
  return {
    sessions: prompted.length,
    prompts: times.length,
    streaks: calculateStreaks(Object.keys(promptsByDay)),
    promptsByDay,
    promptsByHour,
    tokens,
    projects: countLabels(prompted.map(({ project }) => project)),
    tools: mapCounts(tools.byName, ({ count }) => count),
    models: mapCounts(models, model => model.tokens.total),
    linesAdded: files.totalLinesAdded,
    linesRemoved: files.totalLinesRemoved,
  };
}

/** Any text can be a label, also one that means something to plain objects. */
export function countLabels(labels: Iterable<string>): CountRecord {
  return sumCounts(Array.from(labels, label => [label, 1]));
}

export function sumCounts(entries: Iterable<readonly [string, number]>): CountRecord {
  const counts = new Map<string, number>();
  for (const [label, count] of entries) counts.set(label, (counts.get(label) ?? 0) + count);
  // [a, 1], [b, 2], [a, 3] become a: 4, b: 2. Equal counts stay in the order in which they were
  // first seen. Labels that are whole numbers, such as "7", are put first by the object whatever
  // their count.
  return Object.fromEntries([...counts].sort(([, a], [, b]) => b - a));
}

function mapCounts<Value>(
  values: Record<string, Value>,
  count: (value: Value) => number,
): CountRecord {
  return sumCounts(Object.entries(values).map(([label, value]) => [label, count(value)]));
}
