/** A file in the top folder of a worktree that names the session which owns it. */
import { randomBytes } from 'node:crypto';
import { appendFile, mkdir, open, readFile, rename, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { leadsOutOf } from '../../files/strayLinks.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { runGit2 } from '../gitRunner.ts';
import { WORKTREE_SESSION_FILE } from './worktreeNames.ts';

/** The file names its new owner, but nobody can say whether it would outlast a power cut. */
export class WorktreeMarkerCommittedError extends Error {
  override readonly name = 'WorktreeMarkerCommittedError';
  readonly committedOwner: string;

  constructor(committedOwner: string, options?: ErrorOptions) {
    super(
      `Worktree session marker committed for ${committedOwner}; the post-commit close failed`,
      options,
    );
    this.committedOwner = committedOwner;
  }
}

/** A reader sees the old owner or the new one. */
export async function writeWorktreeSessionMarker(
  worktreePath: string,
  owner: string,
): Promise<void> {
  const marker = join(worktreePath, WORKTREE_SESSION_FILE);
  const temporary = `${marker}.${randomBytes(6).toString('hex')}.tmp`;
  const file = await open(temporary, 'wx', 0o600);
  try {
    await file.writeFile(`${owner}\n`);
    await rename(temporary, marker);
  } catch (error) {
    await file.close().catch(() => {});
    await rm(temporary, { force: true });
    throw error;
  }
  try {
    await file.close();
  } catch (cause) {
    throw new WorktreeMarkerCommittedError(owner, { cause });
  }
}

export async function readWorktreeSessionMarker(worktreePath: string): Promise<string | null> {
  const path = join(worktreePath, WORKTREE_SESSION_FILE);
  try {
    return (await readFile(path, 'utf8')).trim() || null;
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) {
      debugLogger.warn(`readWorktreeSessionMarker: cannot read ${path}: ${error}`);
    }
    return null;
  }
}

export async function removeWorktreeSessionMarker(worktreePath: string): Promise<void> {
  await rm(join(worktreePath, WORKTREE_SESSION_FILE), { force: true });
}

/** Git then takes the marker for no file of the project. */
export function addWorktreeSessionMarkerExclude(worktreePath: string): Promise<void> {
  return addExcludeRules(worktreePath, [WORKTREE_SESSION_FILE, `${WORKTREE_SESSION_FILE}.*.tmp`]);
}

/** For this clone only: the rules are no part of the project. Without them the files are just seen. */
export async function addExcludeRules(folder: string, rules: readonly string[]): Promise<void> {
  try {
    const common = (await runGit2(folder, ['rev-parse', '--git-common-dir'])).trim();
    const file = join(resolve(folder, common), 'info', 'exclude');
    await mkdir(dirname(file), { recursive: true });
    // A folder that somebody was handed may have a link to any file there.
    if (leadsOutOf(resolve(folder, common), file)) return;
    const text = await readFile(file, 'utf8').catch(error => {
      if (hasErrorCode(error, 'ENOENT')) return '';
      throw error;
    });
    const lines = text.split(/\r?\n/);
    const missing = rules.filter(rule => !lines.includes(rule));
    if (missing.length === 0) return;
    // What stands there already stays as it is, byte by byte.
    const gap = text === '' || text.endsWith('\n') ? '' : '\n';
    await appendFile(file, `${gap}${missing.join('\n')}\n`);
  } catch (error) {
    debugLogger.debug('The exclude rules could not be added:', error);
  }
}

const debugLogger = createDebugLogger('WORKTREES');
