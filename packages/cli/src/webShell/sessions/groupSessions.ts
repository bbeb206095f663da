/*
 * Sorts session rows under headings for the list. A group stands where its first row came, so the
 * order of the rows also decides that of the groups.
 */
import type { DaemonSessionSummary } from '../../daemonClient/answers/sessions.ts';
import { t } from '../../i18n/translate.ts';

export interface SessionGroup {
  name: string;
  rows: DaemonSessionSummary[];
}

/** Pinned ones, then by day. The order of the rows stays as the daemon gives it. */
export function groupSessions(
  rows: readonly DaemonSessionSummary[],
  now = new Date(),
): SessionGroup[] {
  const groups = new Map<string, DaemonSessionSummary[]>();
  for (const row of rows) {
    const name = row['isPinned'] === true ? t('Pinned') : nameDay(row.updatedAt, now);
    groups.set(name, [...(groups.get(name) ?? []), row]);
  }
  return Array.from(groups, ([name, own]) => ({ name, rows: own }));
}

function nameDay(time: string | undefined, now: Date): string {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  // Counted back from the last local midnight: 23:00 of the day before gives one hour, so
  // "Yesterday"; 01:00 today gives less than zero. A missing time counts as now, and an unreadable
  // one fails each comparison and ends in "Older".
  const age = midnight - (time ? Date.parse(time) : now.getTime());
  if (age <= 0) return t('Today');
  if (age <= DAY_MS) return t('Yesterday');
  return age <= 7 * DAY_MS ? t('Last 7 days') : t('Older');
}

const DAY_MS = 24 * 60 * 60 * 1000;
