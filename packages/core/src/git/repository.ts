import { type Stats, statSync, watch } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { readRegularText } from '../utils/files/regularFile.ts';
import { leadsToOtherComputer } from '../utils/paths/otherComputers.ts';

/**
 * The branch that is checked out around a directory. Starts no process: it is asked for each record
 * of a conversation. Nothing when there is no repository, or a commit is checked out.
 */
export function getCachedGitBranch(directory: string): string | undefined {
  const known = heads.get(directory);
  if (known && readState(known.path) === known.state) return known.branch;
  const path = findHead(directory);
  const state = path && readState(path);
  if (!path || !state) {
    heads.delete(directory);
    return undefined;
  }
  const branch = /^ref: refs\/heads\/(.+)$/m.exec(readGitFile(path))?.[1]?.trim();
  heads.set(directory, { path, state, branch });
  return branch;
}

/**
 * Calls back when another branch may be checked out, until the given function is called. Nothing when
 * there is no repository or the system can't watch it. Does not keep the process alive.
 */
export function watchRepoBranch(directory: string, onChange: () => void): (() => void) | undefined {
  return watchGitFiles(directory, name => name.startsWith('HEAD'), onChange);
}

/** The same, also when something was staged, committed or taken back. */
export function watchRepoIndex(directory: string, onChange: () => void): (() => void) | undefined {
  return watchGitFiles(directory, name => name === 'HEAD' || name === 'index', onChange);
}

/** Of the list of tracked files, in bytes: tells how large a repository is. Nothing when there is none. */
export function getGitIndexSize(directory: string): number | undefined {
  const head = findHead(directory);
  return head ? (tryStat(join(dirname(head), 'index'))?.size ?? 0) : undefined;
}

function watchGitFiles(
  directory: string,
  isWatched: (name: string) => boolean,
  onChange: () => void,
): (() => void) | undefined {
  const head = findHead(directory);
  if (!head) return undefined;
  try {
    // The folder, because a checkout puts a new file in the place of the old one.
    const watcher = watch(dirname(head), { persistent: false }, (_event, name) => {
      if (name === null || isWatched(name)) onChange();
    });
    watcher.on('error', () => watcher.close());
    return () => watcher.close();
  } catch {
    return undefined;
  }
}

interface Head {
  path: string;
  /** Changes with each checkout, which puts a new file in the place of the old one. */
  state: string;
  branch: string | undefined;
}

const heads = new Map<string, Head>();

function findHead(directory: string): string | undefined {
  for (let folder = resolve(directory); ; folder = dirname(folder)) {
    const entry = join(folder, '.git');
    const stats = tryStat(entry);
    if (stats?.isDirectory()) return join(entry, 'HEAD');
    if (stats?.isFile()) {
      // A worktree or submodule keeps its own files elsewhere.
      const target = /^gitdir: (.+)$/m.exec(readGitFile(entry))?.[1];
      const head = target && resolve(folder, target.trim(), 'HEAD');
      return head && !leadsToOtherComputer(head, folder) ? head : undefined;
    }
    if (folder === dirname(folder)) return undefined;
  }
}

function readState(path: string): string | undefined {
  const stats = tryStat(path);
  return stats && `${stats.ino}:${stats.size}:${stats.mtimeMs}`;
}

function tryStat(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

function readGitFile(path: string): string {
  try {
    return readRegularText(path);
  } catch {
    return '';
  }
}
