/**
 * Which programs a repository's own settings start while the user only looks at it. A person who
 * hands over a folder with its `.git` hands over these, too. The files are read here: starting `git`
 * to ask would already run some of it.
 */
import { existsSync, lstatSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { takesCodeOf } from '../shell/commands/codeOfFolder.ts';
import { GIT_SUBCOMMANDS } from '../shell/commands/commandSafetyTables.ts';
import { getRealPath, isResolvedPathWithinDirectory } from '../utils/paths/paths.ts';
import { borrowsObjects, showsForeignFiles } from './foreignFiles.ts';
import { type GitSetting, parseGitConfig } from './gitConfigFile.ts';
import {
  findGitFolders,
  type GitFolder,
  getCommonFolder,
  readTextIfPossible,
  resolveNamed,
} from './gitFolders.ts';
import { listOwnFiles, rememberGitKeys } from './gitKeys.ts';
import { isKnownSetting } from './knownSettings.ts';
import { readIndexedFolders, readSubmodulePaths } from './submodulePaths.ts';

export interface RepositoryPrograms {
  /** Programs that show differences or check signatures. */
  showingChanges: boolean;
  /** Programs that look for changed files. */
  readingFiles: boolean;
  /** Programs that bring what a partial clone lacks, as soon as a command reads it. */
  fetchingObjects: boolean;
  /** A partial clone: commands that read it fetch from the address, and by the proxy, that it names. */
  lacksObjects: boolean;
  /** Who guesses how a commit or file begins sees those of another repository as well. */
  borrowsObjects: boolean;
}

/**
 * In a folder of strangers, `isForeign`, those programs of the user's own count as well that take code from
 * where git starts them.
 */
export function findRepositoryPrograms(directory: string, isForeign = false): RepositoryPrograms {
  try {
    const visited = new Set<string>();
    return mergeAll(
      findGitFolders(directory).map(folder => readFolder(folder, visited, isForeign)),
    );
  } catch (error) {
    log.debug(`The repository of ${directory} could not be read:`, error);
    return ANY;
  }
}

/**
 * Whether git may start anything for a repository that it would not for a fresh clone, also with
 * commands that change something.
 */
export function hasOwnPrograms(directory: string): boolean {
  const { borrowsObjects: _, ...programs } = findRepositoryPrograms(directory, true);
  if (Object.values(programs).includes(true)) return true;
  try {
    const folders = findGitFolders(directory);
    // Git works in submodules as well, also in those that are not checked out yet.
    const submodules = folders.flatMap(folder => [
      ...findSubmodules(folder, readSettings(folder) ?? []),
      ...listStoredSubmodules(getCommonFolder(folder.path)),
    ]);
    return (
      folders.some(folder => startsMoreThanClone(folder)) ||
      submodules.some(folder => startsMoreThanClone(folder, /^core\.worktree$/))
    );
  } catch (error) {
    log.debug(`The submodules of ${directory} could not be read:`, error);
    return true;
  }
}

/** Undefined are settings that can't be read. */
function isAsCloned(settings: readonly GitSetting[] | undefined, usual?: RegExp): boolean {
  const isUsual = (it: GitSetting) =>
    PLAIN_SETTING.test(it.name) || isLfsFilter(it) || usual?.test(it.name);
  return settings?.every(isUsual) === true;
}

function startsMoreThanClone(folder: GitFolder, usual?: RegExp): boolean {
  const settings = readSettings(folder);
  // The steps of a rebase that waits to go on may be commands.
  const isRebasing = existsSync(join(folder.path, 'rebase-merge'));
  if (!settings || isRebasing || !isAsCloned(settings, usual)) return true;
  const hooks = findHooks(folder, settings);
  return !hooks || hooks.some(hasOwnHook);
}

function hasOwnHook(hooks: string): boolean {
  if (!statSync(hooks, { throwIfNoEntry: false })?.isDirectory()) return false;
  return readdirSync(hooks).some(
    name =>
      !name.endsWith('.sample') && !LFS_HOOK.test(readTextIfPossible(join(hooks, name)) ?? ''),
  );
}

/** By their names, which may have several parts: `modules/libs/a`. */
function listStoredSubmodules(gitFolder: string): GitFolder[] {
  const listBelow = (folder: string): GitFolder[] => {
    if (!lstatSync(folder, { throwIfNoEntry: false })) return [];
    return readdirSync(folder, { withFileTypes: true }).flatMap(entry => {
      if (entry.isSymbolicLink()) throw new Error(`A link may lead anywhere: ${entry.name}`);
      const path = join(folder, entry.name);
      if (!entry.isDirectory()) return [];
      if (!lstatSync(join(path, 'HEAD'), { throwIfNoEntry: false })) return listBelow(path);
      return [{ path, workTree: path }, ...listStoredSubmodules(path)];
    });
  };
  return listBelow(join(gitFolder, 'modules'));
}

/** The same where hooks and filters are switched off, but not what brings commits from elsewhere. */
export function hasOwnSettings(directory: string): boolean {
  try {
    return findGitFolders(directory).some(folder => !isAsCloned(readSettings(folder)));
  } catch (error) {
    log.debug(`The repository of ${directory} could not be read:`, error);
    return true;
  }
}

/** Build servers check out with large file storage, which puts this into each clone. */
function isLfsFilter({ name, value }: GitSetting): boolean {
  if (name === 'filter.lfs.required') return true;
  return (
    /^filter\.lfs\.(?:clean|smudge|process)$/.test(name) &&
    /^git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?$/.test(value)
  );
}

const LFS_HOOK =
  /^#!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:echo|printf) >&2(?: "(?:[^"`$\\]|\\n)*")+; exit 2; \}\ngit lfs [a-z-]+ "\$@"\n?$/;

/** What git itself writes, and what says nothing of programs or servers. */
const PLAIN_SETTING =
  /^(?:core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|longpaths|sparsecheckout\w*)|(?:remote\..*\.(?:url|fetch|tagopt)|branch\..*|submodule\..*\.(?:url|active)|submodule\.active|user\.(?:name|email)|pull\..*|push\..*|color\..*|extensions\..*|http\..*\.extraheader|lfs\.repositoryformatversion|gc\.auto))$/s;

