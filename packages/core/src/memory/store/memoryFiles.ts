/** The files of a root beside its memories: the index, and what the background work keeps for itself. */
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON, moveCorruptFileAside } from '../../utils/files/atomicWrite.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import {
  getAutoMemoryExtractCursorPath,
  getAutoMemoryIndexPath,
  getAutoMemoryMetadataPath,
  getAutoMemoryRoot,
  getTeamAutoMemoryIndexPath,
  getUserAutoMemoryIndexPath,
  getUserAutoMemoryRoot,
  isTeamAutoMemPath,
} from './memoryPaths.ts';
import type { AutoMemoryType } from './topicDocuments.ts';

/** Keys that this version doesn't know survive each update. */
export interface AutoMemoryMetadata {
  /**
   * Set by updateMetadata at each update, unless the changes bring a value of their own.
   */
  updatedAt: string;
  lastExtractionAt?: string;
  lastExtractionSessionId?: string;
  lastExtractionTouchedTopics?: AutoMemoryType[];
  lastExtractionStatus?: 'updated' | 'noop';
  lastDreamAt?: string;
  lastDreamTouchedTopics?: AutoMemoryType[];
  lastDreamStatus?: 'updated' | 'noop';
  lastDreamSessionId?: string;
  recentSessionIdsSinceDream?: string[];
}

export interface AutoMemoryExtractCursor {
  /**
   * The start of 1970 when no usable time is stored, so a reader needs no case for a missing one.
   */
  updatedAt: string;
  /** The session that was last processed. */
  sessionId?: string;
}

/** Makes what is missing, and overwrites nothing. */
export async function ensureAutoMemoryScaffold(projectRoot: string, now: Date): Promise<void> {
  // The folder has to be there before the files, and `recursive` also keeps an existing one from
  // being an error.
  await mkdir(getAutoMemoryRoot(projectRoot), { recursive: true });
  // Serves the metadata and the cursor alike: both begin with nothing but a time.
  const start = `${JSON.stringify({ updatedAt: now.toISOString() }, null, 2)}\n`;
  await createFile(getAutoMemoryIndexPath(projectRoot), '');
  await createFile(getAutoMemoryMetadataPath(projectRoot), start);
  await createFile(getAutoMemoryExtractCursorPath(projectRoot), start);
}

/**
 * Makes only the index, as the metadata and the cursor are kept per project.
 */
export async function ensureUserAutoMemoryScaffold(): Promise<void> {
  await mkdir(getUserAutoMemoryRoot(), { recursive: true });
  await createFile(getUserAutoMemoryIndexPath(), '');
}

// The index

/** Nothing when there is no such file. */
export async function readMemoryIndexWithStats(
  indexPath: string,
): Promise<{ content: string; size: number; mtimeMs: number } | undefined> {
  try {
    const { size, mtimeMs } = await stat(indexPath);
    // Checked before the file is opened, so that a huge one is never loaded. The error has no
    // ENOENT code and therefore reaches the caller instead of passing for a missing file.
    if (size > MAX_FILE_BYTES) throw new Error(`${indexPath} is too large.`);
    const file = await openRegularFile(indexPath);
    try {
      // The `await` matters: without it, `finally` would close the file while it is still being
      // read.
      return { content: await file.readFile('utf8'), size, mtimeMs };
    } finally {
      await file.close();
    }
  } catch (error) {
    // A file that vanishes between stat and opening counts as missing as well.
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

export async function readAutoMemoryIndex(projectRoot: string): Promise<string | undefined> {
  return (await readMemoryIndexWithStats(getAutoMemoryIndexPath(projectRoot)))?.content;
}

export async function readUserAutoMemoryIndex(): Promise<string | undefined> {
  return (await readMemoryIndexWithStats(getUserAutoMemoryIndexPath()))?.content;
}

/** It comes with the repository, which might have put a link to another file there. */
export async function readTeamAutoMemoryIndex(projectRoot: string): Promise<string | undefined> {
  const path = getTeamAutoMemoryIndexPath(projectRoot);
  // A path that is refused looks to the caller like a missing index, and the file isn't opened.
  if (!isTeamAutoMemPath(path, projectRoot)) return undefined;
  return (await readMemoryIndexWithStats(path))?.content;
}

// What the background work notes

/** A file that a crash has left behind in pieces is moved aside: the work begins anew. */
export async function readExtractCursor(projectRoot: string): Promise<AutoMemoryExtractCursor> {
  // The two fields are checked one by one, so a bad session id doesn't cost a good time.
  const value = await readJsonFile(getAutoMemoryExtractCursorPath(projectRoot));
  const updatedAt = value?.['updatedAt'];
  const sessionId = value?.['sessionId'];
  return {
    updatedAt: typeof updatedAt === 'string' ? updatedAt : new Date(0).toISOString(),
    ...(typeof sessionId === 'string' && { sessionId }),
  };
}

export async function writeExtractCursor(
  projectRoot: string,
  cursor: AutoMemoryExtractCursor,
): Promise<void> {
  // Replaces the whole cursor. Unlike updateMetadata it merges nothing, so a session id that is
  // left out is gone.
  await atomicWriteJSON(getAutoMemoryExtractCursorPath(projectRoot), cursor);
}

export async function readMetadata(
  projectRoot: string,
): Promise<Partial<AutoMemoryMetadata> | undefined> {
  // The values are handed on as they were parsed; no field is checked for its type.
  return readJsonFile(getAutoMemoryMetadataPath(projectRoot));
}

/** Never fails: these notes only tell when something was done last. */
export async function updateMetadata(
  projectRoot: string,
  now: Date,
  changes: Partial<AutoMemoryMetadata>,
): Promise<void> {
  try {
    const current = await readMetadata(projectRoot);
    const path = getAutoMemoryMetadataPath(projectRoot);
    // The order of the spreads decides: stored keys come first so that they survive, then the new
    // time, and the changes last so that they win over both.
    await atomicWriteJSON(path, { ...current, updatedAt: now.toISOString(), ...changes });
  } catch (error) {
    logger.debug('The notes on the memory could not be written:', error);
  }
}

/**
 * One mebibyte, for the indexes and the JSON files alike. A file of exactly this size is still
 * read.
 */
const MAX_FILE_BYTES = 1024 * 1024;
const logger = createDebugLogger('MEMORY');

async function readJsonFile(path: string): Promise<Record<string, unknown> | undefined> {
  // Goes through the reader of the index to get the same size limit and the same answer for a
  // missing file.
  const text = (await readMemoryIndexWithStats(path))?.content;
  if (text === undefined) return undefined;
  const value = parseJson(text);
  if (isRecord(value)) return value;
  // The file is moved while the message is being put together, so dropping this line as mere
  // logging would leave the damaged file where it is.
  logger.warn(`${path} is damaged and was moved to ${moveCorruptFileAside(path)}`);
  return undefined;
}

async function createFile(path: string, content: string): Promise<void> {
  // `wx` makes the check and the creation one step, so two sessions that start together can't
  // empty each other's files.
  await writeFile(path, content, { flag: 'wx' }).catch(error => {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  });
}
