/**
 * Which programs a repository's own settings start while the user only looks at it. A person who
 * hands over a folder with its `.git` hands over these, too. The files are read here: starting `git`
 * to ask would already run some of it.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { showsForeignFiles } from './foreignFiles.ts';
import { type GitSetting, parseGitConfig } from './gitConfigFile.ts';
import {
  findGitFolders,
  type GitFolder,
  getCommonFolder,
  readTextIfPossible,
  resolveNamed,
} from './gitFolders.ts';
import { rememberGitKeys } from './gitKeys.ts';
import { readSubmodulePaths } from './submodulePaths.ts';

export interface RepositoryPrograms {
  /** Programs that show differences or check signatures. */
  showingChanges: boolean;
  /** Programs that look for changed files. */
  readingFiles: boolean;
  /** Programs that bring what a partial clone lacks, as soon as a command reads it. */
  fetchingObjects: boolean;
  /** A partial clone: commands that read it fetch from the address, and by the proxy, that it names. */
  lacksObjects: boolean;
}

export function findRepositoryPrograms(directory: string): RepositoryPrograms {
  try {
    return mergeAll(findGitFolders(directory).map(folder => readFolder(folder, new Set())));
  } catch (error) {
    log.debug(`The repository of ${directory} could not be read:`, error);
    return ANY;
  }
}

function mergeAll(all: readonly RepositoryPrograms[]): RepositoryPrograms {
  return {
    showingChanges: all.some(programs => programs.showingChanges),
    readingFiles: all.some(programs => programs.readingFiles),
    fetchingObjects: all.some(programs => programs.fetchingObjects),
    lacksObjects: all.some(programs => programs.lacksObjects),
  };
}

/** Also for a repository that would show what lies elsewhere. */
const ANY: RepositoryPrograms = {
  showingChanges: true,
  readingFiles: true,
  fetchingObjects: true,
  lacksObjects: true,
};

function readFolder(folder: GitFolder, visited: Set<string>): RepositoryPrograms {
  if (visited.has(folder.path)) return mergeAll([]);
  visited.add(folder.path);
  const commonFolder = getCommonFolder(folder.path);
  const settings: GitSetting[] = [];
  for (const file of [join(commonFolder, 'config'), join(folder.path, 'config.worktree')]) {
    const text = readTextIfPossible(file) ?? '';
    // The command that is judged may print them.
    rememberGitKeys(text);
    const parsed = parseGitConfig(text);
    if (!parsed) return ANY;
    settings.push(...parsed);
  }
  if (showsForeignFiles(folder, settings)) return ANY;
  const getValue = (name: string) => settings.findLast(setting => setting.name === name)?.value;
  const has = (pattern: RegExp) => settings.some(({ name }) => pattern.test(name));

  const named = getValue('core.worktree');
  const workTree = named === undefined ? folder.workTree : resolveNamed(folder.path, named);
  const hooksPath = getValue('core.hookspath');
  const hasHook = (name: string) =>
    hooksPath === undefined
      ? existsSync(join(commonFolder, 'hooks', name))
      : isInNamedFolder(workTree, hooksPath, name);
  const own: RepositoryPrograms = {
    showingChanges: has(SHOWING_CHANGES),
    // `git status` keeps what it found, and tells this hook.
    readingFiles: settings.some(isReadingFiles) || hasHook('post-index-change'),
    fetchingObjects:
      has(INCLUDE) || (has(PARTIAL_CLONE) && (has(TRANSPORT_PROGRAM) || hasHook('pre-auto-gc'))),
    lacksObjects: has(PARTIAL_CLONE),
  };
  // Git looks into submodules as well, and there each has its own settings.
  const usesLongIds = getValue('extensions.objectformat') === 'sha256';
  const submodules = readSubmodulePaths(folder.path, usesLongIds)
    .map(path => join(workTree, path))
    .filter(path => existsSync(join(path, '.git')))
    .flatMap(findGitFolders);
  return mergeAll([own, ...submodules.map(submodule => readFolder(submodule, visited))]);
}

function isInNamedFolder(workTree: string, folder: string, name: string): boolean {
  // Another user's home, or where git was installed.
  if (/^(?:~[^/]|%\()/.test(folder)) return true;
  return existsSync(join(resolveNamed(workTree, folder.replace(/^~(?=\/|$)/, homedir())), name));
}

/** An include may hold any of the others. */
const INCLUDE = /^include(?:if)?\./;

/** Comparing merges anew starts the programs that merge. */
const SHOWING_CHANGES =
  /^(?:diff\.external|diff\..*\.(?:command|textconv)|gpg\.(?:.*\.)?program|log\.diffmerges|include(?:if)?\..*)$/s;

const PARTIAL_CLONE = /^(?:extensions\.partialclone|remote\..*\.(?:promisor|partialclonefilter))$/s;
const TRANSPORT_PROGRAM =
  /^(?:core\.(?:sshcommand|gitproxy|askpass|alternaterefscommand)|remote\..*\.(?:uploadpack|vcs)|protocol\..*|credential\..*)$/s;

function isReadingFiles({ name, value }: GitSetting): boolean {
  if (name === 'core.fsmonitor') return !/^(?:true|false|yes|no|on|off|\d*)$/i.test(value);
  // Large file storage puts its own filter into the settings of many repositories.
  if (/^filter\..*\.(?:clean|process)$/s.test(name)) return !/^git-lfs [\w -]+(?:%f)?$/.test(value);
  return INCLUDE.test(name);
}

const log = createDebugLogger('GIT');
