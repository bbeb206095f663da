import { homedir } from 'node:os';
import { basename, delimiter, dirname, isAbsolute, resolve } from 'node:path';
import { findGitRoot } from '../../git/gitFolders.ts';
import { steersRepository } from '../../git/repositoryPrograms.ts';
import {
  getAllMemoryFilenames,
  LOCAL_CONTEXT_FILENAME,
} from '../../memory/contextFiles/contextFileNames.ts';
import { readFileStatus } from '../../utils/files/fileStatus.ts';
import { getRealPath } from '../../utils/paths/paths.ts';
import { canonicalizePath } from '../canonicalPaths.ts';
import { isNamedSteeringFile } from './steeringFiles.ts';

/**
 * Whether writing there changes what the agent is told, what it may do, or what others run by
 * themselves. No answer given in advance covers such a write.
 */
export function isAutoModeProtectedWritePath(path: string): boolean {
  return getAutoModeWritePathCandidates(path).some(
    candidate =>
      isProtectedByName(candidate) ||
      isSettingsOfUser(candidate) ||
      isProgramOfUser(candidate) ||
      hasOtherNames(candidate) ||
      steersRepository(candidate),
  );
}

/** What the path tells alone, without a look at the disk. */
export function isProtectedByName(path: string): boolean {
  const normalised = normalizePathForAutoModePattern(path);
  return (
    matchesConfiguredContextFile(normalised) ||
    matchesTarnHomeSurface(normalised) ||
    [...SELF_MODIFICATION_PATH_PATTERNS, ...PERSISTENCE_PATH_PATTERNS].some(pattern =>
      pattern.test(normalised),
    ) ||
    isNamedSteeringFile(path)
  );
}

/** As written, and without symbolic links. */
function getAutoModeWritePathCandidates(path: string): string[] {
  const real = canonicalizePath(path);
  return [...new Set([path, resolve(path), ...(real === undefined ? [] : [real])])];
}

/** `~/.vimrc`, `~/.npmrc`, `~/.tmux.conf`: most programs obey a file of that kind, and no project has one there. */
function isSettingsOfUser(path: string): boolean {
  return (
    basename(path).startsWith('.') && [homedir(), getRealPath(homedir())].includes(dirname(path))
  );
}

/** In `~/bin`, a file called `git` runs in every project. Projects may have programs of their own. */
function isProgramOfUser(path: string): boolean {
  const folder = dirname(path);
  const isFound = (process.env['PATH'] ?? '').split(delimiter).includes(folder);
  return isFound && findGitRoot(folder) === undefined;
}

/** One of them may be that of a settings file. Nothing tells where they are. */
function hasOtherNames(path: string): boolean {
  try {
    const status = readFileStatus(path);
    return status?.isFile() === true && status.nlink > 1;
  } catch {
    // The folder is closed to this user, but perhaps not to the program that writes.
    return true;
  }
}

/** Some systems ignore the case of file names. */
function normalizePathForAutoModePattern(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}

function matchesConfiguredContextFile(normalizedPath: string): boolean {
  return [...getAllMemoryFilenames(), LOCAL_CONTEXT_FILENAME]
    .map(name => normalizePathForAutoModePattern(name).replace(/^\/+|\/+$/g, ''))
    .some(name => name !== '' && `/${normalizedPath}`.endsWith(`/${name}`));
}

/**
 * Below `.tarn`, of a project or of the user, these hold work and steer nothing. All else does: what
 * the agent is told, what it may do, what it starts.
 */
const FOLDERS_OF_WORK = '(?:arena|memories|memory|team-memory|plans|scratch|tmp|worktrees)(?:/|$)';

/** What makes up the agent itself. The servers that the other files name are started by it. */
const SELF_MODIFICATION_PATH_PATTERNS: readonly RegExp[] = [
  new RegExp(`(?:^|/)\\.tarn(?:$|/(?!${FOLDERS_OF_WORK}))`),
  /(?:^|\/)\.(?:env|lsp\.json|mcp\.json)$/,
];

/** What other programs run or obey later on, without being asked. */
const PERSISTENCE_PATH_PATTERNS: readonly RegExp[] = [
  // Each kind of repository has settings in it that name programs: `.git/config`, `.hg/hgrc`.
  /(?:^|\/)\.(?:git|hg|jj|sl)(?:\/|$)/,
  // It makes a repository of any folder that has the rest.
  /(?:^|\/)head$/,
  /(?:^|\/)\.(?:gitconfig|gitmodules)$/,
  /(?:^|\/)\.(?:bashrc|bash_profile|bash_login|bash_logout|bash_aliases|profile|xprofile|zshrc|zshenv|zprofile|zlogin|zlogout)$/,
  /(?:^|\/)\.ssh(?:\/|$)/,
  /(?:^|\/)\.local\/bin\//,
  /(?:^|\/)(?:\.husky|\.config\/(?:fish|git))(?:\/|$)/,
  // An open editor follows its settings at once, and they name programs. A whole folder may bring them.
  /(?:^|\/)(?:\.vscode(?:\/(?:mcp|settings|tasks)\.json)?$|\.(?:helix|idea|zed)(?:\/|$)|[^/]+\.code-workspace$)/,
  // The next commit runs what these name, as it does with the scripts of `.husky`.
  /(?:^|\/)(?:\.pre-commit-config\.yaml|\.?lefthook(?:-local)?\.(?:jsonc?|toml|ya?ml))$/,
  // In the user's other terminals, `mise` runs these with the next prompt.
  /(?:^|\/)\.?mise(?:\/(?:config|conf\.d\/)[^/]*|(?:\.[^/]+)?)\.toml$/,
  // Other agents start what these name.
  /(?:^|\/)(?:\.cursor(?:\/(?:hooks|mcp)\.json)?|\.claude(?:\/settings[^/]*\.json)?)$/,
  // `rm *` would take it for an option.
  /(?:^|\/)-[^/]*$/,
  /\/(?:launchagents|launchdaemons|autostart|systemd|profile\.d|cron\.[a-z]+)\//,
];

function matchesTarnHomeSurface(normalizedPath: string): boolean {
  return getNormalizedTarnHomePrefixes().some(
    prefix =>
      normalizedPath === prefix ||
      (normalizedPath.startsWith(`${prefix}/`) &&
        !WORK_IN_HOME.test(normalizedPath.slice(prefix.length + 1))),
  );
}

const WORK_IN_HOME = new RegExp(`^${FOLDERS_OF_WORK}`);

let cachedPrefixes: { home: string; prefixes: string[] } | undefined;

/** The user's folder may have another name than the usual one. */
function getNormalizedTarnHomePrefixes(): readonly string[] {
  const home = process.env['TARN_HOME'];
  if (!home) return [];
  if (cachedPrefixes?.home === home) return cachedPrefixes.prefixes;
  const absolute = resolve(home);
  const forms = [absolute, isAbsolute(home) ? home : absolute, canonicalizePath(absolute)];
  const prefixes = forms
    .filter(form => form !== undefined)
    .map(form => normalizePathForAutoModePattern(form).replace(/(?<!\/)\/+$/, ''));
  cachedPrefixes = { home, prefixes: [...new Set(prefixes)] };
  return cachedPrefixes.prefixes;
}
