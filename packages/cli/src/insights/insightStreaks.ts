import { toLocalDate } from '@tarn-code/core/telemetry/usage/usageDays';

export interface InsightStreaks {
  /** In days. 0 when the user did nothing today and yesterday. */
  currentStreak: number;
  longestStreak: number;
  dates: string[];
}

/** How many days in a row the user has worked. A key is YYYY-MM-DD in the user's time zone. */
export function calculateStreaks(dates: string[], today = new Date()): InsightStreaks {
  const days = dates.map(toLocalMidnight).sort((a, b) => a - b);
  const last = days.at(-1);
  if (last === undefined) return { currentStreak: 0, longestStreak: 0, dates };
  let currentStreak = 1;
  let longestStreak = 1;
  for (const [index, day] of days.entries()) {
    // Rounded, since a day on which the clocks change has 23 or 25 hours.
    const gap = Math.round((day - (days[index - 1] ?? day)) / DAY_MS);
    if (gap === 1) currentStreak += 1;
    else if (gap > 1) currentStreak = 1;
    longestStreak = Math.max(longestStreak, currentStreak);
  }
  const daysAgo = Math.round((toLocalMidnight(toLocalDate(today)) - last) / DAY_MS);
  if (daysAgo !== 0 && daysAgo !== 1) currentStreak = 0;
  return { currentStreak, longestStreak, dates };
}

const DAY_MS = 24 * 60 * 60 * 1_000;

function toLocalMidnight(key: string): number {
  const [year = 0, month = 1, day = 1] = key.split('-').map(Number);
  return new Date(year, month - 1, day).getTime();
}
