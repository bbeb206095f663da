// The way out of a lock that can't be proved to be abandoned: its owner ran on another machine, in
// another container or before a restart. Only a person can know that it is gone.
import { readdir, rename } from 'node:fs/promises';
import { hostname } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { readLocalBootId, readPidNamespaceId } from '../../utils/process/processIdentity.ts';
import {
  flushLockDirectory,
  getSessionLockPath,
  inspectExactRecord,
  readRecordText,
  restoreMovedLock,
} from './lockFiles.ts';
import { type LockOwner, parseLockRecord, type SessionWriterLockRecord } from './lockRecord.ts';
import { getBootId, isOwnerRunning } from './ownerLiveness.ts';
import { createUnavailableError, SessionWriterConflictError } from './writerErrors.ts';

export interface FoundSessionLock {
  lockPath: string;
  /** Undefined when only files beside the lock are left. */
  text: string | undefined;
  /** Undefined when the lock can't be read as one. */
  record: SessionWriterLockRecord | undefined;
  /** Where the owner ran, as far as this machine can tell. */
  place: OwnerPlace | undefined;
  /** Whether the owner is a process that runs on this machine now. */
  isOwnerRunning: boolean;
  /** What interrupted owners and successors left beside the lock. */
  leftOvers: string[];
}

export type OwnerPlace = 'here' | 'other-host' | 'other-boot' | 'other-container';

/** Undefined when nothing keeps anybody from writing the session. */
export async function findSessionLock(
  runtimeBaseDir: string,
  sessionId: string,
): Promise<FoundSessionLock | undefined> {
  const lockPath = getSessionLockPath(runtimeBaseDir, sessionId);
  const found = readRecordText(lockPath);
  if (found.state === 'unknown') throw createUnavailableError(found.cause);
  if (found.state === 'other') throw createUnavailableError(`'${lockPath}' is not a regular file.`);
  const leftOvers = await findLeftOvers(lockPath);
  if (found.state === 'missing' && leftOvers.length === 0) return undefined;

  const text = found.state === 'text' ? found.text : undefined;
  const record = parseLockRecord(text ?? '');
  return {
    lockPath,
    text,
    record,
    place: record && locateOwner(record),
    // Who has sealed a session has given it up.
    isOwnerRunning: record?.state !== 'sealed' && (await isHeldHere(text ?? '')),
    leftOvers,
  };
}

/** Renames the lock and what is left beside it, and gives the new names. */
export async function unlockSession({
  lockPath,
  text,
  leftOvers,
}: FoundSessionLock): Promise<string[]> {
  const suffix = `${ASIDE_MARK}${new Date().toISOString().replaceAll(/[:.]/g, '-')}`;
  const renamed: string[] = [];
  if (text !== undefined) {
    const aside = lockPath + suffix;
    if (await moveAside(lockPath, aside)) renamed.push(aside);
    // Another process may have taken the session since the lock was shown.
    if (inspectExactRecord(aside, text).state === 'other') {
      await restoreMovedLock(aside, lockPath);
      throw new SessionWriterConflictError();
    }
  }
  for (const path of leftOvers) {
    if (await moveAside(path, path + suffix)) renamed.push(path + suffix);
  }
  await flushLockDirectory(dirname(lockPath));
  return renamed;
}

const ASIDE_MARK = '.unlocked-';

async function findLeftOvers(lockPath: string): Promise<string[]> {
  const folder = dirname(lockPath);
  const names = await readdir(folder).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw createUnavailableError(error);
  });
  const paths = names
    .filter(name => name.startsWith(`${basename(lockPath)}.`) && !name.includes(ASIDE_MARK))
    .map(name => join(folder, name));
  const isLeft = await Promise.all(
    paths.map(async path => {
      const found = readRecordText(path);
      return found.state === 'text' && !(await isHeldHere(found.text));
    }),
  );
  return paths.filter((_, index) => isLeft[index]);
}

async function isHeldHere(text: string): Promise<boolean> {
  const record = parseLockRecord(text);
  return record !== undefined && locateOwner(record) === 'here' && (await isOwnerRunning(record));
}

/** Unlike the check for stale locks, this one takes what can't be read for the same. */
function locateOwner(owner: LockOwner): OwnerPlace {
  if (owner.hostname !== hostname()) return 'other-host';
  const bootId = readLocalBootId()?.toLowerCase();
  const ownerBootId = getBootId(owner);
  if (bootId && ownerBootId && ownerBootId !== bootId) return 'other-boot';
  const namespaceId = readPidNamespaceId();
  const isOtherNamespace =
    namespaceId !== null &&
    owner.pid_namespace_id !== undefined &&
    owner.pid_namespace_id !== namespaceId;
  return isOtherNamespace ? 'other-container' : 'here';
}

async function moveAside(path: string, aside: string): Promise<boolean> {
  try {
    await rename(path, aside);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false;
    throw createUnavailableError(error);
  }
}
