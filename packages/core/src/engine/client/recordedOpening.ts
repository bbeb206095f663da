/**
 * What the model was told when its conversation began. The transcript keeps it: a session that goes on
 * soon begins with the same words, so that the provider need not read everything anew. What has changed
 * since is told as in a session that was never left.
 */
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import type { Content } from '../content/contentTypes.ts';
import { formatDateForContext } from '../prompts/environmentContext.ts';
import type { AnnouncedNames } from './reminderQueues.ts';

export interface ConversationStart extends AnnouncedNames {
  /** The working folder. */
  folder: string;
  day: string;
  gitStatus?: string | undefined;
  entries: readonly Content[];
  /** Own tools that a search finds. They depend on the front end and on the model. */
  searchedTools: readonly string[];
}

/** Nothing when the provider has forgotten the conversation by now, or when it goes on elsewhere. */
export function findRecentStart(
  records: readonly ChatRecord[],
  folder: string,
): ConversationStart | undefined {
  const age = Date.now() - Date.parse(records.at(-1)?.timestamp ?? '');
  if (!(age < REMEMBERED_MS)) return undefined;
  const start = records.findLast(({ subtype }) => subtype === 'conversation_start')?.systemPayload;
  const isSame = readText(start, 'folder') === folder;
  return isSame && isStart(start) && start.day === formatDateForContext() ? start : undefined;
}

/** It comes from a file. */
function isStart(value: unknown): value is ConversationStart {
  const lists = ['entries', 'searchedTools', 'serverTools', 'skills'].map(name =>
    readMember(value, name),
  );
  const instructions = readMember(value, 'serverInstructions');
  return lists.every(Array.isArray) && typeof instructions === 'object' && instructions !== null;
}

/** No provider keeps a prompt longer without being asked. */
const REMEMBERED_MS = 60 * 60_000;
