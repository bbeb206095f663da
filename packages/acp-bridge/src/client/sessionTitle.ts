import { readText } from '@tarn-code/core/utils/json/members';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';

/** The agent tells the name of a session when it comes back, and each new one, whoever has chosen it. */
export function noteTitle(entry: SessionEntry, update: unknown): void {
  if (readText(update, 'sessionUpdate') !== 'session_info_update') return;
  const title = readText(update, 'title');
  if (title) entry.displayName = title;
}
