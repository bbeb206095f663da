import { realpathSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import { isResolvedPathWithinDirectory } from '../../utils/paths/paths.ts';

/** True for the directory itself and what lies in it, links resolved. Throws when they can't be. */
export function isPathWithinDirectory(path: string, directory: string): boolean {
  return isResolvedPathWithinDirectory(
    resolvePathThroughExistingAncestor(path),
    resolvePathThroughExistingAncestor(directory),
  );
}

export function assertPathWithinDirectory(path: string, directory: string, message: string): void {
  if (!isPathWithinDirectory(path, directory)) throw new FatalConfigError(message);
}

/** The real path of the deepest existing ancestor, and below it the rest that does not exist yet. */
export function resolvePathThroughExistingAncestor(path: string): string {
  for (let ancestor = path; ; ancestor = dirname(ancestor)) {
    try {
      return join(realpathSync.native(ancestor), relative(ancestor, path));
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) throw error;
      if (dirname(ancestor) === ancestor) return path;
    }
  }
}
