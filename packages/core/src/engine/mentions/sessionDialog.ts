/*
 * Finds a stored session by id or title, keeps only what the user typed and the assistant
 * answered, and returns the end of that as one text of limited length. Each record goes through
 * toSaidContent before the dialog is filtered and flattened.
 */
import { filterToDialog, flattenToTail } from '../../sessions/recording/dialogDigest.ts';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { projectTypedPrompt } from '../../sessions/replay/userDisplay.ts';
import { SessionService } from '../../sessions/store/sessionService.ts';
import type { Content } from '../content/contentTypes.ts';
import type { SessionRef } from './sessionRef.ts';

const MAX_DIALOG_LENGTH = 32 * 1_024;

export interface SessionDialog {
  name: string;
  text: string;
}

/** The end of what was said in another session of the project, or nothing without such a session. */
export async function readSessionDialog(
  targetDir: string,
  ref: SessionRef,
): Promise<SessionDialog | undefined> {
  const service = new SessionService(targetDir);
  // Of several sessions with one title the first in the list is taken. With an id nothing is
  // searched, and item stays undefined.
  const [item] = 'title' in ref ? await service.findSessionsByTitle(ref.title) : [];
  const sessionId = 'id' in ref ? ref.id : item?.sessionId;
  const session = sessionId && (await service.loadSession(sessionId));
  if (!session) return undefined;
  // flatMap drops a record for which toSaidContent gives an empty array, such as a notification.
  const dialog = filterToDialog(session.conversation.messages.flatMap(toSaidContent));
  const name = 'title' in ref ? ref.title : ref.id;
  return { name, text: flattenToTail(dialog, MAX_DIALOG_LENGTH) };
}

/** What the user typed, without the files that he mentioned. */
function toSaidContent(record: ChatRecord): Content | [] {
  const { type, subtype, message } = record;
  if (type === 'assistant') return message ?? [];
  if (type !== 'user' || subtype === 'notification' || subtype === 'goal_runtime') return [];
  const { displayText, parts } = projectTypedPrompt(record);
  return { role: 'user', parts: displayText === undefined ? [...parts] : [{ text: displayText }] };
}