function mergeAll(all: readonly RepositoryPrograms[]): RepositoryPrograms {
  return {
    showingChanges: all.some(programs => programs.showingChanges),
    readingFiles: all.some(programs => programs.readingFiles),
    fetchingObjects: all.some(programs => programs.fetchingObjects),
    lacksObjects: all.some(programs => programs.lacksObjects),
    borrowsObjects: all.some(programs => programs.borrowsObjects),
  };
}

/** Also for a repository that would show what lies elsewhere. */
const ANY: RepositoryPrograms = {
  showingChanges: true,
  readingFiles: true,
  fetchingObjects: true,
  lacksObjects: true,
  borrowsObjects: true,
};

/**
 * Links in the place of folders that have files in the index. By itself git lists nothing behind a link,
 * but it opens what is listed, and the index may have come with the folder. Nothing when only git knows.
 */
export function findPassedLinks(directory: string): string[] | undefined {
  const visited = new Set<string>();
  const visit = (folder: GitFolder): string[] => {
    if (visited.has(folder.path)) return [];
    visited.add(folder.path);
    const settings = readSettings(folder) ?? [];
    const folders = [...readIndexedFolders(folder.path, usesLongIds(folder))];
    const links = findWorkTrees(folder, settings)
      .flatMap(workTree => folders.map(name => join(workTree, name)))
      .filter(path => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink());
    return [...links, ...findSubmodules(folder, settings).flatMap(visit)];
  };
  try {
    return findGitFolders(directory).flatMap(visit);
  } catch (error) {
    log.debug(`The index of ${directory} could not be read:`, error);
    return undefined;
  }
}

/**
 * Whether the file belongs to a repository's own settings and hooks, wherever that keeps them: beside
 * `.git` there are folders such as `.bare`, and hooks that are checked in.
 */
export function steersRepository(file: string): boolean {
  const places = findSteeringPlaces(file);
  return places?.some(place => isResolvedPathWithinDirectory(file, getRealPath(place))) ?? true;
}

/** Where the repositories around a file keep their settings and hooks. Nothing when that can't be known. */
export function findSteeringPlaces(file: string): string[] | undefined {
  try {
    const places: string[] = [];
    for (const folder of findGitFolders(dirname(file))) {
      const settings = readSettings(folder);
      const hooks = settings && findHooks(folder, settings);
      if (!hooks) return undefined;
      places.push(folder.path, getCommonFolder(folder.path), ...hooks);
    }
    return places;
  } catch (error) {
    log.debug(`The repository of ${file} could not be read:`, error);
    return undefined;
  }
}

