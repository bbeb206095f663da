// What the usage dashboard shows for each day, from one record for each session.

export interface ModelUsage {
  requests: number;
  inputTokens: number;
  outputTokens: number;
  thoughtsTokens: number;
  /** Part of the input. */
  cachedTokens: number;
  totalTokens: number;
  totalLatencyMs: number;
}

export interface DatedUsage {
  /** Milliseconds since the epoch. */
  timestamp: number;
  models?: Readonly<Record<string, ModelUsage>>;
}

export interface HeatmapEntry {
  tokens: number;
  /** The part of the input that came from a cache, from 0 to 1. */
  cacheReadRate: number;
}

export interface DailyUsage {
  date: string;
  tokens: number;
  sessions: number;
}

/** Only days with usage have an entry. */
export function buildHeatmap(
  records: readonly DatedUsage[],
  startMs: number,
  endMs: number,
): Record<string, HeatmapEntry> {
  const days = new Map<string, { tokens: number; input: number; cached: number }>();
  for (const { timestamp, models } of inRange(records, startMs, endMs)) {
    if (!models) continue;
    const date = toLocalDate(new Date(timestamp));
    const day = days.get(date) ?? { tokens: 0, input: 0, cached: 0 };
    days.set(date, day);
    for (const usage of Object.values(models)) {
      day.tokens += modelTokens(usage);
      day.input += usage.inputTokens;
      day.cached += usage.cachedTokens;
    }
  }
  return Object.fromEntries(
    Array.from(days, ([date, { tokens, input, cached }]) => [
      date,
      { tokens, cacheReadRate: input > 0 ? cached / input : 0 },
    ]),
  );
}

/** One row for each day of the range, with or without usage. */
export function buildDaily(
  records: readonly DatedUsage[],
  startMs: number,
  endMs: number,
): DailyUsage[] {
  const rows = new Map<string, DailyUsage>();
  const start = new Date(startMs);
  const last = toLocalDate(new Date(endMs));
  // By calendar day: some days have 23 or 25 hours, and some have no midnight.
  for (let day = 0; startMs <= endMs; day++) {
    const date = toLocalDate(
      new Date(start.getFullYear(), start.getMonth(), start.getDate() + day, 12),
    );
    if (date > last) break;
    rows.set(date, { date, tokens: 0, sessions: 0 });
  }
  for (const { timestamp, models = {} } of inRange(records, startMs, endMs)) {
    const row = rows.get(toLocalDate(new Date(timestamp)));
    if (!row) continue;
    row.sessions += 1;
    for (const usage of Object.values(models)) row.tokens += modelTokens(usage);
  }
  return [...rows.values()];
}

/** All tokens, also where the provider gave no total. */
export function modelTokens(usage: ModelUsage): number {
  return usage.totalTokens || usage.inputTokens + usage.outputTokens + usage.thoughtsTokens;
}

/** YYYY-MM-DD in the user's time zone. */
export function toLocalDate(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map(part =>
    String(part).padStart(2, '0'),
  );
  return `${date.getFullYear()}-${month}-${day}`;
}

export function inRange<Usage extends DatedUsage>(
  records: readonly Usage[],
  startMs: number,
  endMs: number,
): Usage[] {
  return records.filter(({ timestamp }) => timestamp >= startMs && timestamp <= endMs);
}
