/** Copies of files as they were, in a folder for each session. */
import { createHash, randomBytes } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import { chmod, copyFile, type FileHandle, lstat, mkdir, open, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { isIrreplaceable, keepOwner, renameWithRetry } from '../../utils/files/atomicWrite.ts';
import { readFileStatus } from '../../utils/files/fileStatus.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import type { FileBackup } from './snapshots.ts';

export const FILE_HISTORY_DIR = 'file-history';

/** All backups of a session; the folder goes when the session is removed. */
export function getBackupFolder(sessionId: string): string {
  assertSafePathSegment(sessionId);
  return path.resolve(Storage.getGlobalTarnDir(), FILE_HISTORY_DIR, sessionId);
}

export function resolveBackupPath(backupFileName: string, sessionId: string): string {
  const folder = getBackupFolder(sessionId);
  const backup = path.resolve(folder, backupFileName);
  if (backup.startsWith(folder + path.sep)) return backup;
  throw new Error(`backupFileName escapes base directory: ${backupFileName}`);
}

export function getBackupFileName(file: string, version: number): string {
  const digest = createHash('sha256').update(file, 'utf8').digest('hex').slice(0, 16);
  return `${digest}@v${version}`;
}

export async function createBackup(
  file: string,
  version: number,
  sessionId: string,
): Promise<FileBackup> {
  const backupFileName = getBackupFileName(file, version);
  const isCopied = await copyToBackup(file, backupFileName, sessionId);
  return { backupFileName: isCopied ? backupFileName : null, version, backupTime: new Date() };
}

/** What a restored file held until then. Its name has no version, so no snapshot ever refers to it. */
export async function keepReplaced(
  file: string,
  restoreCount: number,
  sessionId: string,
): Promise<string | null> {
  const name = `${getBackupFileName(file, 0)}-replaced-${restoreCount}`;
  return (await copyToBackup(file, name, sessionId)) ? name : null;
}

/** False when there is no file. */
async function copyToBackup(file: string, name: string, sessionId: string): Promise<boolean> {
  const backup = resolveBackupPath(name, sessionId);
  const status = readFileStatus(file);
  // Copying from a pipe or a device would never end.
  if (status && !status.isFile()) throw new Error(`${file} is not a regular file`);
  return status !== undefined && (await safeCopyFile(file, backup, status, 0o700));
}

/** False when there is no backup any more. With `keepsLinks` the other names of the file lead to it as before. */
export async function restoreBackup(
  file: string,
  backupFileName: string,
  sessionId: string,
  keepsLinks: boolean,
): Promise<boolean> {
  const backup = resolveBackupPath(backupFileName, sessionId);
  const status = readFileStatus(backup);
  if (!status) {
    log.error(`FileHistory: Backup file not found: ${backup}`);
    return false;
  }
  if (await copyInPlaceOf(backup, file, status, keepsLinks)) return true;
  log.error(`FileHistory: Backup file disappeared during restore: ${backup}`);
  return false;
}

/**
 * What the agent could only write into, in a folder that takes no new files or because the file has
 * other names too, goes back so.
 */
async function copyInPlaceOf(
  backup: string,
  file: string,
  status: Stats,
  keepsLinks: boolean,
): Promise<boolean> {
  const current = await lstat(file).catch(() => undefined);
  const hasOtherNames = current !== undefined && current.nlink > 1;
  const mayWriteInto = current?.isFile() && (!hasOtherNames || keepsLinks);
  try {
    if (mayWriteInto && hasOtherNames) {
      await copyFile(backup, file);
      await chmod(file, status.mode & PERMISSIONS).catch(() => {});
      return true;
    }
    return await safeCopyFile(backup, file, status);
  } catch (error) {
    if (!isIrreplaceable(error) || !mayWriteInto) throw error;
    await copyFile(backup, file);
    return true;
  }
}

/** Whether the file is another one than its backup. Any doubt means that it is. */
export async function checkOriginFileChanged(
  file: string,
  backupFileName: string,
  sessionId: string,
): Promise<boolean> {
  try {
    const backupPath = resolveBackupPath(backupFileName, sessionId);
    const [origin, backup] = await Promise.all([stat(file), stat(backupPath)]);
    if (!origin.isFile() || origin.size !== backup.size) return true;
    if ((origin.mode & PERMISSIONS) !== (backup.mode & PERMISSIONS)) return true;
    // Times tell nothing: a clock may have been corrected in between.
    return !(await haveSameBytes(file, backupPath));
  } catch {
    return true;
  }
}

/**
 * Half a copy is never seen, and a link at the target is replaced, not followed. False when the
 * source is gone.
 */
async function safeCopyFile(
  source: string,
  target: string,
  status: Stats,
  folderMode?: number,
): Promise<boolean> {
  await mkdir(path.dirname(target), { recursive: true, mode: folderMode });
  const temporary = path.join(path.dirname(target), `.tarn-${randomBytes(8).toString('hex')}.tmp`);
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    await keepOwnerOfCopy(temporary, status);
    // Shared storage of phones and some network mounts have no permission bits.
    await chmod(temporary, status.mode & PERMISSIONS).catch(() => {});
    await renameWithRetry(temporary, target, RENAME_RETRIES, RENAME_DELAY_MS);
    return true;
  } catch (error) {
    await rm(temporary, { force: true });
    if (isMissing(error) && !readFileStatus(source)) return false;
    throw error;
  }
}

async function keepOwnerOfCopy(copy: string, status: Stats): Promise<void> {
  const file = await open(copy, 'r');
  try {
    await keepOwner(file, status);
  } finally {
    await file.close();
  }
}

async function haveSameBytes(first: string, second: string): Promise<boolean> {
  const a = await open(first, 'r');
  try {
    const b = await open(second, 'r');
    try {
      return await readAlike(a, b);
    } finally {
      await b.close();
    }
  } finally {
    await a.close();
  }
}

async function readAlike(first: FileHandle, second: FileHandle): Promise<boolean> {
  const left = Buffer.alloc(COMPARED_BYTES);
  const right = Buffer.alloc(COMPARED_BYTES);
  for (let position = 0; ; position += COMPARED_BYTES) {
    const [{ bytesRead: length }, { bytesRead }] = await Promise.all([
      first.read(left, 0, COMPARED_BYTES, position),
      second.read(right, 0, COMPARED_BYTES, position),
    ]);
    if (length !== bytesRead || left.compare(right, 0, length, 0, length) !== 0) return false;
    if (length < COMPARED_BYTES) return true;
  }
}

export function isMissing(error: unknown): boolean {
  return hasErrorCode(error, 'ENOENT', 'ENOTDIR');
}

const PERMISSIONS = 0o777;
const COMPARED_BYTES = 256 * 1024;
const RENAME_RETRIES = 3;
const RENAME_DELAY_MS = 50;
const log = createDebugLogger('FILE_HISTORY');
