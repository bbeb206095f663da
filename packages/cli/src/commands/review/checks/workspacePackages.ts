/** The packages of a repository with npm workspaces, and which of them a change can affect. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isSafeRepositoryRelativePath } from '../lib/validators.ts';

export interface WorkspacePackage {
  /** Below the root of the repository, with `/`. */
  dir: string;
  name: string;
  /** Their names. */
  scripts: string[];
  /**
   * Names from four dependency fields of the manifest, without repeats. Packages from outside the
   * workspace are still among them; dependencyEdges drops those.
   */
  deps: string[];
}

/**
 * Keeps the order of the manifest, on which workspaceDirFor relies. If there is no list of
 * patterns, the result is empty.
 */
export function readWorkspaceGlobs(root: string): string[] {
  const workspaces = readMember(readManifest(root, '.'), 'workspaces');
  const globs = Array.isArray(workspaces) ? workspaces : readMember(workspaces, 'packages');
  return Array.isArray(globs) ? globs.filter(glob => typeof glob === 'string') : [];
}

export function readRootPackage(root: string): WorkspacePackage | undefined {
  const manifest = readManifest(root, '.');
  const scripts = readScripts(manifest);
  if (!scripts.includes('build') && !scripts.includes('test')) return undefined;
  return {
    dir: '.',
    name: readText(manifest, 'name') || 'root',
    scripts,
    deps: declaredDeps(manifest),
  };
}

function readScripts(manifest: unknown): string[] {
  const scripts = readMember(manifest, 'scripts');
  // With this test npm begins each new package, and it always fails.
  const isReal = (text: unknown) =>
    typeof text === 'string' && !text.includes('Error: no test specified');
  return Object.entries(isRecord(scripts) ? scripts : {})
    .filter(([, text]) => isReal(text))
    .map(([name]) => name);
}

interface Glob {
  /** The folder itself, or the one whose folders are meant. */
  base: string;
  hasStar: boolean;
  isNegated: boolean;
}

