import { accessSync, constants, existsSync, lstatSync, statSync } from 'node:fs';
import { basename, dirname, join, parse, resolve, sep } from 'node:path';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { readEntryStatus, readFileStatus } from '../utils/files/fileStatus.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { leadsToOtherComputer } from '../utils/paths/otherComputers.ts';
import { getRealPath } from '../utils/paths/paths.ts';

export interface GitFolder {
  /** Holds `HEAD`. */
  path: string;
  /** What the settings call the work tree by default. */
  workTree: string;
}

/**
 * Where git may find the settings for a directory: mostly one folder. Like git it looks upwards, and
 * takes any folder that looks like the inside of a repository for one, also a checked-in folder. One
 * that git might find broken and pass over counts together with the next.
 */
export function findGitFolders(directory: string): GitFolder[] {
  const found: GitFolder[] = [];
  // Behind a link, that begins where the link leads.
  for (let workTree = resolve(getRealPath(directory)); ; workTree = dirname(workTree)) {
    for (const path of [followGitFile(join(workTree, '.git')), workTree]) {
      if (!readEntryStatus(join(path, 'HEAD'))) continue;
      found.push({ path, workTree });
      if (isIntact(path)) return found;
    }
    if (workTree === dirname(workTree)) return found;
  }
}

/** The nearest folder at or above this one that holds a ".git" entry. */
export function findGitRoot(directory: string): string | undefined {
  return findFolderAbove(directory, folder => existsSync(join(folder, '.git')));
}

/** The nearest folder at or above this one that is what is looked for. */
export function findFolderAbove(
  directory: string,
  isMeant: (folder: string) => boolean,
): string | undefined {
  let folder = resolve(directory);
  // A model may name a path of a million folders. No system has one as long as this.
  if (folder.length > MAX_PATH) folder = dirname(folder.slice(0, MAX_PATH));
  for (; ; folder = dirname(folder)) {
    if (isMeant(folder)) return folder;
    if (folder === dirname(folder)) return undefined;
  }
}

const MAX_PATH = process.platform === 'win32' ? 32_767 : 4_096;

/** The checkout that was cloned, for a folder in it or in one of its worktrees. */
export function findMainCheckout(directory: string): string | undefined {
  const root = findGitRoot(directory);
  const gitFolder = root && resolveGitDirFromRoot(root);
  if (!gitFolder) return undefined;
  const common = getCommonFolder(gitFolder);
  return basename(common) === '.git' ? dirname(common) : root;
}

/** Where git keeps what belongs to this working tree alone: its HEAD, its index. */
export function resolveGitDirFromRoot(root: string): string | undefined {
  const entry = join(root, '.git');
  try {
    const stats = statSync(entry);
    if (stats.isDirectory()) return entry;
    const folder = stats.isFile() && followGitFile(entry);
    return folder && folder !== entry ? folder : undefined;
  } catch {
    return undefined;
  }
}

/** Worktrees share one folder with settings, hooks and objects. */
export function getCommonFolder(gitFolder: string): string {
  const common = readTextIfPossible(join(gitFolder, 'commondir'));
  return common === undefined ? gitFolder : resolveNamed(gitFolder, withoutLineEnd(common));
}

/**
 * Fails for a path that the text could not hold, since git would still find it. Some versions read a
 * tab as a blank.
 */
export function resolveNamed(folder: string, path: string): string {
  if (/[\0\t\r\uFFFD]/.test(path)) throw new Error(`A path in ${folder} is no plain text.`);
  const { root } = parse(path);
  const names = path.slice(root.length).split(sep === '/' ? '/' : /[\\/]/);
  // Behind a link, `..` leads elsewhere.
  const enter = (place: string, name: string) =>
    resolve(name === '..' ? getRealPath(place) : place, name);
  return names.reduce(enter, resolve(folder, root));
}

/** Fails for what is no file, and for too large a one, since git might still read it. */
export function readTextIfPossible(file: string): string | undefined {
  try {
    return readRegularText(file);
  } catch (error) {
    if (hasErrorCode(error, 'EINVAL', 'EFBIG')) throw error;
    return undefined;
  }
}

function withoutLineEnd(text: string): string {
  return text.replace(/(?<![\r\n])[\r\n]+$/, '');
}

/** In worktrees and submodules `.git` is a file that names the folder. */
function followGitFile(path: string): string {
  if (!readFileStatus(path)?.isFile()) return path;
  const target = /^gitdir: (.*)/s.exec(withoutLineEnd(readTextIfPossible(path) ?? ''))?.[1];
  if (!target) return path;
  const folder = resolveNamed(dirname(path), target);
  if (leadsToOtherComputer(folder, path)) throw new Error(`${path} names another computer.`);
  return folder;
}

function isIntact(gitFolder: string): boolean {
  const common = getCommonFolder(gitFolder);
  try {
    for (const name of ['objects', 'refs']) accessSync(join(common, name), constants.X_OK);
  } catch {
    return false;
  }
  const head = join(gitFolder, 'HEAD');
  // Git follows no link there, but reads what it names.
  return !lstatSync(head).isSymbolicLink() && PLAIN_HEAD.test(readTextIfPossible(head) ?? '');
}

const PLAIN_HEAD = /^(?:ref: refs\/\S+|[\da-f]{40}|[\da-f]{64})\n?$/;
