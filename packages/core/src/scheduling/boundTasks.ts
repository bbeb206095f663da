/** After this many days a recurring task stops, unless the user sets another age. */
export const DEFAULT_RECURRING_MAX_AGE_DAYS = 7;

/** 0 days mean that recurring tasks never expire. */
export function normalizeRecurringMaxAge(
  days: number | undefined,
  defaultDays = DEFAULT_RECURRING_MAX_AGE_DAYS,
): number {
  if (days === undefined) return defaultDays;
  return days === 0 ? Number.POSITIVE_INFINITY : days;
}
