/** Finds the repository that git would use from a folder, as git itself looks for it. */
import { stat } from 'node:fs/promises';
import { dirname, join, parse, resolve, sep } from 'node:path';
import { parseGitConfig } from '@tarn-code/core/git/gitConfigFile';
import { readTextIfPossible } from '@tarn-code/core/git/gitFolders';
import { EXTERNAL_TOOL_GUARD_MAX_DENIAL_REASON_CHARS } from '@tarn-code/core/permissions/toolGuardReasons';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { realpathNearestExistingAsync } from '@tarn-code/core/utils/paths/symlinks';
import { cutText } from '@tarn-code/core/utils/text/formatters';

export const OUTSIDE_TARGET_DENIAL_PREFIX =
  'This command would use a git repository outside of the workspace: ';
export const UNRESOLVED_TARGET_DENIAL_PREFIX =
  "It can't be told which git repository this command would use: ";

export interface GuardContext {
  /** The folder of the session, without links. */
  canonicalEffectiveCwd: string;
  /** The answers for folders that were looked at already. */
  known: Map<string, Refusal | undefined>;
}

export interface Refusal {
  allowed: false;
  reason: string;
}

export function refuseOutside(path: string): Refusal {
  return denyTarget(OUTSIDE_TARGET_DENIAL_PREFIX, path);
}

/** `target` is a path, or the words that name it. */
export function refuseUnresolved(target: string): Refusal {
  return denyTarget(UNRESOLVED_TARGET_DENIAL_PREFIX, target);
}

function denyTarget(prefix: string, path: string): Refusal {
  return { allowed: false, reason: prefix + sanitizeDenialPath(path, prefix) };
}

export function sanitizeDenialPath(path: string, prefix: string): string {
  const shown = path.replace(/[\0-\x1f\x7f-\x9f\u061c\u200e\u200f\u2028-\u202e\u2066-\u2069]/g, '');
  const budget = EXTERNAL_TOOL_GUARD_MAX_DENIAL_REASON_CHARS - prefix.length;
  return shown.length <= budget ? shown : `${cutText(shown, Math.max(1, budget - 1))}…`;
}

export async function denyOutsideDiscoveredRepository(
  startDirectory: string,
  context: GuardContext,
): Promise<Refusal | undefined> {
  const { known } = context;
  if (!known.has(startDirectory)) {
    known.set(startDirectory, await judgeFolder(startDirectory, context));
  }
  return known.get(startDirectory);
}

async function judgeFolder(
  startDirectory: string,
  { canonicalEffectiveCwd }: GuardContext,
): Promise<Refusal | undefined> {
  const start = await realpathNearestExistingAsync(startDirectory);
  try {
    const found = await resolveDiscoveredRepository(start, canonicalEffectiveCwd);
    const repository = found && (await realpathNearestExistingAsync(found));
    if (!repository || isWithinRoot(repository, canonicalEffectiveCwd)) return undefined;
    return refuseOutside(repository);
  } catch {
    return refuseUnresolved(start);
  }
}

const MAX_FOLDERS = 64;

export async function resolveDiscoveredRepository(
  startDirectory: string,
  boundary: string,
): Promise<string | undefined> {
  let folder = startDirectory;
  for (let count = 0; count < MAX_FOLDERS; count++) {
    const entry = join(folder, '.git');
    if (await exists(entry))
      return resolveGitDirRepository(await realpathNearestExistingAsync(entry));
    // Without a working tree, too.
    if (await isBareRepository(folder)) return resolveGitDirRepository(folder);
    if (folder === boundary || dirname(folder) === folder) return undefined;
    folder = dirname(folder);
  }
  throw new Error('repository search given up');
}

async function isBareRepository(folder: string): Promise<boolean> {
  const parts = ['HEAD', 'objects', 'refs'].map(name => exists(join(folder, name)));
  return (await Promise.all(parts)).every(Boolean);
}

const MAX_PATHS = 3;

/** The folder to which a git directory belongs. Fails for a missing path. */
export async function resolveGitDirRepository(gitDirectory: string): Promise<string> {
  let path = gitDirectory;
  for (let count = 0; count < MAX_PATHS; count++) {
    if (!(await stat(path)).isFile()) return await findOwner(path);
    const [firstLine = ''] = readRegularText(path).split('\n', 1);
    const target = /^gitdir:\s*(\S.*)$/.exec(firstLine.trimEnd())?.[1];
    if (target === undefined) throw new Error('unrecognized gitfile');
    path = await realpathNearestExistingAsync(resolve(dirname(path), target));
  }
  throw new Error('gitdir indirection too deep');
}

async function findOwner(gitDirectory: string): Promise<string> {
  const workTree = readWorkTree(gitDirectory);
  if (workTree) return resolve(gitDirectory, workTree);
  if (/[\\/]\.git$/.test(gitDirectory)) return dirname(gitDirectory);
  if (!LINKED_WORKTREE.test(gitDirectory)) return gitDirectory;
  const worktreeFile = readRegularText(join(gitDirectory, 'gitdir')).trim();
  if (!worktreeFile) throw new Error('empty worktree gitdir file');
  return dirname(resolve(gitDirectory, worktreeFile));
}

const LINKED_WORKTREE = /$(?<=\.git[\\/](?:modules[\\/].+[\\/])?worktrees[\\/][^\\/]+)/;

/** The settings of a submodule name its folder. In any other repository they may do so, too. */
function readWorkTree(gitDirectory: string): string | undefined {
  const text = readTextIfPossible(join(gitDirectory, 'config'));
  const settings = text === undefined ? [] : parseGitConfig(text);
  if (!settings) throw new Error('unreadable settings of a repository');
  return settings.findLast(({ name }) => name === 'core.worktree')?.value;
}

/** Where a program gets to that follows each link on the way; the last steps need not exist. */
export async function resolvePhysicalPath(base: string, target: string): Promise<string> {
  const { root } = parse(target);
  const separators = sep === '\\' ? /[\\/]/ : /\//;
  let current = await realpathNearestExistingAsync(root ? resolve(base, root) : base);
  let isThere = await isOpen(current);
  for (const segment of target.slice(root.length).split(separators)) {
    if (segment === '' || segment === '.') continue;
    if (segment === '..') {
      current = dirname(current);
      isThere ||= await isOpen(current);
      continue;
    }
    current = join(current, segment);
    // Below what does not exist there are no links.
    if (!isThere) continue;
    current = await realpathNearestExistingAsync(current);
    isThere = await isOpen(current);
  }
  return current;
}

/** What may not be looked at is as good as missing to a shell that wants to go there. */
function isOpen(path: string): Promise<boolean> {
  return exists(path).catch(() => false);
}

export async function exists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return false;
    // What may not be looked at may well be there.
    throw error;
  }
}
