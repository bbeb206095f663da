import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { acquireFolderLease, type FolderLease } from '@tarn-code/core/utils/files/folderLease';
import { ensureRealDirectory, LOG_FILE_MODE, lstatIfThere } from './daemonLogFiles.ts';

/** The log of a daemon that found the usual file taken lies in a folder of its own. */
export interface FallbackFamily {
  familyDir: string;
  lease: FolderLease;
}

export async function openFallbackFamily(
  daemonDir: string,
  runId: string,
): Promise<FallbackFamily> {
  const runsDir = join(daemonDir, RUNS_DIR);
  const familyDir = join(runsDir, runId);
  await ensureRealDirectory(familyDir, () => true);
  // Beside the log, so that it goes with it.
  const lockPath = join(familyDir, OWNER_LOCK);
  return { familyDir, lease: await acquireFolderLease(familyDir, { lockPath }) };
}

/** Leaves the newest of those whose daemon has ended. Another daemon that does the same just now is enough. */
export async function cleanupFallbacks(daemonDir: string): Promise<void> {
  const runsDir = join(daemonDir, RUNS_DIR);
  if (!(await lstatIfThere(runsDir))) return;
  await ensureRealDirectory(runsDir, () => false);
  const maintenance = await acquireFolderLease(runsDir, {
    lockPath: join(runsDir, MAINTENANCE_LOCK),
  }).catch(() => undefined);
  if (!maintenance) return;
  try {
    const entries = await readdir(runsDir, { withFileTypes: true });
    // The names begin with the time.
    const families = entries
      .filter(entry => entry.isDirectory() && FAMILY_NAME.test(entry.name))
      .map(({ name }) => join(runsDir, name))
      .sort()
      .reverse();
    let kept = 0;
    for (const path of families) {
      const lease = await acquireFolderLease(path, { lockPath: join(path, OWNER_LOCK) }).catch(
        () => undefined,
      );
      // Its daemon still runs.
      if (!lease) continue;
      lease.release();
      kept++;
      if (kept > MAX_INACTIVE && !maintenance.compromised) {
        await rm(path, { recursive: true, force: true });
      }
    }
  } finally {
    maintenance.release();
  }
}

/** Where the log of the daemon lies that has ended last without having had the usual file. */
export function writeRecentFallback(daemonDir: string, familyDir: string): void {
  const locator = join(daemonDir, RUNS_DIR, 'recent-fallback');
  atomicWriteFileSync(locator, `${basename(familyDir)}\n`, { mode: LOG_FILE_MODE });
}

const RUNS_DIR = 'runs';
const OWNER_LOCK = '.owner.lock';
const MAINTENANCE_LOCK = '.maintenance.lock';
const FAMILY_NAME = /^\d{8}T\d{6}-[0-9a-f]{8}$/;
const MAX_INACTIVE = 5;
