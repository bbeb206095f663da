export const TIME_RANGES = ['today', 'week', 'month', 'all'] as const;
export type TimeRange = (typeof TIME_RANGES)[number];

export interface Period {
  /** Milliseconds since 1970; both ends belong to it. */
  start: number;
  end: number;
}

export function getTimeRangeBounds(range: TimeRange, now = Date.now()): Period {
  return {
    start: range === 'today' ? startOfDay(now, 0) : now - (LENGTHS[range] ?? now),
    end: now,
  };
}

/** What a range is compared with; nothing for all times. */
export function getPreviousRangeBounds(range: TimeRange, now = Date.now()): Period | undefined {
  // By the calendar: some days have 23 or 25 hours.
  if (range === 'today') return { start: startOfDay(now, -1), end: startOfDay(now, 0) };
  const length = LENGTHS[range];
  return length ? { start: now - 2 * length, end: now - length } : undefined;
}

export const DAY_MS = 24 * 60 * 60 * 1_000;
const LENGTHS: Partial<Record<TimeRange, number>> = { week: 7 * DAY_MS, month: 30 * DAY_MS };

export function startOfDay(time: number, offsetInDays: number): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + offsetInDays).getTime();
}
