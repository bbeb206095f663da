/** How a repository that npm knows is installed, built and tested, as far as a change can affect it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import type { FileSection } from '../diff/planTypes.ts';
import {
  buildSetFor,
  readRootPackage,
  readWorkspaceGlobs,
  readWorkspacePackages,
  reverseDependencyClosure,
  type WorkspacePackage,
  workspaceDirFor,
} from './workspacePackages.ts';

export interface NpmScope {
  packages: readonly WorkspacePackage[];
  affected: string[];
  /** In the order in which they are built. */
  buildSet: string[];
  /** The affected packages, and those that rely on them. */
  testSet: string[];
}

/** Nothing for a repository of another package manager. */
export function scopeNpmRepository(
  root: string,
  changed: ReadonlyArray<Pick<FileSection, 'path' | 'kind'>>,
): NpmScope | undefined {
  const isOthers = OTHER_LOCK_FILES.some(name => existsSync(join(root, name)));
  if (isOthers || !existsSync(join(root, 'package.json'))) return undefined;
  const globs = readWorkspaceGlobs(root);
  const members = globs.length > 0 ? readWorkspacePackages(root).packages : [];
  const owners = new Set(changed.map(({ path }) => workspaceDirFor(path, globs)));
  const affected = members.map(({ dir }) => dir).filter(dir => owners.has(dir));
  const rootPackage = readRootPackage(root);
  const scope = {
    packages: rootPackage ? [...members, rootPackage] : members,
    affected,
    buildSet: buildSetFor(affected, members),
    testSet: reverseDependencyClosure(affected, members),
  };
  if (!rootPackage) return scope;
  // Code that belongs to no member concerns the scripts of the root, and so do members without their own.
  const isOutside = changed.some(
    ({ path, kind }) => isCode(kind) && workspaceDirFor(path, globs) === undefined,
  );
  const needsRoot = (script: 'build' | 'test', dirs: readonly string[]) =>
    isOutside || listCommands(scope, script, dirs).length === 0;
  return {
    ...scope,
    affected: isOutside || affected.length === 0 ? [...affected, '.'] : affected,
    buildSet: needsRoot('build', scope.buildSet) ? [...scope.buildSet, '.'] : scope.buildSet,
    testSet: needsRoot('test', scope.testSet) ? [...scope.testSet, '.'] : scope.testSet,
  };
}

function isCode(kind: FileSection['kind']): boolean {
  return kind === 'source' || kind === 'test';
}

const OTHER_LOCK_FILES = ['yarn.lock', 'pnpm-lock.yaml', 'bun.lock', 'bun.lockb', 'deno.lock'];

export function listCommands(
  { packages }: Pick<NpmScope, 'packages'>,
  script: 'build' | 'test',
  dirs: readonly string[],
): string[] {
  const byDir = new Map(packages.map(it => [it.dir, it]));
  return dirs
    .filter(dir => byDir.get(dir)?.scripts.includes(script))
    .map(dir => npmCommand(script, dir));
}

export function npmCommand(script: 'build' | 'test', dir: string): string {
  const command = script === 'test' ? 'npm test' : `npm run ${script}`;
  if (dir === '.') return command;
  // The name of a folder comes from the change.
  return `${command} --workspace ${/^[\w./@-]+$/.test(dir) ? dir : quoteForShell(dir)}`;
}

export function installCommand(root: string): string {
  const isLocked = ['package-lock.json', 'npm-shrinkwrap.json'].some(name =>
    existsSync(join(root, name)),
  );
  return `npm ${isLocked ? 'ci' : 'install'} --no-audit --no-fund`;
}

/** Npm writes this file last. */
export function isInstalled(root: string): boolean {
  return existsSync(join(root, 'node_modules/.package-lock.json'));
}
