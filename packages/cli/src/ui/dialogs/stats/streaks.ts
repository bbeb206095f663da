import { DAY_MS, startOfDay } from '@tarn-code/core/telemetry/usage/timeRanges';

export interface Streaks {
  /** Days in a row up to today, or to yesterday as long as today is young. */
  currentStreak: number;
  longestStreak: number;
}

/** Takes days written as YYYY-MM-DD, in any order. */
export function calculateStreaks(dates: readonly string[], now = Date.now()): Streaks {
  const days = dates.map(toMidnight).sort((a, b) => a - b);
  const last = days.at(-1);
  if (last === undefined) return { currentStreak: 0, longestStreak: 0 };
  let currentStreak = 1;
  let longestStreak = 1;
  for (const [index, day] of days.entries()) {
    const gap = countDays(days[index - 1] ?? day, day);
    if (gap === 1) currentStreak++;
    else if (gap > 1) currentStreak = 1;
    longestStreak = Math.max(longestStreak, currentStreak);
  }
  if (countDays(last, startOfDay(now, 0)) > 1) currentStreak = 0;
  return { currentStreak, longestStreak };
}

function toMidnight(date: string): number {
  const [year = 0, month = 1, day = 1] = date.split('-').map(Number);
  return new Date(year, month - 1, day).getTime();
}

/** Rounded, because some days have 23 or 25 hours. */
function countDays(from: number, to: number): number {
  return Math.round((to - from) / DAY_MS);
}
