/**
 * Where the memories lie: those of the user and of each project in a folder of their own outside of
 * all projects, those of the team in its repository.
 */
import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { getHomeDir, TARN_DIR } from '../../config/storage/homeFolder.ts';
import { getProjectHash, Storage } from '../../config/storage/storage.ts';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';
import { isResolvedPathWithinDirectory, isSubpath } from '../../utils/paths/paths.ts';
import { writeStderrLine } from '../../utils/process/standardStreams.ts';
import { realpathOrResolved, resolveTrustedMemoryRoot } from './trustedRoots.ts';

export const MEMORY_INDEX_FILENAME = 'MEMORY.md';
export const PINNED_DIRNAME = 'pinned';

/** What counts as one project: a whole repository, or each folder in which a session works. */
export const MEMORY_PROJECT_SCOPES = ['git-root', 'workspace'] as const;
export type MemoryProjectScope = (typeof MEMORY_PROJECT_SCOPES)[number];

/**
 * Asked before a tool touches a file. All memories may be read unasked, and in those that belong to
 * the user alone the agent may write, too.
 */
export function judgeMemoryAccess(
  config: {
    isManagedMemoryAvailable(): boolean;
    getProjectRoot(): string;
    isTrustedFolder(): boolean | undefined;
  },
  path: string,
  access: 'read' | 'write',
): 'allow' | 'ask' {
  if (!config.isManagedMemoryAvailable()) return 'ask';
  const projectRoot = config.getProjectRoot();
  if (access === 'read') return isManagedMemoryPath(path, projectRoot) ? 'allow' : 'ask';
  // They are Markdown. Anything else there could be a program, or the settings of one.
  if (!/\.md$/i.test(path) || isPinned(path, projectRoot)) return 'ask';
  // What counts in all projects is not for a folder of strangers to say.
  const isOpen = config.isTrustedFolder() === true ? isAnyAutoMemPath : isAutoMemPath;
  return isOpen(path, projectRoot) ? 'allow' : 'ask';
}

/** These belong to the user. Letter case never counts: on some systems `Pinned` is the same folder. */
function isPinned(path: string, projectRoot: string): boolean {
  const target = toTarget(path)?.toLowerCase();
  const roots = [resolveAutoMemoryRoot(projectRoot), realpathOrResolved(getUserAutoMemoryRoot())];
  return (
    target !== undefined &&
    roots.some(root => isSubpath(join(root, PINNED_DIRNAME).toLowerCase(), target))
  );
}

/**
 * A user may keep the memory of a project inside of it. What lies there can then come with the
 * project, and so be somebody else's, or a link to a folder that has nothing to do with it.
 */
export function isForeignMemory(
  projectRoot: string,
  isTrusted: () => boolean | undefined,
): boolean {
  if (!isLocal()) return false;
  return isTrusted() === false || !isAutoMemPath(getAutoMemoryRoot(projectRoot), projectRoot);
}

/**
 * Within a repository of the user, a folder may hold the work of strangers. What they have the agent note would
 * be read in all of the repository.
 */
export function wouldNoteForOthers(
  projectRoot: string,
  readFolderTrust: (folder: string) => boolean | undefined,
): boolean {
  if (isLocal() || readProjectScope() === 'workspace') return false;
  const root = findGitRoot(projectRoot);
  return root !== undefined && root !== resolve(projectRoot) && readFolderTrust(root) === true;
}

// The folders

export function getMemoryBaseDir(): string {
  return Storage.getMemoriesDir();
}

/** Asked for at every permission check, so it is worked out once. */
export function getAutoMemoryRoot(projectRoot: string): string {
  const scope = readProjectScope();
  const place = isLocal() ? 'local' : getMemoryBaseDir();
  const key = [place, scope, projectRoot].join('\0');
  const known = projectRoots.get(key);
  if (known) return known;
  const root = isLocal()
    ? join(projectRoot, TARN_DIR, MEMORY_DIRNAME)
    : join(place, 'projects', getProjectKey(projectRoot, scope), MEMORY_DIRNAME);
  projectRoots.set(key, root);
  return root;
}

export function getUserAutoMemoryRoot(): string {
  return join(getMemoryBaseDir(), 'user');
}

export function getTeamAutoMemoryRoot(projectRoot: string): string {
  const known = teamRoots.get(projectRoot);
  if (known) return known;
  const root = join(
    findGitRoot(projectRoot) ?? resolve(projectRoot),
    TARN_DIR,
    TEAM_MEMORY_DIRNAME,
  );
  teamRoots.set(projectRoot, root);
  return root;
}

/** Links above this folder are the user's own affair; below it none may move the memory elsewhere. */
export function getAutoMemoryTrustedAnchor(projectRoot: string): string {
  return isLocal() ? projectRoot : getMemoryBaseDir();
}

