/** Changes single files of a scratch tree, and never what a link in it leads to. */
import { lstatSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { listGit } from '@tarn-code/core/git/strictGit';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';

/** When git does not tell, each one may be a link. */
export function committedSymlinkProbes(tree: string, probes: readonly string[]): string[] {
  // Without a pathspec `git ls-files` lists the whole index, so an empty list must not reach git.
  if (probes.length === 0) return [];
  // The probes are taken literally, so `a[1].ts` names one file and is no pattern. With `-z` git
  // ends records with NUL and leaves unusual names unquoted.
  const query = ['--literal-pathspecs', 'ls-files', '-s', '-z', '--', ...probes];
  const records = listGit(tree, query);
  if (!records || records.length === 0) return [...probes];
  // A record reads `120000 <hash> 0<tab>path`, and 120000 is git's mode for a symbolic link. The
  // path is what follows the tab.
  return records.flatMap(record =>
    record.startsWith('120000 ') ? record.slice(record.indexOf('\t') + 1) : [],
  );
}

/**
 * `./a//b` gives `a` and `b`, while `..` is kept for the callers to refuse. A backslash separates
 * only on Windows, since elsewhere it may be part of a name.
 */
function splitPath(path: string): string[] {
  const separators = process.platform === 'win32' ? /[\\/]/ : /\//;
  return path.split(separators).filter(part => part !== '' && part !== '.');
}

/** Whether writing a file would go through a link. */
export function probeTargetEscapes(tree: string, file: string): boolean {
  // A tree that is missing or can't be examined counts as escaping.
  try {
    if (lstatSync(tree).isSymbolicLink()) return true;
  } catch {
    return true;
  }
  let path = tree;
  for (const part of splitPath(file)) {
    path = join(path, part);
    const stats = lstatSync(path, { throwIfNoEntry: false });
    // Nothing lies below a missing entry, so no link can follow it.
    if (!stats) return false;
    // The last part counts too, because writing to a link changes its target.
    if (part === '..' || stats.isSymbolicLink()) return true;
  }
  return false;
}

export function safeRmWithin(tree: string, path: string): void {
  const parts = splitPath(path);
  if (parts.includes('..')) {
    throw new Error(`refusing to delete through a parent reference: ${path}`);
  }
  const root = lstatSync(tree, { throwIfNoEntry: false });
  if (!root) return;
  const refuse = (what: string) =>
    new Error(`refusing to delete through a symlink: ${path} (${what} is a symlink)`);
  if (root.isSymbolicLink()) throw refuse(`the tree root ${tree}`);
  // The loop stops before the last part: `rmSync` removes a link itself and not its target. For
  // `a/b/c` it examines `a` and `a/b`. A missing ancestor means that there is nothing to delete.
  for (let count = 1; count < parts.length; count++) {
    const ancestor = parts.slice(0, count);
    const stats = lstatSync(join(tree, ...ancestor), { throwIfNoEntry: false });
    if (!stats) return;
    if (stats.isSymbolicLink()) throw refuse(`ancestor ${ancestor.join('/')}`);
  }
  rmSync(join(tree, ...parts), { force: true });
}

/** The program of the reviewed project, and not one that lies in a folder above it. */
export function findVitestBin(worktree: string): string {
  const missing = new Error(`vitest not found searching up from ${worktree}`);
  let manifestPath: string;
  try {
    // Node looks in `node_modules` of the worktree and then of each folder above it, so the result
    // may lie outside. The check against the real path of the worktree, further down, turns such a
    // find into the same error as none at all.
    manifestPath = createRequire(join(worktree, 'package.json')).resolve('vitest/package.json');
  } catch (error) {
    if (hasErrorCode(error, 'MODULE_NOT_FOUND')) throw missing;
    throw error;
  }
  const bin = readMember(parseJson(readRegularText(manifestPath)), 'bin');
  // In a manifest `bin` is either one path or an object from command names to paths.
  const path = typeof bin === 'string' ? bin : readText(bin, 'vitest');
  if (!path) throw new Error(`vitest package at ${manifestPath} declares no "vitest" bin`);
  if (!isWithinRoot(manifestPath, getRealPath(worktree))) throw missing;
  return join(dirname(manifestPath), path);
}