function readFolder(
  folder: GitFolder,
  visited: Set<string>,
  isForeign: boolean,
): RepositoryPrograms {
  if (visited.has(folder.path)) return mergeAll([]);
  visited.add(folder.path);
  const local = readSettings(folder);
  if (!local?.every(({ name }) => isKnownSetting(name))) return ANY;
  if (showsForeignFiles(folder, local, isForeign)) return ANY;
  const settings = [...local, ...readOwnSettings(isForeign ? folder.workTree : undefined)];
  const has = (pattern: RegExp) => settings.some(({ name }) => pattern.test(name));
  const hooks = findHooks(folder, settings);
  // On Windows, a hook may be a program of that kind.
  const hasHook = (name: string) =>
    !hooks || hooks.some(place => ['', '.exe'].some(end => existsSync(join(place, name + end))));
  const startsAnything = settings.some(mayStartAnything);
  const own: RepositoryPrograms = {
    // Where submodules have changed, `git log -p` looks at the files as well. Of a signature, the
    // program that checks it may ask the signer's servers.
    showingChanges:
      startsAnything ||
      has(SHOWING_CHANGES) ||
      settings.some(it => isWatchingFiles(it) || /%[-+ ]?G/.test(it.value)),
    // `git status` keeps what it found, and tells this hook.
    readingFiles: startsAnything || settings.some(isReadingFiles) || hasHook('post-index-change'),
    fetchingObjects:
      startsAnything || (has(PARTIAL_CLONE) && (has(TRANSPORT_PROGRAM) || hasHook('pre-auto-gc'))),
    lacksObjects: has(PARTIAL_CLONE),
    borrowsObjects: borrowsObjects(folder),
  };
  // Git looks into submodules as well, and there each has its own settings.
  const inner = mergeAll(
    findSubmodules(folder, settings).map(submodule => readFolder(submodule, visited, isForeign)),
  );
  // `git status` may sum up what was committed there, and check who has signed it.
  const readingFiles = inner.readingFiles || inner.showingChanges;
  return mergeAll([own, { ...inner, readingFiles }]);
}

function findSubmodules(folder: GitFolder, settings: readonly GitSetting[]): GitFolder[] {
  const workTrees = findWorkTrees(folder, settings);
  const { submodules, closedFolders } = readSubmodulePaths(folder.path, usesLongIds(folder));
  const findAll = (paths: readonly string[]) =>
    paths.flatMap(path => workTrees.map(workTree => join(workTree, path)));
  return [
    ...findAll(submodules).filter(path => existsSync(join(path, '.git'))),
    // As soon as such a folder is there, git looks at all that belongs in it.
    ...findAll(closedFolders).filter(existsSync).flatMap(findRepositoriesBelow),
  ].flatMap(findGitFolders);
}

/** Fails where there is too much to look through. */
function findRepositoriesBelow(top: string): string[] {
  const folders = [top];
  for (const folder of folders) {
    const entries = readdirSync(folder, { withFileTypes: true }).filter(it => it.isDirectory());
    folders.push(...entries.map(({ name }) => join(folder, name)));
    if (folders.length > MAX_FOLDERS) throw new Error(`${top} has too many folders.`);
  }
  return folders.filter(folder => existsSync(join(folder, '.git')));
}

const MAX_FOLDERS = 10_000;

/** Nothing when git would refuse them. */
function readSettings({ path }: GitFolder): GitSetting[] | undefined {
  const files = [join(getCommonFolder(path), 'config'), join(path, 'config.worktree')];
  const settings = files.map(file => readSettingsFile(file));
  return settings.every(it => it !== undefined) ? settings.flat() : undefined;
}

/** What the user's own names for commands stand for, such as `push --force` for `pf`, by these names in lower case. */
export function readGitAliases(directory: string): ReadonlyMap<string, string> {
  const own = listOwnFiles().map(file => readSettingsFile(file));
  const settings = [...own, ...findGitFolders(directory).map(readSettings)];
  const aliases = settings
    .flatMap(it => it ?? [])
    .map(({ name, value }) => ({
      name: /^alias\.(.+?)(?:\.command)?$/s.exec(name)?.[1],
      value,
    }));
  return new Map(aliases.flatMap(({ name, value }) => (name ? [[name, value] as const] : [])));
}

/** Whether the user has set up anything for which `isForeign` could make a difference. */
export function hasOwnDrivers(): boolean {
  return listOwnFiles().some(file =>
    readSettingsFile(file)?.some(({ name }) => NAMING_PROGRAM.test(name)),
  );
}

/**
 * Those settings of the user that name a program of whatever repository he works in, such as hooks in
 * `.githooks`. All others are programs of his own.
 */
function readOwnSettings(foreignFolder?: string): GitSetting[] {
  return listOwnFiles()
    .flatMap(file => readSettingsFile(file) ?? [])
    .filter(({ name, value }) =>
      name === 'core.hookspath'
        ? /^[^~%]/.test(value) && !isAbsolute(value)
        : NAMING_PROGRAM.test(name) &&
          (RELATIVE_PATH.test(value) ||
            (foreignFolder !== undefined && takesCodeOf(foreignFolder, value))),
    );
}

const NAMING_PROGRAM =
  /^(?:core\.fsmonitor|diff\.external|(?:diff|filter)\..*\.(?:command|textconv|clean|process)|gpg\.(?:.*\.)?program)$/s;
