/*
 * Sorts out which configured names can serve as further ignore files, and logs the reason for each
 * one it drops. Names are brought into one form before they are judged, and the order in which
 * they were given is kept.
 */
import path from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';

export const TARN_IGNORE_FILE_NAME = '.tarnignore';

/** Cleans the user's list of further ignore files: relative names in the project, each once. */
export function normalizeTarnCustomIgnoreFileNames(
  names: readonly string[] = DEFAULT_CUSTOM_IGNORE_FILE_NAMES,
): string[] {
  const kept = new Set<string>();
  for (const given of names) {
    const name = given.trim().replaceAll('\\', '/');
    // Compared after trimming and turning slashes, so `conf\ignore` counts as a duplicate of
    // `conf/ignore`.
    const reason =
      getCustomIgnoreFileNameSkipReason(name) ?? (kept.has(name) ? 'duplicate' : undefined);
    if (reason) debugLogger.debug(`Skipping customIgnoreFiles entry "${given}": ${reason}`);
    else kept.add(name);
  }
  return [...kept];
}

/**
 * Expects a name already trimmed and with forward slashes; undefined means that it can be used.
 */
export function getCustomIgnoreFileNameSkipReason(name: string): string | undefined {
  if (name === '') return 'empty path';
  if (path.isAbsolute(name) || name.startsWith('/')) return 'absolute paths are not allowed';
  if (name.includes('\0')) return 'null bytes are not allowed';
  if (name === TARN_IGNORE_FILE_NAME) return `${TARN_IGNORE_FILE_NAME} is always included`;
  // Looks at whole segments: `a/../b` is refused, while `a..b` passes.
  if (name.split('/').includes('..')) return 'parent directory segments are not allowed';
  return undefined;
}

const DEFAULT_CUSTOM_IGNORE_FILE_NAMES: readonly string[] = [];
const debugLogger = createDebugLogger('IGNORE_FILES');
