import { statSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { readText } from '../../utils/json/members.ts';
import { CooperativeReadScheduler } from '../reader/cooperativeReads.ts';
import type { TitleSource } from '../records/recordKinds.ts';
import { type CreationMetadata, extractCreationMetadataFromFile } from './creationMetadata.ts';
import {
  extractFirstPromptFromRecords,
  MAX_PROMPT_SCAN_LINES,
  normalizeName,
  readSessionDisplayNameFromFile,
  resolveGoalObjective,
} from './sessionLabels.ts';
import { isHeadOf, listTranscriptNames } from './sessionLocation.ts';
import {
  ARCHIVE_STATES,
  type ArchiveState,
  getChatsDirForState,
  getSessionIdOfFile,
  isSessionFileName,
  type ProjectStore,
} from './sessionPaths.ts';
import { LITE_READ_BUFFER_BYTES, readSessionTitleInfoFromFileSync } from './titleTail.ts';
import { readTranscriptHead, type TranscriptHead } from './transcriptEnds.ts';

export interface SessionListItem extends CreationMetadata {
  sessionId: string;
  cwd: string;
  filePath: string;
  /** When the session began, as ISO time. */
  startTime: string;
  /** When it was last written to, in milliseconds since the epoch. */
  mtime: number;
  /** The first prompt, on one line. */
  prompt: string;
  customTitle?: string;
  titleSource?: TitleSource;
  gitBranch?: string;
  /** Only when nothing else says what the session is about. */
  goalObjective?: string;
  isArchived: boolean;
}

export interface SessionListPage {
  items: SessionListItem[];
  hasMore: boolean;
  /** Gives the next page. */
  nextCursor?: number;
}

export interface SessionListOptions {
  size?: number;
  cursor?: number;
  archiveState?: ArchiveState;
}

export const DEFAULT_LIST_SIZE = 20;

/** The newest first. Only the transcripts of the page are looked into. */
export async function listSessions(
  store: ProjectStore,
  { size = DEFAULT_LIST_SIZE, cursor = Infinity, archiveState = 'active' }: SessionListOptions = {},
): Promise<SessionListPage> {
  const files = await listTranscriptsByTime(store, archiveState);
  const items: SessionListItem[] = [];
  const tailBuffer = Buffer.allocUnsafe(LITE_READ_BUFFER_BYTES);
  const scheduler = new CooperativeReadScheduler();
  for (const file of files) {
    if (file.mtime >= cursor) continue;
    await scheduler.afterUnit(0);
    const last = items.at(-1);
    // The time is the cursor, so that sessions of the same moment can't be on two pages.
    const isFull = last !== undefined && items.length >= size && file.mtime !== last.mtime;
    const item = await describeTranscript(store, file, tailBuffer);
    if (!item) continue;
    if (isFull) return { items, hasMore: true, nextCursor: last.mtime };
    items.push(item);
  }
  return { items, hasMore: false };
}

/** As it stands in a list. */
export async function getSessionListItem(
  store: ProjectStore,
  sessionId: string,
): Promise<SessionListItem | undefined> {
  if (!isSessionFileName(`${sessionId}.jsonl`)) return undefined;
  for (const state of ARCHIVE_STATES) {
    const folder = getChatsDirForState(store.storage, state);
    const file = readFileTime(folder, `${sessionId}.jsonl`, state);
    const item = file && (await describeTranscript(store, file));
    if (item) return item;
  }
  return undefined;
}

/** Sessions of that name; when there are none, those whose name contains the text. */
export async function findSessionsByTitle(
  store: ProjectStore,
  title: string,
): Promise<SessionListItem[]> {
  const wanted = normalizeName(title);
  if (!wanted) return [];
  const equal: StoredTranscript[] = [];
  const similar: StoredTranscript[] = [];
  const tailBuffer = Buffer.allocUnsafe(LITE_READ_BUFFER_BYTES);
  const scheduler = new CooperativeReadScheduler();
  for (const file of await listTranscriptsByTime(store, 'active')) {
    await scheduler.afterUnit(0);
    const name = normalizeName((await readNameIfReadable(store, file.path, tailBuffer)) ?? '');
    if (name === wanted) equal.push(file);
    else if (name.includes(wanted)) similar.push(file);
  }
  const items: SessionListItem[] = [];
  for (const file of equal.length > 0 ? equal : similar) {
    await scheduler.afterUnit(0);
    const item = await describeTranscript(store, file, tailBuffer);
    if (item) items.push(item);
  }
  return items;
}

export interface StoredTranscript {
  sessionId: string;
  state: ArchiveState;
  path: string;
  mtime: number;
}

export async function listTranscriptsByTime(
  store: ProjectStore,
  state: ArchiveState,
): Promise<StoredTranscript[]> {
  // Asked once: to know the project's folder costs more than a look at a file.
  const folder = getChatsDirForState(store.storage, state);
  const files: StoredTranscript[] = [];
  for (const [index, name] of (await listTranscriptNames(store, state)).entries()) {
    // At once and not through the thread pool, which takes four times as long.
    const file = readFileTime(folder, name, state);
    if (file) files.push(file);
    if (index % FILES_BETWEEN_PAUSES === FILES_BETWEEN_PAUSES - 1) await nextTurn();
  }
  return files.sort((a, b) => b.mtime - a.mtime);
}

const FILES_BETWEEN_PAUSES = 500;

/** Nothing for a transcript that is not there any more, and for one that can't be read. */
export async function describeTranscript(
  store: ProjectStore,
  { sessionId, state, path, mtime }: StoredTranscript,
  tailBuffer: Buffer = Buffer.allocUnsafe(LITE_READ_BUFFER_BYTES),
): Promise<SessionListItem | undefined> {
  let transcript: TranscriptHead;
  try {
    transcript = readTranscriptHead(path, MAX_PROMPT_SCAN_LINES);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT'))
      store.warn(`The session ${sessionId} can't be read: ${error}`);
    return undefined;
  }
  const { records, isWhole } = transcript;
  const [head] = records;
  if (!(await isHeadOf(store, sessionId, head))) return undefined;

  const { title, source } = readSessionTitleInfoFromFileSync(path, tailBuffer);
  const prompt = extractFirstPromptFromRecords(records);
  const gitBranch = readText(head, 'gitBranch');
  const goalObjective = resolveGoalObjective(
    path,
    { prompt, title, records, recordsComplete: isWhole },
    tailBuffer,
  );
  return {
    sessionId,
    cwd: readText(head, 'cwd') ?? '',
    filePath: path,
    startTime: readText(head, 'timestamp') ?? '',
    mtime,
    prompt,
    ...(title && { customTitle: title }),
    ...(source && { titleSource: source }),
    ...(gitBranch && { gitBranch }),
    ...(goalObjective && { goalObjective }),
    ...extractCreationMetadataFromFile(path, records, tailBuffer),
    isArchived: state === 'archived',
  };
}

async function readNameIfReadable(
  store: ProjectStore,
  path: string,
  tailBuffer: Buffer,
): Promise<string | undefined> {
  try {
    const titleInfo = readSessionTitleInfoFromFileSync(path, tailBuffer);
    return await readSessionDisplayNameFromFile(store, path, titleInfo);
  } catch {
    return undefined;
  }
}

function readFileTime(
  folder: string,
  name: string,
  state: ArchiveState,
): StoredTranscript | undefined {
  const path = join(folder, name);
  try {
    const status = statSync(path);
    if (!status.isFile()) return undefined;
    return { sessionId: getSessionIdOfFile(name), state, path, mtime: status.mtimeMs };
  } catch {
    // Gone meanwhile, or a link that leads nowhere: the others are still there.
    return undefined;
  }
}
