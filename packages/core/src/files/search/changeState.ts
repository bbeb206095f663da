/** Tells whether a file list is still right, without walking through the folders again. */

import { createHash } from 'node:crypto';
import { findGitRoot } from '../../git/gitFolders.ts';
import { getRealPath } from '../../utils/paths/paths.ts';
import {
  type GitListing,
  listDeletedTrackedFiles,
  listUntrackedFiles,
  readGitRootMtimeMs,
} from './gitListings.ts';
import type { Ignore } from './ignoreRules.ts';
import { getPosixRelative } from './rowPaths.ts';

export interface CrawlOptions {
  crawlDirectory: string;
  /** What rows are relative to. */
  cwd: string;
  ignore: Ignore;
  useGitignore: boolean;
  maxDepth?: number;
  maxFiles?: number;
}

/** What was true when a list was made. */
export interface ChangeState {
  gitRootMtimeMs: number | undefined;
  untrackedFingerprint: string | undefined;
  deletedFingerprint: string | undefined;
  fileList: readonly string[];
}

/** What git has said already, so that it need not be asked again. */
export interface GitPrefetch {
  gitRoot: string;
  untracked: GitListing;
  deleted: GitListing;
}

export interface ChangeVerdict {
  changed: boolean;
  prefetch?: GitPrefetch;
}

const states = new Map<string, ChangeState>();
/** When each list was last compared with the disk. */
const checkTimes = new Map<string, number>();

const MAX_STATES = 16;
const THROTTLE_MS = 5_000;

/** Crawls with the same key share their state. */
export function getStateKey(options: CrawlOptions): string {
  const { crawlDirectory, cwd, ignore, useGitignore, maxDepth, maxFiles } = options;
  return [
    getRealPath(crawlDirectory),
    getRealPath(cwd),
    ignore.getFingerprint(),
    useGitignore ? 'gitignore' : 'no-gitignore',
    maxDepth ?? 'any-depth',
    maxFiles ?? 'any-count',
  ].join('|');
}

export function getChangeState(stateKey: string): ChangeState | undefined {
  return states.get(stateKey);
}

/** Whether it is time to look closer. */
export function hasFileListChanged(stateKey: string, crawlDirectory: string): boolean {
  const state = states.get(stateKey);
  if (!state) return true;
  const mtimeMs = readGitRootMtimeMs(findGitRoot(crawlDirectory));
  const known = state.gitRootMtimeMs;
  if ((mtimeMs === undefined) !== (known === undefined)) return true;
  if (mtimeMs !== undefined && known !== undefined && mtimeMs < known) return true;
  return !isThrottled(stateKey);
}

function isThrottled(stateKey: string): boolean {
  return Date.now() - (checkTimes.get(stateKey) ?? 0) < THROTTLE_MS;
}

/** Starts the interval in which the list is taken for right. */
export function noteCheck(stateKey: string): void {
  checkTimes.set(stateKey, Date.now());
}

export async function scanWorkingTreeForChange(
  state: ChangeState,
  crawlDirectory: string,
  useGitignore: boolean,
): Promise<ChangeVerdict> {
  const { gitRootMtimeMs, untrackedFingerprint, deletedFingerprint } = state;
  const hasFingerprints = untrackedFingerprint !== undefined || deletedFingerprint !== undefined;
  if (gitRootMtimeMs === undefined && !hasFingerprints) return { changed: false };
  const gitRoot = findGitRoot(crawlDirectory);
  if (!hasFingerprints) return { changed: gitRoot !== undefined };
  if (gitRoot === undefined) return { changed: true };

  const folder = getPosixRelative(gitRoot, crawlDirectory);
  const [untracked, deleted] = await Promise.all([
    listUntrackedFiles(gitRoot, folder, useGitignore),
    listDeletedTrackedFiles(gitRoot, folder),
  ]);
  // Another branch has other tracked files, which neither of the two lists shows.
  const isSame =
    readGitRootMtimeMs(gitRoot) === gitRootMtimeMs &&
    untracked !== undefined &&
    deleted !== undefined &&
    fingerprint(untracked) === untrackedFingerprint &&
    fingerprint(deleted) === deletedFingerprint;
  return isSame ? { changed: false } : { changed: true, prefetch: { gitRoot, untracked, deleted } };
}

export function updateChangeState(
  stateKey: string,
  crawlDirectory: string,
  fileList: readonly string[],
  untrackedFiles?: readonly string[],
  deletedFiles?: readonly string[],
): void {
  states.delete(stateKey);
  while (states.size >= MAX_STATES) {
    const oldest = states.keys().next();
    if (oldest.done) break;
    states.delete(oldest.value);
    checkTimes.delete(oldest.value);
  }
  states.set(stateKey, {
    gitRootMtimeMs: readGitRootMtimeMs(findGitRoot(crawlDirectory)),
    untrackedFingerprint: untrackedFiles && fingerprint(untrackedFiles),
    deletedFingerprint: deletedFiles && fingerprint(deletedFiles),
    fileList,
  });
  noteCheck(stateKey);
}

function fingerprint(files: readonly string[]): string {
  return createHash('sha256').update(files.join('\0')).digest('hex');
}
