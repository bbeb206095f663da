/** What changed in files between two snapshots, or since one: for looking at, never for restoring. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { countChangedLines, structuredPatchSmart } from '../../utils/text/smartPatch.ts';
import { isMissing, resolveBackupPath } from './backups.ts';
import type { FileBackup } from './snapshots.ts';

export interface FileDiffStats {
  /** The file's path, or nothing when there is no file on either side. */
  filesChanged: string[];
  /**
   * Both counts stay 0 when the comparison fails.
   */
  insertions: number;
  deletions: number;
}

/**
 * The content of one side of a comparison. A file that is not there counts as `ok` with empty
 * content and `exists: false`, so that it can be compared like any other; only the two other kinds
 * keep `compareEndpoints` from looking at the text.
 */
export type EndpointContent =
  | { kind: 'ok'; content: string; exists: boolean }
  | { kind: 'oversized'; exists: true }
  | { kind: 'unreadable' };

export interface TurnChanges {
  promptId: string;
  timestamp: Date;
  files: TurnFileChange[];
}

/**
 * When `isBinary` or `oversized` is set, `hunks` is empty and both line counts are 0, which then
 * does not mean that nothing changed.
 */
export interface TurnFileChange {
  filePath: string;
  linesAdded: number;
  linesRemoved: number;
  hunks: TurnFileHunk[];
  isBinary: boolean;
  isDeleted: boolean;
  isNewFile: boolean;
  /** Too large, or not readable, on one of its sides. */
  oversized: boolean;
}

export interface TurnFileHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  lines: string[];
}

/**
 * A file of exactly this size, 5,242,880 bytes, is still read; one byte more makes it `oversized`.
 */
export const MAX_DIFF_SIZE_BYTES = 5 * 1024 * 1024;
export const BINARY_SNIFF_BYTES = 8_192;

/** Lines that came and went since the backup. Never fails. */
export async function computeDiffStatsForFile(
  file: string,
  backupFileName: string | null,
  sessionId: string,
): Promise<FileDiffStats> {
  const stats: FileDiffStats = { filesChanged: [], insertions: 0, deletions: 0 };
  try {
    // Resolving stays inside the try because it throws for a name that leads out of the backup
    // folder. Null means there was no file before, so all of the present text counts as inserted.
    const backup =
      backupFileName === null ? undefined : resolveBackupPath(backupFileName, sessionId);
    const [now, before] = await Promise.all([
      readIfPresent(file),
      backup === undefined ? undefined : readIfPresent(backup),
    ]);
    if (now === undefined && before === undefined) return stats;
    // Pushed before the patch is made: if that throws, the file is still listed, with counts of 0.
    stats.filesChanged.push(file);
    const patch = structuredPatchSmart(file, before ?? '', now ?? '');
    const { linesAdded, linesRemoved } = countChangedLines(patch);
    stats.insertions = linesAdded;
    stats.deletions = linesRemoved;
  } catch (error) {
    log.error('FileHistory: Error generating diffStats: ', error);
  }
  return stats;
}

/** One side of a turn's diff: the file itself when its path is given, else the backup. */
export async function readEndpointContent(
  backup: FileBackup | undefined,
  worktreePath: string | undefined,
  sessionId: string,
): Promise<EndpointContent> {
  // The path wins even when a backup is given, too.
  if (worktreePath !== undefined) return readPathWithSizeGuard(worktreePath, 'worktree');
  if (!backup || backup.backupFileName === null) return { kind: 'ok', content: '', exists: false };
  return readPathWithSizeGuard(resolveBackupPath(backup.backupFileName, sessionId), 'backup');
}

/**
 * Reads a file unless it is too large, and turns failures to open or read it into a kind of
 * content instead of throwing. `kind` decides what a missing file means and is named in the log.
 */
export async function readPathWithSizeGuard(
  file: string,
  kind: 'worktree' | 'backup',
): Promise<EndpointContent> {
  // Opening has a try of its own, so that the `finally` below runs only when there is a handle to
  // close.
  let handle: Awaited<ReturnType<typeof openRegularFile>>;
  try {
    handle = await openRegularFile(file);
  } catch (error) {
    // A file missing from the worktree was deleted or never made, which is a valid side of a diff.
    // A missing backup says nothing about how the file was, so it must not pass for an absent
    // file.
    if (isMissing(error) && kind === 'worktree') return { kind: 'ok', content: '', exists: false };
    if (!isMissing(error)) log.error(`FileHistory: ${kind} open failed for ${file}: ${error}`);
    return { kind: 'unreadable' };
  }
  try {
    // The size comes from the open handle, so it belongs to the very file that is read next, even
    // if the path is replaced meanwhile. It is checked first to keep large files out of memory.
    const { size } = await handle.stat();
    if (size > MAX_DIFF_SIZE_BYTES) return { kind: 'oversized', exists: true };
    return { kind: 'ok', content: await handle.readFile('utf8'), exists: true };
  } catch (error) {
    log.error(`FileHistory: ${kind} read failed for ${file}: ${error}`);
    return { kind: 'unreadable' };
  } finally {
    // An error thrown here would take the place of the result already returned above.
    await handle.close().catch(() => {});
  }
}

/** Nothing when both sides are the same. */
export function compareEndpoints(
  filePath: string,
  before: EndpointContent,
  after: EndpointContent,
): TurnFileChange | undefined {
  const change: TurnFileChange = {
    filePath,
    linesAdded: 0,
    linesRemoved: 0,
    hunks: [],
    isBinary: false,
    isDeleted: after.kind === 'ok' && !after.exists,
    isNewFile: before.kind === 'ok' && !before.exists,
    oversized: false,
  };
  // The flags for new and deleted files still hold: with nothing before and 6 MiB after, the
  // change is both `isNewFile` and `oversized`.
  if (before.kind !== 'ok' || after.kind !== 'ok') return { ...change, oversized: true };
  // Content alone is not enough: an empty file that was just created has the same text as a
  // missing one, but it is a change.
  if (before.exists === after.exists && before.content === after.content) return undefined;
  if (looksBinary(before.content) || looksBinary(after.content)) {
    return { ...change, isBinary: true };
  }
  const patch = structuredPatchSmart(filePath, before.content, after.content);
  // The counts are spread last to replace the zeros from `change`.
  return { ...change, hunks: patch.hunks, ...countChangedLines(patch) };
}

/** Only both ends are looked at: what is binary shows it there. */
export function looksBinary(text: string): boolean {
  const start = text.slice(0, BINARY_SNIFF_BYTES);
  // The end never begins before the start's range is over, so nothing is searched twice. Of 10,000
  // characters it covers the last 1,808; of 20,000 it begins at 11,808 and the middle is skipped.
  const end = text.slice(Math.max(BINARY_SNIFF_BYTES, text.length - BINARY_SNIFF_BYTES));
  return start.includes('\0') || end.includes('\0');
}

async function readIfPresent(file: string): Promise<string | undefined> {
  try {
    const handle = await openRegularFile(file);
    // The `await` matters: without it, a failing read would bypass the catch below.
    return await handle.readFile('utf8').finally(() => handle.close());
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

const log = createDebugLogger('FILE_HISTORY');
