/** What has changed in a working tree since the last commit. Failures give empty answers. */
import { lstat } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { openRegularFile } from '../utils/files/regularFile.ts';
import {
  type DiffHunk,
  type DiffTotals,
  MAX_FILE_BYTES,
  MAX_FILE_LINES,
  MAX_FILES,
  type NumstatEntry,
  parseDeletedFromNameStatus,
  parseGitDiff,
  parseGitNumstat,
  splitPieces,
} from './diffParser.ts';
import { findGitRoot } from './gitFolders.ts';
import { type GitReadOptions, runGit } from './gitRunner.ts';
import { isInTransientGitState } from './workingTreeStatus.ts';

export interface GitDiff {
  /** Counts all files, also those that are not listed. */
  stats: DiffTotals;
  perFileStats: Map<string, GitFileStats>;
}

export interface GitFileStats extends Omit<NumstatEntry, 'path'> {
  isUntracked?: boolean;
  isDeleted?: boolean;
  /** Only a part of the file was looked at. */
  truncated?: boolean;
}

export interface GitFileDiff {
  hunks: DiffHunk[];
  truncated: boolean;
}

/** The figures, with the files that git doesn't know yet. Null when there is nothing to compare with. */
export async function fetchGitDiff(
  directory: string,
  options?: GitReadOptions,
): Promise<GitDiff | null> {
  const root = await findStableRoot(directory);
  if (root === undefined) return null;
  const [numstat, names, others] = await Promise.all([
    runGit([...DIFF, '--numstat', '-z', '-M', 'HEAD'], root, options),
    runGit([...DIFF, '--name-status', '-z', '-M', 'HEAD'], root, options),
    runGit([...LIST_UNTRACKED, '-z'], root, options),
  ]);
  if (numstat === null) return null;
  const { stats, perFileStats } = parseGitNumstat(numstat);
  const diff: GitDiff = { stats, perFileStats };
  for (const path of parseDeletedFromNameStatus(names ?? '')) {
    const file = diff.perFileStats.get(path);
    if (file) file.isDeleted = true;
  }
  const untracked = splitPieces(others ?? '');
  stats.filesCount += untracked.length;
  const shown = untracked.slice(0, Math.max(0, MAX_FILES - perFileStats.size));
  const counted = await mapWithConcurrency(shown, CONCURRENT_FILES, path =>
    readUntracked(join(root, path)),
  );
  for (const [index, path] of shown.entries()) {
    const { lines, isBinary, truncated } = counted[index] ?? NOTHING_READ;
    stats.linesAdded += lines.length;
    diff.perFileStats.set(path, {
      added: lines.length,
      removed: 0,
      isBinary,
      isUntracked: true,
      ...(truncated && { truncated }),
    });
  }
  return diff;
}

/** The changed lines of all files that git knows. */
export async function fetchGitDiffHunks(
  directory: string,
  options?: GitReadOptions,
): Promise<Map<string, DiffHunk[]>> {
  const root = await findStableRoot(directory);
  const output = root === undefined ? null : await runGit([...DIFF, 'HEAD'], root, options);
  return output === null ? new Map() : parseGitDiff(output).hunks;
}

/** Null when the file has not changed, lies elsewhere, or git can't tell. */
export async function fetchGitDiffHunksForFile(
  directory: string,
  filePath: string,
  oldPath?: string,
  options?: GitReadOptions,
): Promise<GitFileDiff | null> {
  const root = findGitRoot(directory);
  const path = root === undefined ? null : toRepoRelativePath(root, filePath);
  if (root === undefined || path === null || (await isInTransientGitState(root))) return null;
  const old = oldPath === undefined ? null : toRepoRelativePath(root, oldPath);
  const renamed = old === null ? [] : ['-M'];
  const paths = old === null ? [path] : [old, path];
  const output = await runGit([...DIFF, ...renamed, 'HEAD', '--', ...paths], root, options);
  if (output === null) return null;
  const { hunks, truncatedPaths } = parseGitDiff(output);
  for (const [found, ofFile] of hunks) {
    return { hunks: ofFile, truncated: truncatedPaths.has(found) };
  }
  const untracked = await runGit([...LIST_UNTRACKED, '--', path], root, options);
  return untracked?.trim() ? synthesizeUntrackedHunk(join(root, path)) : null;
}

/** A new file as a diff: all of its lines are added. */
export async function synthesizeUntrackedHunk(file: string): Promise<GitFileDiff> {
  const { lines, truncated } = await readUntracked(file);
  if (lines.length === 0) return { hunks: [], truncated };
  const shown = lines.slice(0, MAX_FILE_LINES);
  const hunk = {
    oldStart: 0,
    oldLines: 0,
    newStart: 1,
    newLines: shown.length,
    lines: shown.map(line => `+${line}`),
  };
  return { hunks: [hunk], truncated: truncated || shown.length < lines.length };
}

/** Null for whatever would lead out of the repository, and for its root. */
export function toRepoRelativePath(root: string, path: string): string | null {
  if (!isAbsolute(path)) {
    const isRefused =
      path === '' || /^(?:[/\\]|[A-Za-z]:)/.test(path) || path.split(/[/\\]/).includes('..');
    return isRefused ? null : path;
  }
  const way = relative(resolve(root), path);
  const isRefused = way === '' || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way);
  return isRefused ? null : way;
}

/** Works on so many items at a time. The results stand in the order of the items. */
export async function mapWithConcurrency<Item, Result>(
  items: readonly Item[],
  limit: number,
  run: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const size = Math.max(1, limit);
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += size) {
    results.push(...(await Promise.all(items.slice(start, start + size).map(run))));
  }
  return results;
}

const DIFF = ['--no-optional-locks', 'diff', '--no-ext-diff', '--no-textconv'] as const;
const LIST_UNTRACKED = [
  '--no-optional-locks',
  'ls-files',
  '--others',
  '--exclude-standard',
] as const;
const CONCURRENT_FILES = 16;

/** In the middle of a merge or rebase, a comparison with HEAD would only mislead. */
async function findStableRoot(directory: string): Promise<string | undefined> {
  const root = findGitRoot(directory);
  return root === undefined || (await isInTransientGitState(root)) ? undefined : root;
}

interface UntrackedFile {
  lines: string[];
  isBinary: boolean;
  truncated: boolean;
}

const NOTHING_READ: UntrackedFile = { lines: [], isBinary: false, truncated: false };

async function readUntracked(path: string): Promise<UntrackedFile> {
  try {
    // Git keeps the target of a link, and never what lies there.
    if (!(await lstat(path)).isFile()) return NOTHING_READ;
    const file = await openRegularFile(path);
    try {
      const buffer = Buffer.alloc(Math.min((await file.stat()).size, MAX_FILE_BYTES + 1));
      const { bytesRead } = await file.read(buffer, 0, buffer.length, 0);
      const bytes = buffer.subarray(0, Math.min(bytesRead, MAX_FILE_BYTES));
      if (bytes.subarray(0, BINARY_SNIFF_BYTES).includes(0)) {
        return { lines: [], isBinary: true, truncated: false };
      }
      const lines = bytes.toString('utf8').split('\n');
      if (lines.at(-1) === '') lines.pop();
      return { lines, isBinary: false, truncated: bytesRead > MAX_FILE_BYTES };
    } finally {
      await file.close();
    }
  } catch {
    return NOTHING_READ;
  }
}

const BINARY_SNIFF_BYTES = 8_000;
