/**
 * Between the last look at a file and its replacement, another session could put its own text there, and
 * that would be lost.
 */
import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { withFileLock } from '../utils/files/fileLock.ts';
import { foldCase } from '../utils/paths/paths.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';

/** Runs while no other session of this user writes to the same file, by whichever path it knows it. */
export async function withChangeLock<Result>(
  filePath: string,
  change: () => Promise<Result>,
): Promise<Result> {
  let hasBegun = false;
  try {
    // Not beside the file, where the lock would show up in the project.
    const folder = join(Storage.getGlobalTempDir(), 'changes');
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const name = createHash('sha256').update(foldCase(realpathNearestExisting(filePath)));
    return await withFileLock(join(folder, name.digest('hex')), () => {
      hasBegun = true;
      return change();
    });
  } catch (error) {
    if (hasBegun) throw error;
    // On a full disk, for example. The file is still compared with what was read.
    log.warn(`${filePath} is changed without a lock:`, error);
    return await change();
  }
}

const log = createDebugLogger('FILES');