/** In `node scripts/show.js`, but not in `~/bin/show`, `$HOME/bin/show` or `C:/Program Files/show`. */
const RELATIVE_PATH = /^(?!["']?[a-z]:[\\/])(?:.*[\s"'])?[^\s"'/\\~$%:-][^\s"'/\\:]*\//is;

/** Git takes this from no included file. */
function usesLongIds({ path }: GitFolder): boolean {
  const text = readTextIfPossible(join(getCommonFolder(path), 'config')) ?? '';
  const formats = parseGitConfig(text)?.filter(({ name }) => name === 'extensions.objectformat');
  return formats?.at(-1)?.value === 'sha256';
}

/** With all that it includes, whatever the condition: build servers keep their sign-in in such a file. */
function readSettingsFile(file: string, depth = 0): GitSetting[] | undefined {
  const text = readTextIfPossible(file) ?? '';
  // The command that is judged may print them.
  rememberGitKeys(text);
  const parsed = parseGitConfig(text);
  if (!parsed) return undefined;
  const settings: GitSetting[] = [];
  for (const setting of parsed) {
    if (!/^include(?:if\..*)?\.path$/s.test(setting.name)) {
      settings.push(setting);
      continue;
    }
    const named = setting.value.replace(/^~(?=\/)/, homedir());
    if (depth >= MAX_INCLUDES || /^(?:~|%\(|:)/.test(named)) return undefined;
    const included = readSettingsFile(resolveNamed(dirname(file), named), depth + 1);
    if (!included) return undefined;
    settings.push(...included);
  }
  return settings;
}

/** Git gives up there, too. */
const MAX_INCLUDES = 10;

/** All that are named: of some settings only git knows whether they hold. */
function getValues(settings: readonly GitSetting[], name: string): string[] {
  return settings.filter(setting => setting.name === name).map(({ value }) => value);
}

function findWorkTrees(folder: GitFolder, settings: readonly GitSetting[]): string[] {
  const named = getValues(settings, 'core.worktree').map(path => resolveNamed(folder.path, path));
  return [...new Set([folder.workTree, ...named])];
}

/** Nothing when only git knows where they lie: in another user's home, or where it was installed. */
function findHooks(folder: GitFolder, settings: readonly GitSetting[]): string[] | undefined {
  const named = getValues([...settings, ...readOwnSettings()], 'core.hookspath');
  if (named.some(path => /^(?:~[^/]|%\(|:)/.test(path))) return undefined;
  const paths = named.map(path => path.replace(/^~(?=\/|$)/, homedir()));
  const places = findWorkTrees(folder, settings).flatMap(workTree =>
    paths.map(path => resolveNamed(workTree, path)),
  );
  return [join(getCommonFolder(folder.path), 'hooks'), ...places];
}

/** Newer versions sort by signature, and some lack a subcommand, so that an alias takes its place. */
function mayStartAnything({ name, value }: GitSetting): boolean {
  if (/^(?:branch|tag)\.sort$/.test(name)) return /signature/i.test(value);
  const [, alias = ''] = /^alias\.([^.]*)/.exec(name) ?? [];
  return GIT_SUBCOMMANDS.has(alias);
}

/**
 * Comparing merges anew starts the programs that merge, and submodules show their changes by programs
 * of their own, also those that only the history still has.
 */
const SHOWING_CHANGES =
  /^(?:diff\.(?:external|submodule)|diff\..*\.(?:command|textconv)|gpg\.(?:.*\.)?program|log\.(?:diffmerges|showsignature))$/s;

const PARTIAL_CLONE = /^(?:extensions\.partialclone|remote\..*\.(?:promisor|partialclonefilter))$/s;
const TRANSPORT_PROGRAM =
  /^(?:core\.(?:sshcommand|gitproxy|askpass|alternaterefscommand)|remote\..*\.(?:uploadpack|vcs)|protocol\..*|credential\..*)$/s;

function isReadingFiles(setting: GitSetting): boolean {
  // Large file storage puts its own filter into the settings of many repositories.
  const isForeignFilter =
    /^filter\..*\.(?:clean|process)$/s.test(setting.name) &&
    !/^git-lfs (?:clean|filter-process)(?: --skip)?(?: (?:-- )?%f)?$/.test(setting.value);
  return isForeignFilter || /^lfs\.extension\./.test(setting.name) || isWatchingFiles(setting);
}

/** Git takes too large a number for the name of a program. */
function isWatchingFiles({ name, value }: GitSetting): boolean {
  return name === 'core.fsmonitor' && !/^(?:true|false|yes|no|on|off|\d{0,9})$/i.test(value);
}

const log = createDebugLogger('GIT');
