// Puts lock records into place and takes them away. A record appears under its name complete or not
// at all, never over another one, and no process removes a record that is not the one it expects.
import { createHash } from 'node:crypto';
import { type BigIntStats, closeSync, constants, lstatSync, readFileSync } from 'node:fs';
import { type FileHandle, lstat, open, rm, stat, unlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { hasVerifiableInode, openNoFollowSync } from '../../utils/files/fileIdentity.ts';
import { installExclusively } from '../../utils/files/fileLock.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import {
  isFromLaterVersion,
  parseLockRecord,
  type SealedLockRecord,
  type SessionWriterLockRecord,
} from './lockRecord.ts';
import { type JudgedRecord, lockStateForRecord } from './ownerLiveness.ts';
import {
  createUnavailableError,
  orUnavailable,
  SessionWriterLostError,
  SessionWriterUnavailableError,
} from './writerErrors.ts';

export const LOCK_ATTEMPTS = 8;

/** One lock for everybody who writes the session's files, whatever they write. */
export function getSessionLockPath(runtimeBaseDir: string, sessionId: string): string {
  assertSafePathSegment(sessionId);
  return join(resolve(runtimeBaseDir), 'session-locks', `${sessionId.toLowerCase()}.lock`);
}

/** Makes an owner id, which anybody may have written, a part of a file name. */
export function encodeOwnerId(ownerId: string): string {
  return encodeURIComponent(ownerId);
}

/** The folder of the locks, held open so that its changes reach the disk. */
export interface DurableLockDirectory {
  path: string;
  handle: FileHandle;
  dev: bigint;
  ino: bigint;
  isInodeVerifiable: boolean;
}

export function openDurableLockDirectory(path: string): Promise<DurableLockDirectory> {
  return orUnavailable(async () => {
    const noFollow: number | undefined = constants.O_NOFOLLOW;
    const handle = await open(path, constants.O_RDONLY | (noFollow ?? 0));
    try {
      const { dev, ino } = await handle.stat({ bigint: true });
      const directory = { path, handle, dev, ino, isInodeVerifiable: hasVerifiableInode(ino) };
      await assertSameDirectory(directory);
      return directory;
    } catch (error) {
      await handle.close().catch(() => {});
      throw error;
    }
  });
}

/** What was installed or removed before is still so after a power cut. */
export function syncDurableLockDirectory(directory: DurableLockDirectory): Promise<void> {
  return orUnavailable(async () => {
    await assertSameDirectory(directory);
    try {
      await directory.handle.sync();
    } catch (error) {
      // Windows flushes no folders.
      if (process.platform !== 'win32' || !hasErrorCode(error, 'EACCES', 'EINVAL', 'EPERM'))
        throw error;
    }
    await assertSameDirectory(directory);
  });
}

export async function flushLockDirectory(path: string): Promise<void> {
  const directory = await openDurableLockDirectory(path);
  try {
    await syncDurableLockDirectory(directory);
  } finally {
    await directory.handle.close().catch(() => {});
  }
}

async function assertSameDirectory(directory: DurableLockDirectory): Promise<void> {
  const found = [
    await directory.handle.stat({ bigint: true }),
    await stat(directory.path, { bigint: true }),
  ];
  if (!found.every(stats => isDirectory(stats, directory))) {
    throw new Error('Session writer lock directory changed.');
  }
}

function isDirectory(stats: BigIntStats, directory: DurableLockDirectory): boolean {
  if (!stats.isDirectory() || stats.dev !== directory.dev) return false;
  if (hasVerifiableInode(stats.ino) !== directory.isInodeVerifiable) return false;
  return !directory.isInodeVerifiable || stats.ino === directory.ino;
}

/** False when another record has the name. */
export function installLockRecord(
  lockPath: string,
  record: SessionWriterLockRecord,
): Promise<boolean> {
  return orUnavailable(async () => {
    const text = JSON.stringify(record);
    const temporary = `${lockPath}.${record.owner_id}.tmp`;
    const file = await open(temporary, 'wx', 0o600);
    try {
      try {
        await file.writeFile(text);
        await file.sync();
      } finally {
        await file.close();
      }
      return await installText(temporary, lockPath, text);
    } finally {
      await rm(temporary, { force: true }).catch(() => {});
    }
  });
}

async function installText(from: string, lockPath: string, text: string): Promise<boolean> {
  let failure: { error: unknown } | undefined;
  try {
    if (await installExclusively(from, lockPath)) return true;
  } catch (error) {
    failure = { error };
  }
  // Network file systems may report a failure for a link that they have made.
  const { state } = inspectExactRecord(lockPath, text);
  if (state === 'exact') return true;
  if (failure && state !== 'other') throw failure.error;
  return false;
}

/** Puts back a lock that was moved away by mistake, unless there is a new one. */
export function restoreMovedLock(movedPath: string, lockPath: string): Promise<void> {
  return orUnavailable(async () => {
    await installExclusively(movedPath, lockPath);
    await rm(movedPath, { force: true }).catch(() => {});
  });
}

