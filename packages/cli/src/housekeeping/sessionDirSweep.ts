import { lstat, readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';

export interface SweepOptions {
  cutoffDate: Date;
  /** Asked again before each deletion, since an old session may be resumed meanwhile. */
  excludeSessionIds?: Pick<ReadonlySet<string>, 'has'>;
  removeEmptyRoot?: boolean;
}

export interface SweepResult {
  removed: number;
  errors: number;
}

/** Deletes old folders of a store that has one for each session, named by its id. */
export async function sweepOldSessionDirs(
  root: string,
  { cutoffDate, excludeSessionIds = new Set<string>(), removeEmptyRoot = true }: SweepOptions,
): Promise<SweepResult> {
  const result: SweepResult = { removed: 0, errors: 0 };
  const names = await listSessionDirs(root);
  if (!names) return result;
  const old = names.filter(name => !excludeSessionIds.has(name));
  for (let start = 0; start < old.length; start += SWEEP_CONCURRENCY) {
    const group = old.slice(start, start + SWEEP_CONCURRENCY);
    await Promise.all(
      group.map(async name => {
        const folder = join(root, name);
        try {
          if ((await lstat(folder)).mtimeMs >= cutoffDate.getTime()) return;
          if (excludeSessionIds.has(name)) return;
          await rm(folder, { recursive: true, force: true, maxRetries: 3 });
          result.removed += 1;
        } catch (error) {
          result.errors += 1;
          logger.warn(`failed to sweep ${folder}`, error);
        }
      }),
    );
  }
  // Only an empty folder can go this way.
  if (removeEmptyRoot) await rmdir(root).catch(() => {});
  return result;
}

const SWEEP_CONCURRENCY = 4;

/** What has another name is not ours. */
async function listSessionDirs(root: string): Promise<string[] | undefined> {
  try {
    const entries = await readdir(root, { withFileTypes: true });
    return entries
      .filter(entry => entry.isDirectory() && isValidSessionId(entry.name))
      .map(({ name }) => name);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) logger.warn(`readdir failed for ${root}`, error);
    return undefined;
  }
}

const logger = createDebugLogger('HOUSEKEEPING');
