import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import { isPathWithinDirectory } from './pathContainment.ts';

/**
 * Makes or takes over one component of a private directory path. Callers go from the top down:
 * creating parents along the way would walk through a link that was planted there.
 */
export function adoptDirectory(dir: string, description: string): string {
  try {
    mkdirSync(dir, { mode: 0o700 });
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  }
  const status = lstatSync(dir);
  if (!status.isDirectory()) {
    throw new FatalConfigError(
      `audit: ${description} ${dir} is not a directory (it may be a symlink planted ahead of the run) — remove it and re-run.`,
    );
  }
  if (process.platform !== 'win32' && (status.mode & 0o777) !== 0o700) chmodSync(dir, 0o700);
  return dir;
}

/**
 * Refuses a landing directory inside the audited repository. One that can't be resolved passes at
 * first, since its adoption will reject it with a better message; at the final check it fails.
 */
export function assertAuditLandingIsOutsideRepo(
  landing: string,
  resolvedProjectRoot: string,
  isFinalCheck = false,
): void {
  let isInside = false;
  try {
    isInside = isPathWithinDirectory(landing, resolvedProjectRoot);
  } catch (error) {
    if (isFinalCheck) {
      throw new FatalConfigError(
        `audit: the fallback landing ${landing} could not be validated as outside the audited project root (${getErrorMessage(error)}) — remove it and re-run.`,
      );
    }
  }
  if (isInside) {
    throw new FatalConfigError(
      `audit: the fallback landing ${landing} resolves inside the audited project root — point TARN_HOME outside the repository and re-run.`,
    );
  }
}