export type ExactRecordState =
  { state: 'exact' | 'other' | 'missing' } | { state: 'unknown'; cause: unknown };

export function inspectExactRecord(path: string, expectedText: string): ExactRecordState {
  const found = readRecordText(path);
  return found.state === 'text'
    ? { state: found.text === expectedText ? 'exact' : 'other' }
    : found;
}

export type RecordText =
  | { state: 'text'; text: string }
  | { state: 'other' }
  | { state: 'missing' }
  | { state: 'unknown'; cause: unknown };

/**
 * Reads a record. What is no regular file is "other". The shortest run reads a dozen of them, one after the other:
 * by promises each would take ten times as long.
 */
export function readRecordText(path: string): RecordText {
  try {
    if (!lstatSync(path).isFile()) return { state: 'other' };
    const file = openNoFollowSync(path);
    try {
      return { state: 'text', text: readFileSync(file, 'utf8') };
    } finally {
      closeSync(file);
    }
  } catch (cause) {
    if (hasErrorCode(cause, 'ENOENT')) return { state: 'missing' };
    return hasErrorCode(cause, 'ELOOP') ? { state: 'other' } : { state: 'unknown', cause };
  }
}

export async function removeExactRecord(path: string, expectedText: string): Promise<void> {
  const found = inspectExactRecord(path, expectedText);
  if (found.state === 'missing') return;
  if (found.state === 'other') throw new SessionWriterLostError();
  if (found.state === 'unknown') throw createUnavailableError(found.cause);
  try {
    await unlink(path);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw createUnavailableError(error);
  }
}

export async function assertPathMissing(path: string): Promise<void> {
  try {
    await lstat(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return;
    throw createUnavailableError(error);
  }
  throw createUnavailableError('Session writer transition claim already exists');
}

export type LockInspection =
  | { state: 'missing' }
  | MalformedLock
  | { state: 'sealed'; record: SealedLockRecord; text: string }
  | JudgedRecord;

export interface MalformedLock {
  state: 'malformed';
  text: string;
  /** Stands for the owner's id. */
  textId: string;
  /** Whether it is complete. Without hard links, other processes see a record while it is written. */
  isAbandoned: boolean;
}

/** A valid record of another session is malformed here: it can't be this session's lock. */
export async function inspectLock(path: string, sessionId: string): Promise<LockInspection> {
  const found = readRecordText(path);
  if (found.state === 'missing') return { state: 'missing' };
  if (found.state === 'unknown') throw createUnavailableError(found.cause);
  if (found.state === 'other') throw createUnavailableError(`'${path}' is not a regular file.`);
  const { text } = found;
  const record = parseLockRecord(text);
  if (!record || record.session_id.toLowerCase() !== sessionId.toLowerCase()) {
    return await describeMalformed(path, text);
  }
  if (record.state === 'sealed') return { state: 'sealed', record, text };
  return await lockStateForRecord(record, text);
}

async function describeMalformed(path: string, text: string): Promise<LockInspection> {
  try {
    const { mtimeMs } = await lstat(path);
    const textId = createHash('sha256').update(text).digest('hex').slice(0, 16);
    // Since then, the clock may have been put back.
    const isOld = Math.abs(Date.now() - mtimeMs) >= ABANDONED_AFTER_MS;
    const isAbandoned = isOld && !isFromLaterVersion(text);
    return { state: 'malformed', text, textId, isAbandoned };
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return { state: 'missing' };
    throw createUnavailableError(error);
  }
}

const ABANDONED_AFTER_MS = 10_000;

/** Another process is taking the session over at this moment. */
export class ReclaimGuardHeldError extends SessionWriterUnavailableError {}

/**
 * Keeps two processes from reclaiming the lock of one dead owner, where the slower would remove the
 * new lock of the faster. The guard of a reclaimer that died itself is passed by a longer name.
 */
export async function acquireReclaimGuard(
  lockPath: string,
  staleOwnerId: string,
  record: SessionWriterLockRecord,
  inspect: (path: string, sessionId: string) => Promise<LockInspection> = inspectLock,
): Promise<string> {
  const basePath = `${lockPath}.reclaim.${encodeOwnerId(staleOwnerId)}`;
  let guardPath = basePath;
  for (let attempt = 1; attempt <= LOCK_ATTEMPTS; attempt++) {
    if (await installLockRecord(guardPath, record)) return guardPath;
    const found = await inspect(guardPath, record.session_id);
    if (found.state === 'missing') continue;
    const deadOwnerId = getDeadOwnerId(found);
    if (deadOwnerId === undefined) throw new ReclaimGuardHeldError();
    guardPath = `${basePath}.${encodeOwnerId(deadOwnerId)}`;
  }
  throw new SessionWriterUnavailableError();
}

/** Undefined unless the record may be taken away from its owner. */
export function getDeadOwnerId(found: LockInspection): string | undefined {
  if (found.state === 'stale') return found.record.owner_id;
  return found.state === 'malformed' && found.isAbandoned ? found.textId : undefined;
}