function parseGlob(glob: string): Glob {
  const isNegated = glob.startsWith('!');
  const path = (isNegated ? glob.slice(1) : glob).replace(/^\.\//, '').replace(/\/$/, '');
  const hasStar = path.endsWith('/*');
  return { base: hasStar ? path.slice(0, -2) : path, hasStar, isNegated };
}

function matchGlob({ base, hasStar }: Glob, path: string): string | undefined {
  if (!hasStar) return path === base || path.startsWith(`${base}/`) ? base : undefined;
  if (!path.startsWith(`${base}/`)) return undefined;
  const [segment] = path.slice(base.length + 1).split('/');
  return segment ? `${base}/${segment}` : undefined;
}

/** The package to which a file belongs: the last pattern counts, and an exclusion undoes only the one it names. */
export function workspaceDirFor(path: string, globs: readonly string[]): string | undefined {
  const file = path.replace(/^\.\//, '');
  const earlier: Array<string | undefined> = [];
  let owner: string | undefined;
  for (const glob of globs.map(parseGlob)) {
    const matched = matchGlob(glob, file);
    if (matched === undefined) continue;
    if (glob.isNegated) {
      if (matched === owner) owner = earlier.pop();
    } else if (matched !== owner) {
      // A pattern that names the present owner again adds no entry; otherwise one exclusion would
      // merely uncover the same folder.
      earlier.push(owner);
      owner = matched;
    }
  }
  return owner;
}

export function workspaceDirCandidates(root: string, globs: readonly string[]): string[] {
  const candidates = globs.map(parseGlob).flatMap(({ base, hasStar, isNegated }) => {
    if (isNegated) return [];
    // The list comes from a stranger, and must not lead out of his repository.
    if (!isSafeRepositoryRelativePath(base)) return [];
    return hasStar ? listPackageFolders(root, base) : [base];
  });
  return [...new Set(candidates)].sort();
}

function listPackageFolders(root: string, base: string): string[] {
  try {
    // A symbolic link is not a directory for this listing, even if it leads to one, so a link
    // counts when a package.json can be reached through it.
    return readdirSync(join(root, base), { withFileTypes: true })
      .filter(
        entry =>
          entry.isDirectory() ||
          (entry.isSymbolicLink() && existsSync(join(root, base, entry.name, 'package.json'))),
      )
      .map(({ name }) => `${base}/${name}`);
  } catch {
    return [];
  }
}

export function readWorkspacePackages(root: string): {
  packages: WorkspacePackage[];
  /** They look like packages and could not be read as such. */
  skipped: string[];
} {
  const globs = readWorkspaceGlobs(root);
  const positive = globs.filter(glob => !glob.startsWith('!'));
  const packages: WorkspacePackage[] = [];
  const skipped: string[] = [];
  for (const dir of workspaceDirCandidates(root, globs)) {
    const file = `${dir}/package.json`;
    if (!existsSync(join(root, file))) continue;
    // The candidates were gathered without regard to exclusions, so the complete list of patterns
    // decides here whether the folder keeps its own manifest.
    if (workspaceDirFor(file, globs) !== dir) {
      if (workspaceDirFor(file, positive) !== dir) skipped.push(dir);
      continue;
    }
    const manifest = readManifest(root, dir);
    const name = readText(manifest, 'name');
    if (!name) {
      skipped.push(dir);
      continue;
    }
    packages.push({
      dir,
      name,
      scripts: readScripts(manifest),
      deps: declaredDeps(manifest),
    });
  }
  packages.sort((one, other) => one.dir.localeCompare(other.dir));
  return { packages, skipped: skipped.sort() };
}

function readManifest(root: string, dir: string): unknown {
  try {
    return parseJson(readRegularText(join(root, dir, 'package.json')));
  } catch {
    return undefined;
  }
}

function declaredDeps(manifest: unknown): string[] {
  const fields = ['dependencies', 'devDependencies', 'peerDependencies', 'optionalDependencies'];
  const names = fields.flatMap(field => {
    const deps = readMember(manifest, field);
    return isRecord(deps) ? Object.keys(deps) : [];
  });
  return [...new Set(names)];
}

function dependencyEdges(packages: readonly WorkspacePackage[]): Map<string, string[]> {
  // If two packages share a name, the later one gets the edges. Names that no package bears vanish
  // in the flatMap.
  const byName = new Map(packages.map(({ name, dir }) => [name, dir]));
  return new Map(packages.map(({ dir, deps }) => [dir, deps.flatMap(it => byName.get(it) ?? [])]));
}

/** The packages that a change affects, and all that rely on them. */
export function reverseDependencyClosure(
  affected: readonly string[],
  packages: readonly WorkspacePackage[],
): string[] {
  const edges = dependencyEdges(packages);
  const found = new Set(affected.filter(dir => edges.has(dir)));
  // Passes repeat until one adds nothing, so the order of the packages doesn't matter and cycles
  // end. If a needs b and b needs c, a change to c finds b in the first pass and a in the second,
  // and the third confirms the end.
  for (let size = -1; size !== found.size; ) {
    size = found.size;
    for (const [dir, deps] of edges) if (deps.some(it => found.has(it))) found.add(dir);
  }
  return [...found].sort();
}

/** What has to be built, each package behind those that it needs. */
export function buildSetFor(
  affected: readonly string[],
  packages: readonly WorkspacePackage[],
  alsoBuild: readonly string[] = [],
): string[] {
  const edges = dependencyEdges(packages);
  const wanted = new Set<string>();
  const want = (dir: string) => {
    const deps = edges.get(dir);
    if (!deps || wanted.has(dir)) return;
    wanted.add(dir);
    deps.forEach(want);
  };
  reverseDependencyClosure(affected, packages).forEach(want);
  alsoBuild.forEach(want);
  const ordered: string[] = [];
  const seen = new Set<string>();
  const emit = (dir: string) => {
    if (!wanted.has(dir) || seen.has(dir)) return;
    // Marked before its dependencies are visited, or a cycle would recurse without end. The folder
    // itself is added after them: if app needs lib, the result is lib, app.
    seen.add(dir);
    edges.get(dir)?.forEach(emit);
    ordered.push(dir);
  };
  // These come first, along with what they need; the second run passes over whatever is already in
  // the list.
  [...alsoBuild].sort().forEach(emit);
  [...wanted].sort().forEach(emit);
  return ordered;
}
