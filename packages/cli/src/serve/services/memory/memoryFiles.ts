/** The context files that a workspace has by itself: those of folders above it count in no list. */
import { lstat, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { defineServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { DEFAULT_CONTEXT_FILENAMES } from '@tarn-code/core/memory/contextFiles/contextFileNames';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';

export interface MemoryFileEntry {
  absolutePath: string;
  scope: 'workspace' | 'global';
  bytes: number;
}

export interface MemoryFileError {
  kind: 'memory_file';
  status: 'error';
  error: string;
  errorKind: 'stat_failed';
  hint: string;
}

/**
 * Both walks push into the same `errors`, so one unreadable file takes nothing from the list.
 * Files of the workspace come before global ones, and a file of either scope makes `initialized`
 * true.
 */
export async function listMemoryFiles(workspaceCwd: string) {
  const errors: MemoryFileError[] = [];
  const files = [
    ...(await walkForMemory(workspaceCwd, 'workspace', errors)),
    ...(await walkForMemory(Storage.getGlobalTarnDir(), 'global', errors)),
  ];
  return { v: 1, workspaceCwd, initialized: files.length > 0, files, errors };
}

/**
 * Looks at the folder itself and nowhere below it. The entries keep the order of
 * `DEFAULT_CONTEXT_FILENAMES`.
 */
async function walkForMemory(
  folder: string,
  scope: MemoryFileEntry['scope'],
  errors: MemoryFileError[],
): Promise<MemoryFileEntry[]> {
  const files: MemoryFileEntry[] = [];
  for (const name of DEFAULT_CONTEXT_FILENAMES) {
    const absolutePath = join(folder, name);
    try {
      // `lstat` doesn't follow links, so a link under one of these names is no file here and is
      // left out without an error.
      const status = await lstat(absolutePath);
      if (status.isFile()) files.push({ absolutePath, scope, bytes: status.size });
    } catch (error) {
      // An absent file is the usual case. Any other failure, such as a denied permission, is noted
      // with its path as the hint, and the next name is tried.
      if (hasErrorCode(error, 'ENOENT')) continue;
      errors.push({
        kind: 'memory_file',
        status: 'error',
        error: getErrorMessage(error),
        errorKind: 'stat_failed',
        hint: absolutePath,
      });
    }
  }
  return files;
}

/** Asked right before each change: a folder on the way may have become a link since the request came. */
export async function verifyParentPostOpen(target: string, workspaceCwd: string): Promise<void> {
  // The parent needn't exist yet. For `/w/a/b/x.md` with only `/w/a` there, and no links, `/w/a`
  // is what gets compared.
  const parent = await canonicalizeExistingAncestor(dirname(target));
  // Both sides are resolved, or a workspace that is itself reached through a link would never
  // match its own files.
  const workspace = await realpath(workspaceCwd);
  if (parent !== workspace && !isSubpath(workspace, parent)) {
    throw new WorkspaceInitSymlinkError(target, parent, workspace);
  }
}

/**
 * Answered with status 400. The message quotes the paths as JSON, so that odd characters in them
 * stay readable.
 */
export class WorkspaceInitSymlinkError extends defineServeError(
  { name: 'WorkspaceInitSymlinkError', status: 400, code: 'workspace_init_symlink' },
  (target: string, parent: string, workspace: string) => ({
    message: `Workspace context file ${JSON.stringify(target)}'s parent moved outside the workspace between the pre-open canonicalize and the post-open verify (parent canonicalizes to ${JSON.stringify(parent)}, workspace canonicalizes to ${JSON.stringify(workspace)}). Refusing to write — investigate the concurrent writer or the parent-directory permissions.`,
    fields: { path: target, kind: 'parent' },
  }),
) {}

/**
 * Climbs one folder at a time until one resolves. Errors other than the three named here are
 * thrown at once, and the root, which is its own parent, ends the climb.
 */
async function canonicalizeExistingAncestor(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    const isAbsent = hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ELOOP');
    if (!isAbsent || dirname(path) === path) throw error;
    return await canonicalizeExistingAncestor(dirname(path));
  }
}