/** The nearest folder upwards with a repository. In worktrees `.git` is a file. */
export function findGitRoot(start: string): string | undefined {
  for (let folder = resolve(start); ; folder = dirname(folder)) {
    if (existsSync(join(folder, '.git'))) return folder;
    if (folder === dirname(folder)) return undefined;
  }
}

const MEMORY_DIRNAME = 'memory';
const TEAM_MEMORY_DIRNAME = 'team-memory';

// The files of a root

export function getAutoMemoryIndexPath(projectRoot: string): string {
  return join(getAutoMemoryRoot(projectRoot), MEMORY_INDEX_FILENAME);
}

export function getUserAutoMemoryIndexPath(): string {
  return join(getUserAutoMemoryRoot(), MEMORY_INDEX_FILENAME);
}

export function getTeamAutoMemoryIndexPath(projectRoot: string): string {
  return join(getTeamAutoMemoryRoot(projectRoot), MEMORY_INDEX_FILENAME);
}

export function getAutoMemoryMetadataPath(projectRoot: string): string {
  return join(getAutoMemoryRoot(projectRoot), '.metadata.json');
}

export function getAutoMemoryExtractCursorPath(projectRoot: string): string {
  return join(getAutoMemoryRoot(projectRoot), '.extract-cursor.json');
}

export function getAutoMemoryConsolidationLockPath(projectRoot: string): string {
  return join(getAutoMemoryRoot(projectRoot), '.consolidation.lock');
}

// What lies in them. Links are followed: one that leads out of a root opens nothing.

/** The memory of the project. */
export function isAutoMemPath(path: string, projectRoot: string): boolean {
  return liesWithin(toTarget(path), resolveAutoMemoryRoot(projectRoot));
}

/** One of the two that belong to the user alone. */
export function isAnyAutoMemPath(path: string, projectRoot: string): boolean {
  return isUserOwned(toTarget(path), projectRoot);
}

export function isTeamAutoMemPath(path: string, projectRoot: string): boolean {
  return liesWithin(toTarget(path), resolveTeamMemoryRoot(projectRoot));
}

export function isManagedMemoryPath(
  path: string,
  projectRoot: string,
  baseDirectory = projectRoot,
): boolean {
  const target = toTarget(resolve(baseDirectory, path));
  return isUserOwned(target, projectRoot) || liesWithin(target, resolveTeamMemoryRoot(projectRoot));
}

function isUserOwned(target: string | undefined, projectRoot: string): boolean {
  return (
    liesWithin(target, resolveAutoMemoryRoot(projectRoot)) ||
    liesWithin(target, realpathOrResolved(getUserAutoMemoryRoot()))
  );
}

function resolveAutoMemoryRoot(projectRoot: string): string {
  const anchor = getAutoMemoryTrustedAnchor(projectRoot);
  return resolveTrustedMemoryRoot(getAutoMemoryRoot(projectRoot), anchor);
}

function resolveTeamMemoryRoot(projectRoot: string): string {
  const root = getTeamAutoMemoryRoot(projectRoot);
  return resolveTrustedMemoryRoot(root, dirname(dirname(root)));
}

/** Asked for each file that a tool touches, so it is found out once for all folders. */
function toTarget(path: string): string | undefined {
  return canonicalizePath(resolve(path));
}

function liesWithin(target: string | undefined, resolvedRoot: string): boolean {
  return target !== undefined && isResolvedPathWithinDirectory(target, resolvedRoot);
}

// What a project is

function isLocal(): boolean {
  return process.env['TARN_CODE_MEMORY_LOCAL'] === '1';
}

function getProjectKey(projectRoot: string, scope: MemoryProjectScope): string {
  const root = scope === 'workspace' ? undefined : findGitRoot(projectRoot);
  // A repository that holds the home folder, as people keep one for their settings, is not the
  // project of everything below it.
  const isHome = root !== undefined && isSubpath(root, getHomeDir());
  return getProjectHash(root && !isHome ? root : resolve(projectRoot));
}

function readProjectScope(): MemoryProjectScope {
  const raw = process.env['TARN_CODE_MEMORY_PROJECT_SCOPE'];
  const value = raw?.trim().toLowerCase() ?? '';
  const scope = MEMORY_PROJECT_SCOPES.find(it => it === value);
  if (!scope && value && !hasWarned) {
    hasWarned = true;
    writeStderrLine(
      `[tarn-code] Ignoring unrecognized TARN_CODE_MEMORY_PROJECT_SCOPE="${raw}"; falling back to "git-root". Expected "git-root" or "workspace".`,
    );
  }
  return scope ?? 'git-root';
}

const projectRoots = new Map<string, string>();
const teamRoots = new Map<string, string>();
let hasWarned = false;
