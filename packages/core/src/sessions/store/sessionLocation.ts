// Finds out where sessions are. No more than the first record of a transcript is read for it.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getProjectHash } from '../../config/storage/storage.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { type JsonlRecord, readLines } from '../../utils/files/jsonl.ts';
import { CooperativeReadScheduler } from '../reader/cooperativeReads.ts';
import { readRuntimeStatus } from '../sidecars/runtimeStatus.ts';
import { type SessionHead, sessionBelongsToProject, toSessionHead } from './projectMembership.ts';
import { SessionIdCaseConflictError } from './sessionErrors.ts';
import {
  ARCHIVE_STATES,
  type ArchiveState,
  getChatsDirForState,
  getSessionFilePath,
  getSessionIdOfFile,
  isSessionFileName,
  type ProjectStore,
} from './sessionPaths.ts';
import { readTranscriptHead } from './transcriptEnds.ts';

/** "conflict": there is a transcript of the session in both places. */
export type SessionLocation = ArchiveState | 'conflict';

/** Folders are walked up to this many transcripts. */
export const MAX_FILES_TO_PROCESS = 10_000;

export async function getSessionLocation(
  store: ProjectStore,
  sessionId: string,
): Promise<SessionLocation | undefined> {
  if (!isSessionFileName(`${sessionId}.jsonl`)) return undefined;
  const [active, archived] = await Promise.all(
    ARCHIVE_STATES.map(state =>
      readProjectSessionHead(store, sessionId, getSessionFilePath(store.storage, sessionId, state)),
    ),
  );
  return toLocation(active !== undefined, archived !== undefined);
}

export function toLocation(isActive: boolean, isArchived: boolean): SessionLocation | undefined {
  if (isActive) return isArchived ? 'conflict' : 'active';
  return isArchived ? 'archived' : undefined;
}

/** The first record, when it is that of this session and of this project. */
export async function readProjectSessionHead(
  store: ProjectStore,
  sessionId: string,
  filePath: string,
): Promise<JsonlRecord | undefined> {
  try {
    const [record] = await readLines(filePath, 1);
    return (await isHeadOf(store, sessionId, record)) ? record : undefined;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    store.warn(`readProjectSessionHead: failed to read ${filePath}: ${getErrorMessage(error)}`);
    throw error;
  }
}

export async function isHeadOf(
  store: ProjectStore,
  sessionId: string,
  record: unknown,
): Promise<boolean> {
  const head = toSessionHead(record);
  if (head?.sessionId.toLowerCase() !== sessionId.toLowerCase()) return false;
  return sessionBelongsToProject(store.storage, { sessionId, cwd: head.cwd });
}

