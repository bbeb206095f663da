import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { canonicalizeWorkspacePath } from '@tarn-code/core/utils/paths/paths';
import { ServeOptionError } from './serveOptions.ts';

/** The folder that is served, as the whole daemon names it. */
export function validateAndCanonicalizeWorkspaceInput(raw: string): string {
  if (!isAbsolute(raw)) {
    throw new ServeOptionError(`Invalid --workspace "${raw}": must be an absolute path.`);
  }
  let isFolder: boolean;
  try {
    isFolder = statSync(raw).isDirectory();
  } catch (error) {
    const reason = describeFailure(error);
    if (reason === undefined) throw error;
    throw new ServeOptionError(`Invalid --workspace "${raw}": ${reason}`);
  }
  if (isFolder) return canonicalizeWorkspacePath(raw);
  throw new ServeOptionError(`Invalid --workspace "${raw}": exists but is not a directory.`);
}

function describeFailure(error: unknown): string | undefined {
  if (hasErrorCode(error, 'ENOENT')) return 'directory does not exist.';
  const code = ['EACCES', 'EPERM'].find(each => hasErrorCode(error, each));
  return (
    code && `permission denied (${code}). The path exists but cannot be stat'd by the current user.`
  );
}
