/** What each captured file was, so that the next round knows which ones are new to it. */
import { lstatSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { gitProbe, listGit, readGit } from '@tarn-code/core/git/strictGit';
import { readFilters } from './readFilters.ts';
import {
  type FolderVerdicts,
  invisibleTrackedPaths,
  isPathProvablyAbsent,
} from './trackedVisibility.ts';

/** By path: the mode and the object id, as in `100644:8baef1…`. */
export type TreeIdentities = Readonly<Record<string, string>>;

/** Equal to nothing, not even to itself. */
const UNHASHABLE = 'unhashable';

/** That a file is gone is a change like any other. */
const DELETED = '000000:0';

export function identifyWorktreeFiles(root: string, paths: readonly string[]): TreeIdentities {
  const identities: Record<string, string> = {};
  const regular: Array<{ path: string; mode: string }> = [];
  for (const path of paths) {
    const stats = lstatSync(join(root, path), { throwIfNoEntry: false });
    identities[path] = stats ? UNHASHABLE : DELETED;
    if (!stats) continue;
    if (stats.isDirectory()) identities[path] = gitlinkIdentity(root, path);
    else if (stats.isSymbolicLink()) {
      const input = readlinkSync(join(root, path));
      identities[path] = `120000:${hash(root, ['--stdin'], input)[0] ?? ''}`;
    } else if (stats.isFile() && !/[\n"]/.test(path)) {
      regular.push({ path, mode: stats.mode & 0o111 ? '100755' : '100644' });
    }
  }
  const input = regular.map(({ path }) => `${path}\n`).join('');
  const ids = regular.length === 0 ? [] : hash(root, ['--stdin-paths'], input);
  for (const [index, { path, mode }] of regular.entries()) {
    if (ids[index]) identities[path] = `${mode}:${ids[index]}`;
  }
  return identities;
}

/** One query for all files: a process for each would take minutes. */
function hash(root: string, options: readonly string[], input: string): string[] {
  try {
    return readGit(root, ['hash-object', ...options], {
      input,
      variables: readFilters(root),
    })
      .toString('utf8')
      .trim()
      .split('\n');
  } catch {
    return [];
  }
}

/** Of a submodule in which nothing is changed. */
function gitlinkIdentity(root: string, path: string): string {
  const submodule = join(root, path);
  const top = gitProbe(submodule, ['rev-parse', '--show-prefix']);
  const head = gitProbe(submodule, ['rev-parse', '--verify', 'HEAD']).out;
  // In a plain folder git would answer for the repository around it.
  if (top.out !== '' || !head) return UNHASHABLE;
  const options = { variables: readFilters(submodule) };
  const isClean = gitProbe(submodule, ['status', '--porcelain'], options).out === '';
  return isClean && invisibleTrackedPaths(submodule)?.length === 0 ? `160000:${head}` : UNHASHABLE;
}

function identifyCommittedFiles(
  root: string,
  commit: string,
  paths: readonly string[],
): TreeIdentities {
  const wanted = new Set(paths);
  const entries = listGit(root, ['ls-tree', '-r', '-z', '--full-tree', commit]) ?? [];
  return Object.fromEntries(
    entries.flatMap(entry => {
      const [, mode, id, path = ''] = /^(\d+) \w+ ([\da-f]+)\t(.*)$/s.exec(entry) ?? [];
      return wanted.has(path) ? [[path, `${mode}:${id}`]] : [];
    }),
  );
}

export function changedSince(cached: TreeIdentities, current: TreeIdentities): string[] {
  return [
    ...Object.keys(current).filter(path => !isSame(cached[path], current[path])),
    ...Object.keys(cached).filter(path => !Object.hasOwn(current, path)),
  ];
}

function isSame(one: string | undefined, other: string | undefined): boolean {
  return one !== undefined && one === other && one !== UNHASHABLE;
}

/** Files that the diff does not show any more although they still differ from the last commit. */
export function vanishedStillOnDisk(
  root: string,
  head: string,
  cached: TreeIdentities,
  current: TreeIdentities,
): string[] {
  const folders: FolderVerdicts = new Map();
  const vanished = Object.keys(cached).filter(
    path => !Object.hasOwn(current, path) && !isPathProvablyAbsent(root, path, folders),
  );
  if (vanished.length === 0) return [];
  const query = ['config', '--type=bool', '--get', 'core.fileMode'];
  const ignoresMode = gitProbe(root, query).out === 'false';
  const normalize = (identity: string | undefined) =>
    ignoresMode ? identity?.replace(/^100755:/, '100644:') : identity;
  const onDisk = identifyWorktreeFiles(root, vanished);
  const committed = identifyCommittedFiles(root, head, vanished);
  return vanished.filter(path => !isSame(normalize(committed[path]), normalize(onDisk[path])));
}
