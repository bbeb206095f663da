/**
 * Several sessions share the work: an empty file for each job says by its age when the job last ran in
 * any of them.
 */
import { createHash } from 'node:crypto';
import { mkdir, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { FileLockError, withFileLock } from '@tarn-code/core/utils/files/fileLock';

export const DAY_MS = 24 * 60 * 60 * 1000;

/** How often a job has to run. */
export const JOB_INTERVAL_MS = DAY_MS;

export function getMarkerPath(tarnHome: string, job: string): string {
  return join(tarnHome, 'housekeeping', job);
}

/** Each folder with captured requests has a marker of its own. */
export function getOpenAILogsMarkerPath(tarnHome: string, logDir: string): string {
  const digest = createHash('sha256').update(logDir, 'utf8').digest('hex').slice(0, 12);
  return getMarkerPath(tarnHome, `openai-logs-${digest}`);
}

/** How long the job need not run again, or nothing when it is due. */
export async function markerFreshForMs(
  markerPath: string,
  minIntervalMs: number,
  jobName: string,
): Promise<number | undefined> {
  const age = await readAge(markerPath);
  if (age === undefined || age >= minIntervalMs) return undefined;
  logger.debug(`${jobName}: skipping, ran ${Math.round(age)}ms ago`);
  return minIntervalMs - age;
}

export async function needsCatchUp(markerPath: string): Promise<boolean> {
  const age = await readAge(markerPath);
  return age === undefined || age >= JOB_INTERVAL_MS;
}

/** A marker from the future, left by a wrong clock, would put the job off for as long. */
async function readAge(markerPath: string): Promise<number | undefined> {
  try {
    const age = Date.now() - (await stat(markerPath)).mtimeMs;
    return age < -CLOCK_TOLERANCE_MS ? undefined : Math.max(age, 0);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

const CLOCK_TOLERANCE_MS = 60_000;

/**
 * Runs a job unless it ran lately or runs right now in another process. One that gives `false` was cut
 * short, and has to run again.
 */
export async function runThrottledOnce(
  jobName: string,
  markerPath: string,
  job: () => Promise<unknown>,
): Promise<void> {
  const isFresh = async () =>
    (await markerFreshForMs(markerPath, JOB_INTERVAL_MS, jobName)) !== undefined;
  if (await isFresh()) return;
  await mkdir(dirname(markerPath), { recursive: true, mode: 0o700 });
  try {
    await withFileLock(
      markerPath,
      async () => {
        // Another process may have ended the job just now.
        if ((await isFresh()) || (await job()) === false) return;
        await writeFile(markerPath, '', { mode: 0o600 });
        // Writing nothing into an empty file leaves its time as it was.
        await utimes(markerPath, new Date(), new Date());
      },
      { waitMs: 0 },
    );
  } catch (error) {
    if (!(error instanceof FileLockError)) throw error;
    logger.debug(`${jobName}: skipping, another process is at it`);
  }
}

const logger = createDebugLogger('HOUSEKEEPING');