/** Only of sessions that are not archived. Fails when the signal says so, and for no other reason. */
export async function sessionExists(
  store: ProjectStore,
  sessionId: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<boolean> {
  signal?.throwIfAborted();
  if (!isSessionFileName(`${sessionId}.jsonl`)) return false;
  try {
    const path = getSessionFilePath(store.storage, sessionId);
    const [record] = await readLines(path, 1, { signal });
    signal?.throwIfAborted();
    const head = toSessionHead(record);
    return (
      head !== undefined &&
      (await sessionBelongsToProject(store.storage, { sessionId, cwd: head.cwd }, signal))
    );
  } catch {
    signal?.throwIfAborted();
    return false;
  }
}

/** The folder in which a session of another project can be opened. */
export async function findFolderOfSession(
  { storage }: Pick<ProjectStore, 'storage'>,
  sessionId: string,
): Promise<string | undefined> {
  if (!isSessionFileName(`${sessionId}.jsonl`)) return undefined;
  const own = storage.getProjectDir();
  const projects = dirname(own);
  for (const name of await readFolder(projects)) {
    const other = join(projects, name);
    if (other === own) continue;
    for (const state of ARCHIVE_STATES) {
      const path = getSessionFilePath({ getProjectDir: () => other }, sessionId, state);
      const head = existsSync(path) ? readHeadIfReadable(path) : undefined;
      if (!head) continue;
      if (getProjectHash(head.cwd) === name) return head.cwd;
      // It has gone to another folder since it began.
      const status = await readRuntimeStatus(path.replace(/jsonl$/, 'runtime.json'));
      return status && getProjectHash(status.workDir) === name ? status.workDir : head.cwd;
    }
  }
  return undefined;
}

export interface SessionInfoCounts {
  active: number;
  archived: number;
  total: number;
  /** At least one of the counts may be too low. */
  truncated: boolean;
}

/** Looks into every transcript: not to be asked again and again. */
export async function getSessionInfoCounts(store: ProjectStore): Promise<SessionInfoCounts> {
  const [active, archived] = await Promise.all([
    countSessionsInState(store, 'active'),
    countSessionsInState(store, 'archived'),
  ]);
  return {
    active: active.count,
    archived: archived.count,
    total: active.count + archived.count,
    truncated: active.truncated || archived.truncated,
  };
}

async function countSessionsInState(
  store: ProjectStore,
  state: ArchiveState,
): Promise<{ count: number; truncated: boolean }> {
  const names = await listTranscriptNames(store, state);
  let count = 0;
  let truncated = names.length > MAX_FILES_TO_PROCESS;
  const folder = getChatsDirForState(store.storage, state);
  const scheduler = new CooperativeReadScheduler();
  for (const name of names.slice(0, MAX_FILES_TO_PROCESS)) {
    await scheduler.afterUnit(0);
    const head = readHeadIfReadable(join(folder, name));
    if (!head) truncated = true;
    else if (await sessionBelongsToProject(store.storage, head)) count++;
  }
  return { count, truncated };
}

function readHeadIfReadable(path: string): SessionHead | undefined {
  try {
    return toSessionHead(readTranscriptHead(path, 1).records[0]);
  } catch {
    return undefined;
  }
}

export async function listTranscriptNames(
  store: ProjectStore,
  state: ArchiveState,
): Promise<string[]> {
  return (await readFolder(getChatsDirForState(store.storage, state))).filter(isSessionFileName);
}

/** A folder that was never made is an empty one. */
async function readFolder(path: string): Promise<string[]> {
  try {
    return await readdir(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}

/**
 * How the one session of this project that has the id, whatever the case of its letters, is called on
 * the disk. The names in the folders count: where letters of either case mean the same file, there is
 * one name for it.
 */
export async function findSessionIdIgnoringCase(
  store: ProjectStore,
  sessionId: string,
): Promise<string | undefined> {
  if (!isSessionFileName(`${sessionId}.jsonl`)) return undefined;
  const readable: string[] = [];
  const unreadable: string[] = [];
  for (const { spelling, state } of await findSpellings(store, sessionId)) {
    const path = getSessionFilePath(store.storage, spelling, state);
    const owner = await readOwner(store, spelling, path);
    if (owner === 'own') readable.push(spelling);
    if (owner === 'unreadable') unreadable.push(spelling);
  }
  const found = readable.length > 0 ? readable : unreadable;
  const [candidateSessionId] = found;
  if (candidateSessionId === undefined || readable.length === 1) return candidateSessionId;
  if (new Set(found).size > 1) throw new SessionIdCaseConflictError(sessionId);
  throw new SessionIdCaseConflictError(sessionId, {
    candidateSessionId,
    ...(found === unreadable && { reason: 'unreadable_transcript' }),
  });
}

async function findSpellings(
  store: ProjectStore,
  sessionId: string,
): Promise<Array<{ spelling: string; state: ArchiveState }>> {
  const wanted = sessionId.toLowerCase();
  const names = await Promise.all(ARCHIVE_STATES.map(state => listTranscriptNames(store, state)));
  return ARCHIVE_STATES.flatMap((state, index) =>
    (names[index] ?? [])
      .map(getSessionIdOfFile)
      .filter(spelling => spelling.toLowerCase() === wanted)
      .map(spelling => ({ spelling, state })),
  );
}

async function readOwner(
  store: ProjectStore,
  sessionId: string,
  path: string,
): Promise<'own' | 'foreign' | 'unreadable'> {
  try {
    const [record] = await readLines(path, 1);
    if (!toSessionHead(record)) return 'unreadable';
    return (await isHeadOf(store, sessionId, record)) ? 'own' : 'foreign';
  } catch (error) {
    return hasErrorCode(error, 'ENOENT') ? 'foreign' : 'unreadable';
  }
}
