/** How thorough the user's last review of a project was, by his own choice. */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { ReviewEffort } from '../diff/planTypes.ts';

export function asEffort(value: unknown): ReviewEffort | undefined {
  return EFFORTS.find(level => level === value);
}

const EFFORTS: readonly ReviewEffort[] = ['low', 'medium', 'high'];

/** Whether an earlier review was as thorough as the one that is wanted now. Who names none wants no more. */
export function isAsThorough(done: unknown, wanted: ReviewEffort | undefined): boolean {
  const known = asEffort(done);
  return !known || !wanted || EFFORTS.indexOf(known) >= EFFORTS.indexOf(wanted);
}

/** In the per-user store, so the choice of one user is not that of the project. */
export function lastReviewEffortPath(projectRoot: string): string {
  return join(new Storage(projectRoot).getProjectDir(), 'review', 'last-effort');
}

export function readLastReviewEffort(path: string): ReviewEffort | undefined {
  let content: string | undefined;
  try {
    content = readTextIfPresent(path)?.trim();
  } catch (error) {
    writeStderrLine(
      `NOTE: the remembered review effort at ${path} could not be read (${firstLine(error)}); resolving from review.effort and the target default instead. ${RECORD_ANEW}`,
    );
    return undefined;
  }
  const level = asEffort(content);
  if (content !== undefined && !level) {
    writeStderrLine(
      `NOTE: ${path} must contain low, medium, or high; got ${JSON.stringify(content)}. Ignoring it; resolving from review.effort and the target default instead. ${RECORD_ANEW}`,
    );
  }
  return level;
}

const RECORD_ANEW = 'Type `--effort <level>` to record a new one.';

export function writeLastReviewEffort(
  path: string,
  explicit: ReviewEffort,
  resolved: ReviewEffort,
): void {
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    atomicWriteFileSync(path, `${explicit}\n`, { mode: 0o600, forceMode: true, noFollow: true });
  } catch (error) {
    writeStderrLine(
      `NOTE: the explicit review effort ${explicit} could not be remembered at ${path} (${firstLine(error)}); this review still uses ${resolved}.`,
    );
  }
}

function firstLine(error: unknown): string {
  return getErrorMessage(error).split('\n')[0] ?? '';
}
