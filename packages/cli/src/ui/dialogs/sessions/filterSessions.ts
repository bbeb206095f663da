/*
 * Narrows a list of sessions by branch and search text, and tells one-off runs from the others. A
 * missing branch or a blank query does not filter. Both filters have to let an entry through.
 */
import { ONE_OFF_RUN } from '@tarn-code/core/sessions/records/recordKinds';
import type { SessionEntry } from './sessionSource.ts';

/** The order stays. */
export function filterSessions<Entry extends SessionEntry>(
  entries: readonly Entry[],
  filterByBranch: boolean,
  currentBranch: string | undefined,
  query: string | undefined,
): Entry[] {
  const normalizedQuery = (query ?? '').toLowerCase().trim();
  return entries.filter(
    entry =>
      (!filterByBranch || !currentBranch || entry.gitBranch === currentBranch) &&
      matchesQuery(entry, normalizedQuery),
  );
}

/**
 * The query must come trimmed and in lower case, since only the texts are lowered here: "Fix"
 * would match nothing, "fix" finds "Fix the login page".
 */
export function matchesQuery(
  { customTitle, prompt, goalObjective, gitBranch }: SessionEntry,
  normalizedQuery: string,
): boolean {
  if (normalizedQuery === '') return true;
  return [customTitle, prompt, goalObjective, gitBranch].some(text =>
    text?.toLowerCase().includes(normalizedQuery),
  );
}

/** A question of `tarn -p`. One that went on in the interface has a title by now. */
export function isOneOffRun({ sourceType, customTitle }: SessionEntry): boolean {
  return sourceType === ONE_OFF_RUN && !customTitle;
}
