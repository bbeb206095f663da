// Keeps processes from changing one file at the same time. The lock is a second file, made
// exclusively, that names its owner. It outlives an owner that was killed, so waiters replace the
// lock of a dead owner, and that of one that has been silent for too long: its process id may
// belong to another program by now, or to another machine.
import { randomUUID } from 'node:crypto';
import { closeSync, openSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { link, open, readFile, rm, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { sleepSync } from '../async/sleepSync.ts';
import { hasErrorCode } from '../errors/errors.ts';
import { findOwner, getProcessPlace } from '../process/processOwner.ts';
import { warn } from '../warnings.ts';
import { readRegularText } from './regularFile.ts';

export interface FileLockOptions {
  /** How long to wait for another owner. */
  waitMs?: number;
  /** How long an owner may be silent before its lock is taken over. */
  staleMs?: number;
}

/**
 * Runs a function while no other process does so for the same path. The file need not exist, but
 * its folder must.
 */
export async function withFileLock<T>(
  path: string,
  fn: () => T | Promise<T>,
  options: FileLockOptions = {},
): Promise<T> {
  const lock = new FileLock(path, options);
  while (!lock.tryToTake()) await sleep(getDelayMs());

  const refresh = setInterval(() => lock.refresh(), lock.staleMs / 3);
  refresh.unref();
  try {
    return await fn();
  } finally {
    clearInterval(refresh);
    lock.release();
  }
}

/** Blocks the thread while it waits. */
export function withFileLockSync<T>(path: string, fn: () => T, options: FileLockOptions = {}): T {
  const lock = new FileLock(path, options);
  while (!lock.tryToTake()) {
    lock.assertNotHeldHere();
    sleepSync(getDelayMs());
  }
  try {
    return fn();
  } finally {
    lock.release();
  }
}

/**
 * For a process that ends while it holds the lock of a path, when no code comes to give it back. The
 * lock of another process stays.
 */
export function removeOwnLockSync(path: string): void {
  const lockPath = `${resolve(path)}.lock`;
  if (heldHere.has(readLock(lockPath)?.owner?.token ?? '')) rmSync(lockPath, { force: true });
}

/** Another process held the lock for the whole time. */
export class FileLockError extends Error {
  override name = 'FileLockError';
  readonly code = 'ELOCKED';
}

/**
 * Gives a finished file a second name, only when nothing has that name yet, and tells whether it
 * did. The first name stays; its owner removes it.
 */
export async function installExclusively(from: string, to: string): Promise<boolean> {
  try {
    await link(from, to);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    // Phones refuse hard links, exFAT and some network mounts don't know them.
    if (!hasErrorCode(error, 'EPERM', 'EACCES', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS')) throw error;
  }
  return await copyExclusively(from, to);
}

async function copyExclusively(from: string, to: string): Promise<boolean> {
  const content = await readFile(from);
  const { mode } = await stat(from);
  try {
    const file = await open(to, 'wx', mode & 0o777);
    try {
      await file.writeFile(content);
      await file.sync();
    } catch (error) {
      await rm(to, { force: true });
      throw error;
    } finally {
      await file.close();
    }
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    throw error;
  }
}

class FileLock {
  readonly staleMs: number;
  private readonly path: string;
  private readonly lockPath: string;
  private readonly waitMs: number;
  private readonly start = performance.now();
  private readonly owner: LockOwner = {
    pid: process.pid,
    token: randomUUID(),
    place: getProcessPlace(),
  };

  constructor(path: string, options: FileLockOptions) {
    this.path = path;
    this.lockPath = `${resolve(path)}.lock`;
    this.waitMs = options.waitMs ?? 10_000;
    this.staleMs = options.staleMs ?? 30_000;
  }

  /** Fails when the time for waiting is over. */
  tryToTake(): boolean {
    if (createExclusively(this.lockPath, JSON.stringify(this.owner))) {
      heldHere.add(this.owner.token);
      return true;
    }
    const found = readLock(this.lockPath);
    if (found && this.isStale(found) && this.removeStale(found)) return this.tryToTake();
    if (performance.now() - this.start < this.waitMs) return false;
    const holder = found?.owner ? `process ${found.owner.pid}` : 'another process';
    throw new FileLockError(
      `Gave up waiting for '${this.path}': ${holder} holds the lock '${this.lockPath}'.`,
    );
  }

  /** A thread that blocks while its own asynchronous work holds the lock would wait in vain. */
  assertNotHeldHere(): void {
    if (heldHere.has(readLock(this.lockPath)?.owner?.token ?? '')) {
      throw new FileLockError(`'${this.path}' is already locked by this process.`);
    }
  }

  /** Shows the others that the owner is still at work. */
  refresh(): void {
    try {
      if (this.isOwn()) utimesSync(this.lockPath, new Date(), new Date());
    } catch (error) {
      warn('FILE_LOCK', `Could not refresh ${this.lockPath}`, error);
    }
  }

  /** After a take-over the lock belongs to another process and stays. */
  release(): void {
    heldHere.delete(this.owner.token);
    try {
      if (this.isOwn()) rmSync(this.lockPath, { force: true, maxRetries: 3 });
    } catch (error) {
      warn('FILE_LOCK', `Could not remove ${this.lockPath}`, error);
    }
  }

  private isOwn(): boolean {
    return readLock(this.lockPath)?.owner?.token === this.owner.token;
  }

  private isStale({ owner, modifiedAt }: FoundLock): boolean {
    // Since then, the clock may have been put back.
    if (Math.abs(Date.now() - modifiedAt) > this.staleMs) return true;
    return owner !== undefined && findOwner(owner) === 'gone';
  }

  /**
   * Two waiters may see the same dead owner. Without the guard, the slower one would delete the new
   * lock of the faster one. Nothing here waits, so the guard is gone within a moment.
   */
  private removeStale(seen: FoundLock): boolean {
    const guardPath = `${this.lockPath}.guard`;
    if (!createExclusively(guardPath, '')) {
      const guard = readLock(guardPath);
      const isLeftOver = guard && Math.abs(Date.now() - guard.modifiedAt) > STALE_GUARD_MS;
      if (isLeftOver) rmSync(guardPath, { force: true });
      return false;
    }
    try {
      const current = readLock(this.lockPath);
      if (!current || current.owner?.token !== seen.owner?.token || !this.isStale(current)) {
        return false;
      }
      rmSync(this.lockPath, { force: true });
      return true;
    } finally {
      rmSync(guardPath, { force: true });
    }
  }
}

const STALE_GUARD_MS = 5000;

/** The tokens of the locks that this thread holds. */
const heldHere = new Set<string>();

interface LockOwner {
  pid: number;
  token: string;
  /** Where the process id means something. */
  place: string;
}

interface FoundLock {
  /** Missing while its owner is writing it, and for ever if that one died just then. */
  owner: LockOwner | undefined;
  modifiedAt: number;
}

function createExclusively(path: string, content: string): boolean {
  let file: number;
  try {
    file = openSync(path, 'wx', 0o600);
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    // Windows says so about a file that is being deleted.
    if (process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY'))
      return false;
    throw error;
  }
  try {
    writeFileSync(file, content);
    return true;
  } catch (error) {
    rmSync(path, { force: true });
    throw error;
  } finally {
    closeSync(file);
  }
}

function readLock(path: string): FoundLock | undefined {
  try {
    const modifiedAt = statSync(path).mtimeMs;
    // Some locks lie in projects, which may bring a pipe of that name.
    return { owner: parseOwner(readRegularText(path)), modifiedAt };
  } catch {
    return undefined;
  }
}

function parseOwner(text: string): LockOwner | undefined {
  try {
    const { pid, token, place } = JSON.parse(text);
    return { pid: Number(pid), token: String(token), place: String(place) };
  } catch {
    return undefined;
  }
}

/** Different for each process, so that waiters don't keep arriving together. */
function getDelayMs(): number {
  return 5 + Math.random() * 20;
}
