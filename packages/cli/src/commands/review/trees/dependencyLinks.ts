/** Lends the installed packages of one tree to another, by links. */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import { probeTargetEscapes } from '../checks/probeTree.ts';
import { readWorkspacePackages } from '../checks/workspacePackages.ts';

export interface RemovalTally {
  /** Places that could not be made clean. */
  failed: number;
}

/** A change may bring a folder of packages along, and tests would run with those. */
export function removeUnownedNodeModules(
  tree: string,
  owned: readonly string[],
  tally: RemovalTally,
): void {
  const linked: string[] = [];
  const walk = (folder: string) => {
    for (const entry of listEntries(folder) ?? fail()) {
      const path = join(folder, entry.name);
      if (entry.name === '.git') continue;
      if (isNodeModules(entry.name)) {
        if (!owned.includes(path)) tryToRemove(path);
      } else if (entry.isSymbolicLink()) noteLink(path);
      else if (entry.isDirectory()) walk(path);
    }
  };
  const fail = (): [] => {
    tally.failed++;
    return [];
  };
  const tryToRemove = (path: string) => {
    try {
      rmSync(path, { recursive: true, force: true, maxRetries: 3 });
    } catch {
      fail();
    }
  };
  const noteLink = (path: string) => {
    const target = resolveFolder(path);
    if (target === undefined) return;
    if (isWithinRoot(target, realpathSync.native(tree))) linked.push(target);
    else fail();
  };
  walk(tree);
  for (const target of linked) {
    if (!owned.includes(target) && holdsNodeModules(target, owned)) fail();
  }
}

function holdsNodeModules(folder: string, owned: readonly string[]): boolean {
  return (listEntries(folder) ?? []).some(entry => {
    const path = join(folder, entry.name);
    if (entry.name === '.git') return false;
    if (isNodeModules(entry.name)) return !owned.includes(path);
    return entry.isDirectory() && holdsNodeModules(path, owned);
  });
}

function isNodeModules(name: string): boolean {
  return name.toLowerCase() === 'node_modules';
}

function listEntries(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return undefined;
  }
}

function resolveFolder(link: string): string | undefined {
  try {
    const target = realpathSync.native(link);
    return statSync(target).isDirectory() ? target : undefined;
  } catch {
    return undefined;
  }
}

export interface Containment {
  /** The packages of the repository's root. */
  rootNm: string | undefined;
  /** Members of the workspace, which are linked among the packages. */
  selfLinks: readonly string[];
}

/** `internal`: another package. `self`: a member, whose copy in the other tree is meant. */
export function farmLinkVerdict(
  realTarget: string,
  sourceNm: string,
  { rootNm, selfLinks }: Containment,
): 'internal' | 'self' | undefined {
  if (isWithinRoot(realTarget, sourceNm)) return 'internal';
  if (rootNm !== undefined && isWithinRoot(realTarget, rootNm)) return 'internal';
  return selfLinks.some(folder => isWithinRoot(realTarget, folder)) ? 'self' : undefined;
}

export interface LinkFarm {
  linked: number;
  failed: number;
}

/** Where the installed packages of a tree lie. */
export function listDependencyFolders(tree: string): string[] {
  const { packages } = readWorkspacePackages(tree);
  const root = getRealPath(tree);
  return (
    ['.', ...packages.map(({ dir }) => dir)]
      .map(dir => join(tree, dir, 'node_modules'))
      .filter(folder => lstatSync(folder, { throwIfNoEntry: false })?.isDirectory())
      // A member may be a link of the change to another project of the user.
      .filter(folder => isWithinRoot(getRealPath(folder), root))
  );
}

/** Nothing when the source has no packages. */
export function linkDependencies(source: string, tree: string): LinkFarm | undefined {
  const from = realpathSync.native(source);
  const { packages } = readWorkspacePackages(from);
  const folders = listDependencyFolders(from);
  if (folders.length === 0) return undefined;
  const farm: LinkFarm = { linked: 0, failed: 0 };
  const [rootNm] = folders.filter(folder => dirname(folder) === from);
  const selfLinks = packages.map(({ dir }) => join(from, dir));
  const link = (target: string, path: string) => {
    try {
      // Names of packages and folders come from the change, and so may links among the folders.
      if (!isWithinRoot(path, tree) || probeTargetEscapes(tree, relative(tree, dirname(path)))) {
        throw new Error('it would lie outside of the tree');
      }
      mkdirSync(dirname(path), { recursive: true });
      symlinkSync(target, path, 'junction');
      farm.linked++;
    } catch {
      farm.failed++;
    }
  };
  for (const folder of folders) {
    const place = join(tree, relative(from, folder));
    for (const name of listPackages(folder)) {
      const path = join(folder, name);
      if (!lstatSync(path).isSymbolicLink()) {
        link(path, join(place, name));
        continue;
      }
      const target = resolveTarget(path);
      const verdict = target && farmLinkVerdict(target, folder, { rootNm, selfLinks });
      if (!target || !verdict) farm.failed++;
      else
        link(verdict === 'self' ? join(tree, relative(from, target)) : target, join(place, name));
    }
  }
  // Without an entry of its own a member would be found in the user's checkout, which lies above.
  for (const { name, dir } of packages) {
    const path = join(tree, 'node_modules', name);
    if (!lstatSync(path, { throwIfNoEntry: false })) link(join(tree, dir), path);
  }
  return farm;
}

/** Caches that tools keep there are left out: they would be written by all trees at once. */
function listPackages(folder: string): string[] {
  return readdirSync(folder).flatMap(name => {
    if (name.startsWith('.') && name !== '.bin') return [];
    if (!name.startsWith('@') || lstatSync(join(folder, name)).isSymbolicLink()) return [name];
    return readdirSync(join(folder, name)).map(inner => join(name, inner));
  });
}

function resolveTarget(path: string): string | undefined {
  return existsSync(path) ? realpathSync.native(path) : undefined;
}
