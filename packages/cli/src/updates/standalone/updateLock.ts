/** One update of an installation at a time, and none while an earlier one is still being applied. */
import { existsSync } from 'node:fs';
import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  FileLockError,
  installExclusively,
  withFileLock,
} from '@tarn-code/core/utils/files/fileLock';
import { isPidAlive } from '@tarn-code/core/utils/process/processIdentity';

export function getUpdateLockPath(installDir: string): string {
  return join(dirname(installDir), '.tarn-update.lock');
}

/** Fails while a swap is pending, or is being applied by the script that waits for the program's end. */
export async function checkDeferredSwap(installDir: string): Promise<void> {
  const marker = `${installDir}.deferred`;
  if (existsSync(marker)) {
    const pid = parsePid(await readFile(marker, 'utf8').catch(() => ''));
    if (pid !== undefined && isPidAlive(pid)) {
      throw new Error(
        'A previous update is still being applied. Please wait a moment and try again.',
      );
    }
    await rm(marker, { force: true }).catch(() => {});
  }
  if (existsSync(`${installDir}.new`)) {
    throw new Error(
      `A previous update left a pending swap at ${installDir}.new. If no tarn-update.bat process is running, remove the pending swap and .tarn-update.lock, then try again.`,
    );
  }
}

/**
 * Whether this process may update now. Those who want the lock judge it one after the other: two that
 * saw the same dead owner would each delete the fresh lock of the other.
 */
export async function acquireLock(lockPath: string, installDir?: string): Promise<boolean> {
  try {
    return await withFileLock(lockPath, () => takeLock(lockPath, installDir));
  } catch (error) {
    if (error instanceof FileLockError) return false;
    throw error;
  }
}

async function takeLock(lockPath: string, installDir: string | undefined): Promise<boolean> {
  if (existsSync(lockPath) && !(await isStale(lockPath))) return false;
  if (installDir !== undefined) await checkDeferredSwap(installDir);
  await rm(lockPath, { force: true });
  // An earlier version of this program looks at the file without asking: it must never be empty.
  const draft = `${lockPath}.draft`;
  try {
    await rm(draft, { force: true });
    await writeFile(draft, String(process.pid), { flag: 'wx', mode: 0o600 });
    return await installExclusively(draft, lockPath);
  } finally {
    await rm(draft, { force: true });
  }
}

async function isStale(lockPath: string): Promise<boolean> {
  try {
    const pid = parsePid(await readFile(lockPath, 'utf8'));
    if (pid !== undefined) return !isPidAlive(pid);
    // Its owner may be writing it right now. The clock may have been set back since then.
    return Math.abs(Date.now() - (await stat(lockPath)).mtimeMs) > UNREADABLE_MS;
  } catch {
    return false;
  }
}

const UNREADABLE_MS = 10_000;

function parsePid(text: string): number | undefined {
  return /^\s*[1-9]\d*\s*$/.test(text) ? Number(text) : undefined;
}

export async function releaseLock(lockPath: string): Promise<void> {
  const owner = await readFile(lockPath, 'utf8').catch(() => '');
  if (parsePid(owner) === process.pid) await rm(lockPath, { force: true });
}
