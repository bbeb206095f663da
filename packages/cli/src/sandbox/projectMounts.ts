/**
 * The agent in the container works on the project, but some of what it could write there would run outside
 * later: settings and hooks of `tarn` and of git, and whatever leads git to others.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isPathWithinDirectory } from '@tarn-code/core/config/storage/pathContainment';
import { parseGitConfig } from '@tarn-code/core/git/gitConfigFile';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readOnly, type SandboxMount, writable } from './sandboxMount.ts';

export function collectProjectMounts(project: string): SandboxMount[] {
  const settings = join(project, '.tarn');
  mkdirSync(settings, { recursive: true });
  return [
    writable(project),
    guarded(settings),
    ...guardPresent(project, SERVER_FILES),
    ...collectGitMounts(project),
  ];
}

/** They name programs that are started with the next session. */
export const SERVER_FILES = ['.mcp.json', '.lsp.json'];

function collectGitMounts(project: string): SandboxMount[] {
  const dotGit = join(project, '.git');
  const status = lstatSync(dotGit, { throwIfNoEntry: false });
  if (!status) return [];
  assertIsNoLink(dotGit);
  // The file of a worktree could name another repository.
  const own = status.isFile() ? [guarded(dotGit)] : [];
  const folder = findRepository(dotGit);
  if (folder === undefined) return own;
  assertIsNoLink(folder);
  mkdirSync(join(folder, 'hooks'), { recursive: true });
  for (const [name, content] of PLACEHOLDERS) {
    const path = join(folder, name);
    if (!lstatSync(path, { throwIfNoEntry: false })) writeFileSync(path, content);
  }
  return [
    ...own,
    // A mount of its own can't be moved away, and another folder put in its place.
    writable(folder),
    ...guardPresent(folder, ['hooks', 'modules', ...PLACEHOLDERS.keys()]),
    ...guardWorktrees(join(folder, 'worktrees')),
    ...findNamedPlaces(folder, project).map(guarded),
  ];
}

/**
 * Git takes its settings from these files, or from where they say. Where there are none, those that say
 * nothing new keep the place.
 */
const PLACEHOLDERS: ReadonlyMap<string, string> = new Map([
  ['config', ''],
  ['config.worktree', ''],
  ['commondir', '.\n'],
]);

/** Once no container needs them any more. */
export function removePlaceholders(project: string): void {
  try {
    // Only an empty folder can go this way.
    rmdirSync(join(project, '.tarn'));
  } catch {
    // The project has settings.
  }
  const folder = findRepository(join(project, '.git'));
  if (folder === undefined) return;
  for (const [name, content] of PLACEHOLDERS) {
    const path = join(folder, name);
    const isFile = lstatSync(path, { throwIfNoEntry: false })?.isFile();
    if (isFile && readRegularText(path) === content) rmSync(path);
  }
}

/** Nothing for a link, which may have been made in the sandbox and lead anywhere. */
function findRepository(dotGit: string): string | undefined {
  const status = lstatSync(dotGit, { throwIfNoEntry: false });
  if (status?.isFile()) return findRepositoryOfWorktree(dotGit);
  return status?.isDirectory() ? dotGit : undefined;
}

function guardWorktrees(worktrees: string): SandboxMount[] {
  if (!lstatSync(worktrees, { throwIfNoEntry: false })) return [];
  assertIsNoLink(worktrees);
  return readdirSync(worktrees).flatMap(name =>
    guardPresent(join(worktrees, name), PLACEHOLDERS.keys()),
  );
}

/** Hooks and further settings that the repository keeps among the files of the project. */
function findNamedPlaces(gitFolder: string, project: string): string[] {
  const settings = parseGitConfig(readRegularText(join(gitFolder, 'config'))) ?? [];
  const places = settings.flatMap(({ name, value }) => {
    if (/^include(?:if\..*)?\.path$/s.test(name)) return [resolve(gitFolder, value)];
    if (name !== 'core.hookspath') return [];
    const folder = resolve(project, value);
    // Husky's hooks lie above the folder that git knows.
    return [basename(folder) === '_' ? dirname(folder) : folder];
  });
  return places.filter(
    path => path !== project && existsSync(path) && isPathWithinDirectory(path, project),
  );
}

/**
 * In a worktree a file tells where the repository lies. A hostile project may have made it up, to open
 * another folder: the repository has to name the worktree, too.
 */
function findRepositoryOfWorktree(dotGit: string): string | undefined {
  const target = /^gitdir: (.+)$/m.exec(readRegularText(dotGit))?.[1];
  if (!target) return undefined;
  const entry = resolve(dirname(dotGit), target.trim());
  const worktrees = dirname(entry);
  const answer = join(entry, 'gitdir');
  if (basename(worktrees) !== 'worktrees' || !existsSync(answer)) return undefined;
  return resolve(entry, readRegularText(answer).trim()) === dotGit ? dirname(worktrees) : undefined;
}

function guardPresent(folder: string, names: Iterable<string>): SandboxMount[] {
  return [...names]
    .map(name => join(folder, name))
    .filter(path => lstatSync(path, { throwIfNoEntry: false }))
    .map(guarded);
}

function guarded(path: string): SandboxMount {
  assertIsNoLink(path);
  return readOnly(path);
}

/** What a link leads to would be opened, and the link itself could be replaced. */
function assertIsNoLink(path: string): void {
  if (!lstatSync(path).isSymbolicLink()) return;
  throw new FatalConfigError(`A sandbox can't protect ${path}, which is a link.`);
}
