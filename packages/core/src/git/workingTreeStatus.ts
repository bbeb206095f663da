/** How many changes of each kind a working tree has, and what git is in the middle of. */
import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { splitPieces } from './diffParser.ts';
import { findGitRoot, getCommonFolder, resolveGitDirFromRoot } from './gitFolders.ts';
import { type GitReadOptions, runGit } from './gitRunner.ts';

export type GitOperation = 'rebase' | 'merge' | 'cherry-pick' | 'revert' | 'bisect';

export interface GitWorkingTreeStatus extends GitBranchStatus, GitEntryCounts {
  stashCount: number;
  operation?: GitOperation;
}

export interface GitBranchStatus {
  /** Also the one that the first commit will make. Null when a commit is checked out. */
  branch: string | null;
  detached: boolean;
  /** Also when the upstream is gone. */
  hasUpstream: boolean;
  ahead: number;
  behind: number;
}

/** One entry can count as staged and as unstaged; one with a conflict counts only there. */
export interface GitEntryCounts {
  staged: number;
  unstaged: number;
  untracked: number;
  conflicted: number;
}

export async function getGitWorkingTreeStatus(
  directory: string,
  options?: GitReadOptions,
): Promise<GitWorkingTreeStatus | null> {
  const root = findGitRoot(directory);
  if (root === undefined) return null;
  const command = ['--no-optional-locks', 'status', '--porcelain=v1', '--branch', '-z'];
  const output = await runGit(command, root, options);
  if (output === null) return null;
  const [branchLine = '', ...entries] = splitPieces(output);
  const [stashCount, operation] = await Promise.all([
    countStashEntries(root),
    detectGitOperation(root),
  ]);
  return {
    ...parseStatusBranchLine(branchLine),
    ...parseStatusEntries(entries),
    stashCount,
    ...(operation && { operation }),
  };
}

export function parseStatusBranchLine(line: string): GitBranchStatus {
  const empty = { branch: null, detached: false, hasUpstream: false, ahead: 0, behind: 0 };
  if (!line.startsWith('## ')) return empty;
  const text = line.slice('## '.length);
  if (text.startsWith('HEAD (no branch)')) return { ...empty, detached: true };
  const unborn = /^(?:No commits yet|Initial commit) on (.+)$/.exec(text)?.[1];
  if (unborn !== undefined) return { ...empty, branch: unborn };

  const tracking = / \[([^[\]]*)\]$/.exec(text);
  const readCount = (name: string) =>
    Number(new RegExp(`\\b${name} (\\d+)`).exec(tracking?.[1] ?? '')?.[1] ?? 0);
  const names = text.slice(0, tracking?.index).trimEnd();
  const end = names.lastIndexOf('...');
  return {
    branch: (end < 0 ? names : names.slice(0, end)) || null,
    detached: false,
    hasUpstream: end >= 0,
    ahead: readCount('ahead'),
    behind: readCount('behind'),
  };
}

export function parseStatusEntries(pieces: readonly string[]): GitEntryCounts {
  const counts = { staged: 0, unstaged: 0, untracked: 0, conflicted: 0 };
  for (let index = 0; index < pieces.length; index++) {
    const piece = pieces[index] ?? '';
    if (piece.length < 3 || piece[2] !== ' ') continue;
    const state = piece.slice(0, 2);
    if (state === '??') counts.untracked++;
    else if (UNMERGED.has(state)) counts.conflicted++;
    else if (state !== '!!') {
      if (!' ?'.includes(state[0] ?? '')) counts.staged++;
      if (!' ?'.includes(state[1] ?? '')) counts.unstaged++;
      // The old name follows as a piece of its own.
      if (/[RC]/.test(state)) index++;
    }
  }
  return counts;
}

const UNMERGED: ReadonlySet<string> = new Set(['DD', 'AU', 'UD', 'UA', 'DU', 'AA', 'UU']);

/** Whether a merge, cherry-pick, revert or rebase has stopped and waits for somebody. */
export async function isInTransientGitState(root: string): Promise<boolean> {
  const operation = await detectGitOperation(root);
  return operation !== undefined && operation !== 'bisect';
}

/** That of the working tree itself: others of the same repository have their own. */
export async function detectGitOperation(root: string): Promise<GitOperation | undefined> {
  const folder = resolveGitDirFromRoot(root);
  if (folder === undefined) return undefined;
  const found = await Promise.all(OPERATIONS.map(([name]) => exists(join(folder, name))));
  return OPERATIONS[found.indexOf(true)]?.[1];
}

const OPERATIONS: ReadonlyArray<readonly [file: string, operation: GitOperation]> = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
  ['BISECT_LOG', 'bisect'],
];

/** All worktrees of a repository share one stash. */
export async function countStashEntries(root: string): Promise<number> {
  try {
    const folder = resolveGitDirFromRoot(root);
    if (folder === undefined) return 0;
    const log = join(getCommonFolder(folder), 'logs', 'refs', 'stash');
    if (!(await lstat(log)).isFile()) return 0;
    const lines = (await readFile(log, 'utf8')).split('\n');
    return lines.filter(line => line.trim() !== '').length;
  } catch {
    return 0;
  }
}

async function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}
