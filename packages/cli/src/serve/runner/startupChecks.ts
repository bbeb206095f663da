/*
 * Turns a folder given by an operator into its canonical path, and refuses a list in which two
 * folders coincide or overlap. The second check compares strings, so it needs the output of the
 * first: two spellings of one folder would otherwise pass as different. What the operator can
 * correct is thrown as a ServeOptionError with the given path in its text.
 */
import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { canonicalizeWorkspacePath, isSubpath } from '@tarn-code/core/utils/paths/paths';
import { ServeOptionError } from './serveOptions.ts';

/** The folder that is served, as the whole daemon names it. */
export function validateAndCanonicalizeWorkspaceInput(raw: string, label = '--workspace'): string {
  if (!isAbsolute(raw)) {
    throw new ServeOptionError(`Invalid ${label} "${raw}": must be an absolute path.`);
  }
  let isFolder: boolean;
  try {
    isFolder = statSync(raw).isDirectory();
  } catch (error) {
    const reason = describeFailure(error);
    // A failure without a known reason goes on unchanged, so that it is not taken for a wrong
    // option.
    if (reason === undefined) throw error;
    throw new ServeOptionError(`Invalid ${label} "${raw}": ${reason}`);
  }
  if (isFolder) return canonicalizeWorkspacePath(raw);
  throw new ServeOptionError(`Invalid ${label} "${raw}": exists but is not a directory.`);
}

/** Of canonical paths. A file would belong to two workspaces. */
export function rejectDuplicateOrNestedWorkspaceInputs(paths: readonly string[]): void {
  // indexOf gives the first place of a path: in /a, /b, /a the last has index 2 but first place 0,
  // so it is the duplicate.
  const duplicate = paths.find((path, index) => paths.indexOf(path) < index);
  if (duplicate !== undefined) throw new DuplicateWorkspaceInputError(duplicate);
  for (const inner of paths) {
    // Equal paths are refused above, so the comparison leaves out just the path itself.
    const outer = paths.find(path => path !== inner && isSubpath(path, inner));
    if (outer !== undefined) throw new NestedWorkspaceInputError(inner, outer);
  }
}

class DuplicateWorkspaceInputError extends ServeOptionError {
  constructor(path: string) {
    super(`--workspace ${JSON.stringify(path)} is given twice.`);
  }
}

class NestedWorkspaceInputError extends ServeOptionError {
  constructor(inner: string, outer: string) {
    super(
      `Nested --workspace values are not supported yet: ${JSON.stringify(inner)} is inside ${JSON.stringify(outer)}. Pass non-nested --workspace values.`,
    );
  }
}

function describeFailure(error: unknown): string | undefined {
  if (hasErrorCode(error, 'ENOENT')) return 'directory does not exist.';
  const code = ['EACCES', 'EPERM'].find(each => hasErrorCode(error, each));
  return (
    code && `permission denied (${code}). The path exists but cannot be stat'd by the current user.`
  );
}
