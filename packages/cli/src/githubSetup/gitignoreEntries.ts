import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { changeTextFile } from '@tarn-code/core/files/changeTextFile';
import { readTextFileStandard } from '@tarn-code/core/files/content/textEncoding';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';

export type GitignoreUpdate = { path: '.gitignore' } & (
  | { status: 'created' | 'updated'; added: string[] }
  | { status: 'unchanged' }
  | { status: 'failed'; error: string }
);

/** How a host reads and writes files of the repository. */
export interface RepositoryFiles {
  /** Nothing when there is no such file. */
  read(root: string, path: string): Promise<string | undefined>;
  write(root: string, path: string, content: string): Promise<void>;
  /** Whether the host is giving the folder up. Such a failure is nobody else's business. */
  isClosing?(error: unknown): boolean;
}

/** Keeps out of the repository what the agent writes beside the project's files. */
export async function updateGitignore(
  root: string,
  files: RepositoryFiles = LOCAL_FILES,
): Promise<GitignoreUpdate> {
  const path = '.gitignore';
  try {
    const content = await files.read(root, path);
    if (content === undefined) {
      await files.write(root, path, toLines(GITIGNORE_ENTRIES));
      return { path, status: 'created', added: [...GITIGNORE_ENTRIES] };
    }
    const present = new Set(content.split(/\r?\n/).map(line => line.replace(/#.*/, '').trim()));
    const missing = GITIGNORE_ENTRIES.filter(entry => !present.has(entry));
    if (missing.length === 0) return { path, status: 'unchanged' };
    await files.write(root, path, `${content}\n${toLines(missing)}`);
    return { path, status: 'updated', added: missing };
  } catch (error) {
    if (files.isClosing?.(error)) throw error;
    log.debug('Failed to update .gitignore:', error);
    return { path, status: 'failed', error: getErrorMessage(error) };
  }
}

const GITIGNORE_ENTRIES = ['.tarn/worktrees/', 'gha-creds-*.json'];

function toLines(entries: readonly string[]): string {
  return entries.map(entry => `${entry}\n`).join('');
}

const LOCAL_FILES: RepositoryFiles = {
  async read(root, path) {
    const file = join(root, path);
    try {
      // A cloned project may have a link there, and its private target would become a file of the project.
      if ((await lstat(file)).isSymbolicLink()) throw new Error(`${path} is a link.`);
      return (await readTextFileStandard({ path: file })).content;
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
  },
  async write(root, path, content) {
    await changeTextFile(join(root, path), () => content, { noFollow: true });
  },
};

const log = createDebugLogger('GITHUB_SETUP');
