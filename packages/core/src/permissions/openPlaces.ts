import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { holdsHomeFolder, isHiddenInHome } from '../files/hiddenHomeFiles.ts';
import { type FolderOwner, isInOwnFolder } from '../files/ownFolders.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { findGitRoot } from '../git/gitFolders.ts';
import { findPassedLinks } from '../git/repositoryPrograms.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readFileStatus } from '../utils/files/fileStatus.ts';
import { isSubpath } from '../utils/paths/paths.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { someBelow } from './folderWalk.ts';
import { leadsToForeignTree } from './foreignTrees.ts';
import { isMisleading, isMisleadingPath, mayIndexMislead } from './misleadingNames.ts';
import type { ShellVirtualOp } from './shellOperations/extract.ts';
import { type FileFilter, passesFilter } from './shellOperations/fileFilters.ts';
import { expandPlaces, expandWildcards } from './wildcardExpansion.ts';

export interface PlaceOwner extends FolderOwner {
  getWorkspaceContext(): WorkspaceContext;
}

/**
 * The files that an operation would show although they belong neither to the workspace, nor to the
 * agent, nor to the system. `folder/**` stands for all below a folder, and nothing as a path for a
 * file that can't be known.
 */
export function findClosedFiles(
  config: PlaceOwner,
  operation: ShellVirtualOp,
): Array<string | undefined> {
  const { filePath, showsContent, cwdUnknown } = operation;
  const namesFrom = operation.namesFrom && expandPlaces(operation.namesFrom);
  if (operation.namesFrom && !namesFrom) return [undefined];
  if (!showsContent || filePath === undefined) return [];
  if (cwdUnknown && !namesFrom) return [undefined];
  const start = /^[^*?[]*(?=\/)/.exec(filePath)?.[0] || '/';
  // With `..` behind the name, or a dot right in front of `./name`, it leads elsewhere.
  if (namesFrom && !/^\/?\*(?!.*\/\.\.)/s.test(filePath.slice(start.length))) return [undefined];
  const expanded = expandWildcards(operation)?.map(it => it.filePath ?? filePath);
  const paths = namesFrom ? [start, ...namesFrom] : expanded;
  if (!paths || (expanded && operation.hasWildcards && expanded.some(isMisleadingPath))) {
    return [undefined];
  }
  // Git opens what it has listed, also where a link has taken the place of a folder.
  const listed = namesFrom?.[0] ?? filePath;
  const isFolder = readFileStatus(listed)?.isDirectory();
  const passed = operation.isNamedByGit ? findPassedLinks(isFolder ? listed : start) : [];
  if (!passed || passed.some(link => !isOpen(config, link))) return [undefined];
  const goesDeep = operation.reachesBelow || namesFrom !== undefined;
  return paths.flatMap(path => {
    const real = canonicalizePath(path) ?? path;
    if (!isOpen(config, path)) return goesDeep ? `${real.replace(/(?<!\/)\/+$/, '')}/**` : real;
    const isAffected =
      (namesFrom && mayLeadOut(config, real, { passesNamesOn: true })) ||
      (namesFrom && operation.isNamedByGit && mayIndexMislead(real)) ||
      (operation.followsLinks && mayLeadOut(config, real, { goesThrough: true })) ||
      (operation.opensLinks && mayLeadOut(config, real, { onlyFiles: operation.onlyFiles })) ||
      (goesDeep && (holdsHomeFolder(real) || hasLockedFile(real, operation.onlyFiles)));
    return isAffected ? [undefined] : [];
  });
}

/**
 * Some keep their home folder in a repository. In a project below, which has none of its own, `git diff` would show
 * what has changed in `~/.zshrc`.
 */
export function showsHomeFolder(
  owner: PlaceOwner,
  { gitReading, filePath }: ShellVirtualOp,
): boolean {
  const root = gitReading && filePath ? findGitRoot(filePath) : undefined;
  return root !== undefined && holdsHomeFolder(root) && !isInWorkspace(owner, root);
}

/**
 * Whether one of the words is a file or folder that is there and closed, also behind an option, as in
 * `-F../key`, `--file=../key` and `body=@../key`.
 */
export function namesClosedFile(
  isClosed: (path: string) => boolean,
  words: readonly string[],
  folder: string,
): boolean {
  return (
    words
      .flatMap(readPossiblePaths)
      // Of `~/.ssh/*` the folder counts.
      .flatMap(word => {
        const wildcard = word.search(/[*?[]/);
        if (wildcard < 0) return word;
        const found = expandWildcards({
          virtualTool: 'read_file',
          filePath: resolvePath(word, folder),
          hasWildcards: true,
        });
        const top = word.slice(0, word.lastIndexOf('/', wildcard) + 1);
        // Where there are too many to look at each, it may be any file.
        return [top, ...(found?.flatMap(({ filePath }) => filePath ?? []) ?? ['/'])];
      })
      .filter(word => word !== '' && !word.includes(UNKNOWN_TEXT) && !OPEN_DEVICE.test(word))
      .map(word => resolvePath(word, folder))
      .some(
        path =>
          (isThere(path) || isKeptByGit(path)) &&
          (isClosed(path) || leadsToForeignTree(path, folder)),
      )
  );
}

/**
 * A path may stand behind letters or a name (`-qrreq/a.txt`, `--file=@a`), and in front of what a program looks for
 * there: `a/test_b.py::test_c`, `a_spec.rb:12`, `./a/...`. Python names `a/b.py` as `a.b`.
 */
function readPossiblePaths(word: string): string[] {
  const [letters = ''] = /^-\w{1,8}/.exec(word) ?? [];
  const values = [
    word,
    word.replace(/^[^=]*=@?/, ''),
    ...[...letters].slice(2).map((_, index) => word.slice(index + 2)),
    ...(letters ? [word.slice(letters.length)] : []),
    ...[...word.matchAll(PATH_IN_WORD)].map(([path]) => path),
  ];
  return [...new Set(values)].flatMap(value => {
    const plain = value.replace(/(?:::|:\d|\/\.{3}$).*$/s, '');
    const module = /^\w+(?:\.\w+)+$/.test(plain) ? plain.split('.', MOST_FOLDERS) : [];
    const files = module.map((_, index) => module.slice(0, index + 1).join('/'));
    // Some programs add the ending of the file.
    const folder = /^(?:\.\/)?\w[^\s:]*\//.exec(plain)?.[0] ?? value;
    return [...new Set([value, plain, folder, ...files])];
  });
}

const MOST_FOLDERS = 10;

/** As in `-v ~/notes:/in`, `type=bind,src=/home,dst=/in`, `x@/home/a` and `file:///home/a`. What follows a colon lies in the container. */
const PATH_IN_WORD = /(?<=^|^-\w{1,8}|[=@,<]|^file:(?:\/\/)?)(?:~|\.{0,2}\/|\.\.)[^\s=@,:;]*/g;

/** The line itself may fill it, as `git commit` does with its message. A text about `.git` is none of these files. */
function isKeptByGit(path: string): boolean {
  const start = path.search(/[\\/]\.git[\\/]/);
  return start >= 0 && !/\s/.test(path.slice(start));
}

/** Not `/dev/stdin`: there stands what the line itself gives a command to read. */
const OPEN_DEVICE = /^\/dev\/(?!stdin$|fd\/)/;

/** A word may also be a long text, which is no path at all. */
function isThere(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}

/** A project may bring a link to any file of its user. Links to programs are common, and harmless. */
function mayLeadOut(
  config: PlaceOwner,
  top: string,
  {
    goesThrough = false,
    passesNamesOn = false,
    onlyFiles = {},
  }: { goesThrough?: boolean; passesNamesOn?: boolean; onlyFiles?: FileFilter | undefined },
): boolean {
  const isMeant = (path: string) => {
    const status = readFileStatus(path);
    if (!status) return false;
    if (status.isDirectory()) return goesThrough;
    return (status.mode & EXECUTABLE_BY_ALL) === 0 && passesFilter(onlyFiles, path);
  };
  return (
    !isOfSystem(top) &&
    someBelow(
      top,
      (path, entry) =>
        (passesNamesOn && isMisleading(entry)) ||
        (entry.isSymbolicLink() && !isOpen(config, path) && isMeant(path)),
    )
  );
}

/**
 * Not all of the system is for everybody: the passwords in `/etc/shadow`, the environment of each
 * process. Who works as administrator reads these, too.
 */
function hasLockedFile(top: string, onlyFiles: FileFilter = {}): boolean {
  if (/^\/proc(?:\/|$)/.test(top)) return true;
  if (!/^(?:\/private)?\/etc(?:\/|$)/.test(top)) return false;
  return someBelow(
    top,
    (path, entry) =>
      entry.isFile() &&
      !isOfSystem(path) &&
      passesFilter(onlyFiles, path.slice(top.length)) &&
      isReadable(path),
  );
}

function isReadable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

export function isOpen(config: PlaceOwner, path: string): boolean {
  const real = canonicalizePath(path);
  if (real === undefined) return false;
  if (isPlaceOfWork(config, path)) return true;
  // Of the system, too, only the owner may see the users, the programs that run and the like.
  const isPublic = !worksForChat(config) || NAME_OF_SYSTEM.test(real);
  return isPublic && isOfSystem(path) && isOfSystem(real);
}

/** The workspace, and the agent's own folders. */
export function isPlaceOfWork(config: PlaceOwner, path: string): boolean {
  const real = canonicalizePath(path);
  if (real === undefined) return false;
  const workspace = config.getWorkspaceContext();
  const isInside = workspace.isPathWithinWorkspace(real) && !isHiddenInHome(workspace, real);
  return isInside || isInOwnFolder(config, real);
}

/** Without links. */
export function isInWorkspace(config: PlaceOwner, path: string): boolean {
  const real = canonicalizePath(path);
  return real !== undefined && config.getWorkspaceContext().isPathWithinWorkspace(real);
}

/** What everybody on this computer may read, and what comes with it. */
function isOfSystem(path: string): boolean {
  if (!SYSTEM_FOLDERS.test(path) || OTHER_PLACES.test(path)) return false;
  if (isSubpath(homedir(), path)) return false;
  const mode = readFileStatus(path)?.mode;
  return process.platform === 'win32' || mode === undefined || (mode & READABLE_BY_ALL) !== 0;
}

const SYSTEM_FOLDERS =
  process.platform === 'win32'
    ? /^[A-Za-z]:[\\/](?:Windows|Program Files(?: \(x86\))?)[\\/]/i
    : /^\/(?:bin|etc|lib\w*|nix\/store|private\/etc|proc|sbin|sys|usr|System|Library\/Developer)(?:\/|$)/;
const NAME_OF_SYSTEM = /^\/(?:etc|usr\/lib)\/os-release$/;
/** These lead to wherever another process works. */
const OTHER_PLACES = /^\/proc\/.*\/(?:cwd|root|fd|map_files)(?:\/|$)/;
const READABLE_BY_ALL = 0o004;
const EXECUTABLE_BY_ALL = 0o001;
