// How a session is called in pickers and lists. As little as possible is read for it: the first
// records of a transcript, and its last bytes.
import { join } from 'node:path';
import { parseLineTolerant, readNonBlankLines } from '../../utils/files/jsonl.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { CooperativeReadScheduler } from '../reader/cooperativeReads.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { validateTranscriptRecord } from '../replay/transcriptChain.ts';
import { projectTypedPrompt } from '../replay/userDisplay.ts';
import { truncatePromptForDisplay } from './previewText.ts';
import { sessionBelongsToProject, toSessionHead } from './projectMembership.ts';
import { listTranscriptNames, MAX_FILES_TO_PROCESS } from './sessionLocation.ts';
import { type ArchiveState, getChatsDirForState, type ProjectStore } from './sessionPaths.ts';
import {
  extractLastJsonStringField,
  LITE_READ_BUFFER_BYTES,
  readSessionTitleInfoFromFileSync,
  type SessionTitleInfo,
} from './titleTail.ts';
import { findInLastLines, readTranscriptHead } from './transcriptEnds.ts';

/** The first prompt is looked for in this many records. */
export const MAX_PROMPT_SCAN_LINES = 50;

/** Text for a list, or an empty one. */
export function extractFirstPromptFromRecords(records: readonly unknown[]): string {
  for (const record of records) {
    if (!validateTranscriptRecord(record)) continue;
    if (record.type !== 'user' || record.subtype !== undefined) continue;
    const prompt = truncatePromptForDisplay(extractPromptText(record));
    if (prompt) return prompt;
  }
  return '';
}

/** What the user typed, without what hooks have added. */
function extractPromptText(record: ChatRecord): string {
  const { displayText, parts } = projectTypedPrompt(record);
  return displayText ?? joinTextParts(parts);
}

export function joinTextParts(parts: ReadonlyArray<{ text?: string; thought?: boolean }>): string {
  return parts
    .flatMap(part => (part.thought ? [] : (part.text ?? [])))
    .join('\n')
    .trim();
}

export interface GoalLabelSource {
  prompt: string;
  title: string | undefined;
  records: readonly unknown[];
  recordsComplete: boolean;
}

/** Names a session that has neither a title nor a prompt by what it is working for. */
export function resolveGoalObjective(
  path: string,
  { prompt, title, records, recordsComplete }: GoalLabelSource,
  tailBuffer: Buffer,
): string | undefined {
  if (prompt || title) return undefined;
  const isWhole = recordsComplete && records.length < MAX_PROMPT_SCAN_LINES;
  const newest = isWhole ? undefined : readSessionGoalObjectiveFromFile(path, tailBuffer);
  return newest ?? extractGoalObjectiveFromRecords(records);
}

/** The newest that is named: also a goal that has ended tells what the session was about. */
export function extractGoalObjectiveFromRecords(records: readonly unknown[]): string | undefined {
  const objectives = records.flatMap(record => {
    if (readText(record, 'subtype') !== 'goal_state') return [];
    const payload = readMember(record, 'systemPayload');
    const goal = readMember(readMember(payload, 'snapshot'), 'goal');
    return readText(goal, 'objective') ?? readText(payload, 'objective') ?? [];
  });
  return toObjective(objectives.at(-1));
}

/** Nothing when the goal's newest record is out of sight, or says that there is none any more. */
export function readSessionGoalObjectiveFromFile(
  path: string,
  tailBuffer: Buffer,
): string | undefined {
  const objective = findInLastLines(
    path,
    tailBuffer,
    '"subtype":"goal_state"',
    line => extractLastJsonStringField(line, 'objective') ?? '',
  );
  return toObjective(objective);
}

function toObjective(text: string | undefined): string | undefined {
  return (text && truncatePromptForDisplay(text)) || undefined;
}

/** How many things user and model have said. A message that was written in pieces counts once. */
export async function countSessionMessagesFromPath(path: string): Promise<number> {
  const messages = new Set<string>();
  try {
    for await (const line of readNonBlankLines(path)) {
      for (const record of parseLineTolerant(line, path)) {
        const type = readText(record, 'type');
        const uuid = readText(record, 'uuid');
        if (uuid && (type === 'user' || type === 'assistant')) messages.add(uuid);
      }
    }
    return messages.size;
  } catch {
    return 0;
  }
}

/** Title or first prompt, if the session is one of this project. */
export async function readSessionDisplayNameFromFile(
  store: ProjectStore,
  path: string,
  titleInfo: SessionTitleInfo = readSessionTitleInfoFromFileSync(path),
): Promise<string | undefined> {
  const { title } = titleInfo;
  const { records } = readTranscriptHead(path, title ? 1 : MAX_PROMPT_SCAN_LINES);
  const head = toSessionHead(records[0]);
  if (!head || !(await sessionBelongsToProject(store.storage, head))) return undefined;
  return title || extractFirstPromptFromRecords(records) || undefined;
}

/** The names that a new one must not repeat. An archived session may come back with its name. */
export async function findSessionTitlesByPrefix(
  store: ProjectStore,
  prefix: string,
): Promise<string[]> {
  const normalized = normalizeName(prefix);
  const names = await Promise.all([
    findSessionTitlesByPrefixInState(store, normalized, 'active'),
    findSessionTitlesByPrefixInState(store, normalized, 'archived'),
  ]);
  return [...new Set(names.flat())];
}

export async function findSessionTitlesByPrefixInState(
  store: ProjectStore,
  normalizedPrefix: string,
  state: ArchiveState,
): Promise<string[]> {
  const buffer = Buffer.allocUnsafe(LITE_READ_BUFFER_BYTES);
  const matches = (name: string) => normalizeName(name).startsWith(normalizedPrefix);
  const found: string[] = [];
  const folder = getChatsDirForState(store.storage, state);
  const scheduler = new CooperativeReadScheduler();
  for (const fileName of (await listTranscriptNames(store, state)).slice(0, MAX_FILES_TO_PROCESS)) {
    await scheduler.afterUnit(0);
    const path = join(folder, fileName);
    const titleInfo = readSessionTitleInfoFromFileSync(path, buffer);
    if (titleInfo.title && !matches(titleInfo.title)) continue;
    try {
      const name = await readSessionDisplayNameFromFile(store, path, titleInfo);
      if (name && matches(name)) found.push(name);
    } catch {
      // The file has gone, or was never readable: it has no name to protect.
    }
  }
  return found;
}

export function normalizeName(name: string): string {
  return name.toLowerCase().trim();
}
