// A lock for weeks. The lock of `fileLock` is made for moments: who has been silent for half a minute loses
// it, and after a laptop has slept everybody was silent. Here an owner that lives on this machine is never
// silent for too long, however busy, stopped or asleep it was.
import { randomUUID } from 'node:crypto';
import {
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { hasErrorCode } from '../errors/errors.ts';
import { isRecord } from '../json/isRecord.ts';
import { readProcStartToken } from '../process/processIdentity.ts';
import { findOwner, getProcessPlace, type ProcessOwner } from '../process/processOwner.ts';
import { FileLockError, withFileLock } from './fileLock.ts';

export interface FolderLeaseOptions {
  /** The folder that is the lock. Its parent must be there. */
  lockPath?: string;
  /** How long an owner on another machine may be silent before it loses the lease. */
  staleMs?: number;
  /** How often an owner shows that it lives. */
  updateMs?: number;
  /** How long to wait for another owner. */
  waitMs?: number;
  /** Another process has the lease now, or its folder is gone. */
  onLost?: () => void;
}

export interface FolderLease {
  readonly compromised: boolean;
  readonly released: boolean;
  release: () => void;
}

/** Fails with a `FileLockError` while another process has it. The lease of a process that has died is free. */
export async function acquireFolderLease(
  path: string,
  {
    lockPath = `${path}.lease`,
    staleMs = 30_000,
    updateMs = 10_000,
    waitMs = 0,
    onLost,
  }: FolderLeaseOptions = {},
): Promise<FolderLease> {
  const owner: LeaseOwner = {
    pid: process.pid,
    place: getProcessPlace(),
    start: readProcStartToken(process.pid),
    token: randomUUID(),
  };
  const deadline = performance.now() + waitMs;
  while (!take(lockPath, owner)) {
    if (await removeStale(lockPath, staleMs)) continue;
    if (performance.now() >= deadline) {
      const holder = readLease(lockPath)?.owner;
      const name = holder ? `process ${holder.pid}` : 'another process';
      throw new FileLockError(`'${path}' belongs to ${name} ('${lockPath}').`);
    }
    await sleep(POLL_MS);
  }
  return hold(lockPath, owner, updateMs, onLost);
}

function hold(
  lockPath: string,
  { token }: LeaseOwner,
  updateMs: number,
  onLost: (() => void) | undefined,
): FolderLease {
  let compromised = false;
  let released = false;
  const isOwn = () => readLease(lockPath)?.owner?.token === token;
  const refresh = () => {
    if (isOwn()) {
      // A file system that is full or read-only for a while takes nothing away.
      try {
        utimesSync(join(lockPath, OWNER_FILE), new Date(), new Date());
      } catch {}
      return;
    }
    compromised = true;
    clearInterval(timer);
    onLost?.();
  };
  const timer = setInterval(refresh, updateMs).unref();
  return {
    get compromised() {
      return compromised;
    },
    get released() {
      return released;
    },
    release() {
      if (released) return;
      released = true;
      clearInterval(timer);
      if (isOwn()) rmSync(lockPath, { recursive: true, force: true });
    },
  };
}

/**
 * The folder comes into its place with its owner's name in it. An empty one is what a file system leaves that
 * has lost the name, and counts as free: it is replaced.
 */
function take(lockPath: string, owner: LeaseOwner): boolean {
  const prepared = join(dirname(lockPath), `.lease-${owner.token}`);
  try {
    mkdirSync(prepared, { mode: 0o700 });
    writeFileSync(join(prepared, OWNER_FILE), JSON.stringify(owner), { mode: 0o600 });
    // Windows would not refuse to replace a folder, but to rename one onto it.
    renameSync(prepared, lockPath);
    return true;
  } catch (error) {
    rmSync(prepared, { recursive: true, force: true });
    if (hasErrorCode(error, 'ENOTEMPTY', 'EEXIST')) return false;
    if (process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES')) return false;
    throw error;
  }
}

/** Several may see the same dead owner; the slower one must not remove the new lease of the faster one. */
async function removeStale(lockPath: string, staleMs: number): Promise<boolean> {
  if (!isStale(readLease(lockPath), staleMs)) return false;
  return withFileLock(lockPath, () => {
    if (!isStale(readLease(lockPath), staleMs)) return false;
    rmSync(lockPath, { recursive: true, force: true });
    return true;
  });
}

function isStale(lease: FoundLease | undefined, staleMs: number): boolean {
  if (!lease) return false;
  const whereabouts = lease.owner ? findOwner(lease.owner) : 'elsewhere';
  if (whereabouts === 'elsewhere') return Date.now() - lease.modifiedAt > staleMs;
  return whereabouts === 'gone';
}

interface LeaseOwner extends ProcessOwner {
  token: string;
}

interface FoundLease {
  owner: LeaseOwner | undefined;
  modifiedAt: number;
}

function readLease(lockPath: string): FoundLease | undefined {
  try {
    const file = join(lockPath, OWNER_FILE);
    const { mtimeMs: modifiedAt } = statSync(file);
    return { owner: parseOwner(readFileSync(file, 'utf8')), modifiedAt };
  } catch {
    return undefined;
  }
}

function parseOwner(text: string): LeaseOwner | undefined {
  try {
    const value: unknown = JSON.parse(text);
    if (!isRecord(value)) return undefined;
    const { pid, token, place, start } = value;
    return {
      pid: Number(pid),
      token: String(token),
      place: String(place),
      start: typeof start === 'string' ? start : null,
    };
  } catch {
    return undefined;
  }
}

const OWNER_FILE = 'owner.json';
const POLL_MS = 50;
