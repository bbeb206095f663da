import { lstat, readdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { DAY_MS } from './markers.ts';

export interface FileSweep {
  removed: number;
  errors: number;
  /** False when the sweep was stopped before its end. */
  completed: boolean;
}

export function getCutoffDate(retentionDays: number): Date {
  return new Date(Date.now() - retentionDays * DAY_MS);
}

/** Deletes the old files of one folder that by their names are ours. */
export async function removeOldFiles(
  folder: string,
  isOurs: (name: string) => boolean,
  cutoffDate: Date,
  signal?: AbortSignal,
): Promise<FileSweep> {
  const sweep: FileSweep = { removed: 0, errors: 0, completed: true };
  for (const name of await listNames(folder)) {
    if (signal?.aborted) return { ...sweep, completed: false };
    if (!isOurs(name)) continue;
    try {
      if ((await removeOldFile(join(folder, name), cutoffDate)) !== undefined) sweep.removed += 1;
    } catch (error) {
      sweep.errors += 1;
      logger.warn(`${name} could not be deleted:`, error);
    }
  }
  return sweep;
}

/**
 * Deletes a regular file that was last written before the given time, and tells its size. A link is no
 * regular file, whatever it points to. A file that another process has deleted meanwhile is no failure.
 */
export async function removeOldFile(path: string, cutoffDate: Date): Promise<number | undefined> {
  try {
    const status = await lstat(path);
    if (!status.isFile() || status.mtimeMs > cutoffDate.getTime()) return undefined;
    await unlink(path);
    return status.size;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

async function listNames(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}

const logger = createDebugLogger('HOUSEKEEPING');
