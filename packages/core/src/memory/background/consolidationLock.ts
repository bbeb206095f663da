/** Only one process tidies the memory of a project at a time. The lock names it. */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { installExclusively, withFileLock } from '../../utils/files/fileLock.ts';
import { findOwner, getProcessPlace } from '../../utils/process/processOwner.ts';
import { getAutoMemoryConsolidationLockPath } from '../store/memoryPaths.ts';

/** Whether a process is at it. */
export async function dreamLockExists(projectRoot: string): Promise<boolean> {
  const path = getAutoMemoryConsolidationLockPath(projectRoot);
  try {
    const { mtimeMs } = await stat(path);
    const [, pid, place] = /^(\d+)(?: (.+))?/.exec(await readFile(path, 'utf8')) ?? [];
    // A holder shows every minute that it is still there. Its number may be another program's by now.
    const isFresh = Date.now() - mtimeMs <= DREAM_LOCK_STALE_MS;
    return isFresh && pid !== undefined && findOwner({ pid: Number(pid), place }) !== 'gone';
  } catch {
    return false;
  }
}

/** Gives a function that lets the lock go; nothing when another process has it. */
export async function takeDreamLock(
  projectRoot: string,
): Promise<(() => Promise<void>) | undefined> {
  const path = getAutoMemoryConsolidationLockPath(projectRoot);
  await mkdir(dirname(path), { recursive: true });
  const isTaken = await withFileLock(path, async () => {
    if (await dreamLockExists(projectRoot)) return false;
    await rm(path, { force: true });
    return createLock(path);
  });
  if (!isTaken) return undefined;
  const refresh = setInterval(() => {
    const now = new Date();
    utimes(path, now, now).catch(error => logger.warn('The lock could not be refreshed:', error));
  }, REFRESH_MS);
  refresh.unref();
  return async () => {
    clearInterval(refresh);
    await rm(path, { force: true });
  };
}

const DREAM_LOCK_STALE_MS = 60 * 60_000;
const REFRESH_MS = 60_000;
const logger = createDebugLogger('MEMORY');

/** It appears complete, so no process can find it without its number. */
async function createLock(path: string): Promise<boolean> {
  const draft = `${path}.${randomUUID()}`;
  try {
    await writeFile(draft, `${process.pid} ${getProcessPlace()}`, { flag: 'wx' });
    return await installExclusively(draft, path);
  } finally {
    await rm(draft, { force: true });
  }
}
