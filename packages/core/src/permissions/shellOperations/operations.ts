import {
  isAbsoluteWord,
  LISTED_NAME,
  resolvePath,
  UNKNOWN_TEXT,
} from '../../shell/lines/lineWords.ts';
import type { WorkingPlace } from '../../shell/lines/workingFolders.ts';
import { type FileFilter, hasPlainSets } from './fileFilters.ts';

/** Something that a shell command does, as if a file or web tool had been called for it. */
export interface ShellVirtualOp {
  virtualTool: 'read_file' | 'list_directory' | 'edit' | 'write_file' | 'web_fetch';
  /** Absolute, with forward slashes. */
  filePath?: string;
  /** The path has wildcards which the shell replaces by names. */
  hasWildcards?: boolean;
  domain?: string;
  /** The folder in which it happens, or the path or host itself, can't be known from the text. */
  cwdUnknown?: boolean;
  pathMayDependOnCwd?: boolean;
  /** All that lies below the folder is meant, too. */
  reachesBelow?: boolean;
  /** Links below it are gone through, or read. */
  followsLinks?: boolean;
  /** Of the links below it only those to files are read, and only those that fit `onlyFiles`. */
  opensLinks?: boolean;
  /** What is in the file gets into the output. */
  showsContent?: boolean;
  /** The unknown piece is the name of something below one of these. */
  namesFrom?: readonly string[];
  /** Git has told the name, or those of the files below, whatever is on the disk. */
  isNamedByGit?: boolean;
  /** The unknown piece is all of the path, so that just those files are meant. */
  isListedFile?: boolean;
  /** Of the files below, only these. */
  onlyFiles?: FileFilter;
  /** The file gets what a command prints or fetches, whatever the command is for. */
  isOutput?: boolean;
  /** The written file gets its name from the files that this pattern finds. */
  namedLike?: string;
  /** Beside what is there, git shows what it knows of files. */
  gitReading?: GitReading;
  /** The files that it then shows. Without them it may be any. */
  filesOfGit?: readonly string[];
}

/** A command of git that prints what is in files, and perhaps names none. */
export interface GitReading {
  subcommand: string;
  args: readonly string[];
  /** No command of the line can have changed the repository before. */
  isUnchanged: boolean;
  /** The repository is not that of the folder. */
  isElsewhere: boolean;
  storedFiles?: StoredFiles | undefined;
}

/** What commands of the line have put into the repository before: also files that git ignores? */
export type StoredFiles = 'usual' | 'ignored';

export interface Place extends WorkingPlace {
  /** Where the line begins, which is mostly the top of the repository. */
  origin?: string | undefined;
  /** What commands of the line have listed for those that follow. */
  listed?: Listing | undefined;
  /** No command of the line can have changed a repository before. */
  isUnchanged?: boolean;
  storedFiles?: StoredFiles | undefined;
}

export interface Listing {
  /** Below these lies all that was listed. */
  folders: readonly string[];
  onlyFiles?: FileFilter | undefined;
  /** Git has listed them, whatever is on the disk. */
  isFromGit?: boolean;
  /** Where the names lead to the files. */
  from: string;
}

export function fileOperations(
  virtualTool: Exclude<ShellVirtualOp['virtualTool'], 'web_fetch'>,
  words: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  return words.filter(looksLikePath).flatMap(word => {
    const isListed = word.includes(LISTED_NAME) && !word.includes(UNKNOWN_TEXT);
    const isComputed = isListed || word.includes(UNKNOWN_TEXT);
    const isAbsolute = isAbsoluteWord(word);
    const mayBeAnywhere = isComputed || (place.isUnknown && !isAbsolute);
    // For patterns, what the shell computes is a name like any other.
    const written = word.replaceAll(UNKNOWN_TEXT, '*').replaceAll(LISTED_NAME, '*');
    const path = /[*?[]/.test(written) ? simplifyPattern(written) : written;
    return (isAbsolute ? place.folders.slice(0, 1) : place.folders).map(folder => ({
      virtualTool,
      filePath: resolvePath(path, folder),
      ...(/[*?[]/.test(path) && { hasWildcards: true }),
      ...(mayBeAnywhere && { cwdUnknown: true, pathMayDependOnCwd: true }),
      ...(isListed &&
        !place.isUnknown &&
        place.listed &&
        describeListed(word, place.listed, folder)),
    }));
  });
}

/**
 * Stars in the place of all that shells may read otherwise than our matcher. What these find is among what the
 * star finds. Without its quotes, `[k\]]ey` has become `[k]]ey`, and `[\!k]ey` or `[z\-k]ey` means something else.
 */
function simplifyPattern(path: string): string {
  const names = path.replaceAll('\\', process.platform === 'win32' ? '/' : '*').split('/');
  return names.map(simplifyName).join('/');
}

function simplifyName(name: string): string {
  if (!/[*?[]/.test(name)) return name;
  const sets = hasPlainSets(name) ? name : name.replace(/\[(?:.*\])?/s, '*');
  // Groups such as `@(a|b)` are what they look like only where the shell has been told so.
  const groups = sets.replace(/[@!+?*]?\((?<=^[^(]*\().*\)|[(){|}]+/gs, '*');
  return groups.replace(/\[[^\]]*(?:\]|$)/g, set => (/^\[(?:[!^]|.*-)/s.test(set) ? '?' : set));
}

function describeListed(
  word: string,
  { folders, onlyFiles, isFromGit, from }: Listing,
  folder: string,
): Partial<ShellVirtualOp> {
  const isListedFile = word === LISTED_NAME && folder === from;
  return {
    namesFrom: folders,
    ...(isFromGit && { isNamedByGit: true }),
    ...(isListedFile && { isListedFile }),
    ...(isListedFile && onlyFiles && { onlyFiles }),
  };
}

/** For options such as `--output`. Where only the shell knows the file, the line may not have chosen it. */
export function outputOperations(file: string | undefined, place: Place): ShellVirtualOp[] {
  const isOutput = !file?.includes(UNKNOWN_TEXT);
  return fileOperations('write_file', file ? [file] : [], place).map(operation => ({
    ...operation,
    ...(isOutput && { isOutput }),
  }));
}

/** For commands that go through folders. */
export function reachingBelow(
  operations: readonly ShellVirtualOp[],
  followsLinks = false,
): ShellVirtualOp[] {
  return operations.map(({ onlyFiles: _, ...operation }) => ({
    ...operation,
    reachesBelow: true,
    ...(followsLinks && { followsLinks }),
  }));
}

function looksLikePath(word: string): boolean {
  return word !== '' && word !== '-' && !DEVICES.test(word);
}

const DEVICES = /^\/dev\/(?:null|zero|u?random|tty|std(?:in|out|err)|fd\/\d+)$/;

/** An address may be written without its scheme. */
export function fetchOperations(addresses: readonly string[]): ShellVirtualOp[] {
  return addresses.flatMap((address): ShellVirtualOp[] => {
    const domain = readHost(address);
    if (domain) return [{ virtualTool: 'web_fetch', domain }];
    const isComputed = address.includes(UNKNOWN_TEXT);
    return isComputed
      ? [{ virtualTool: 'web_fetch', cwdUnknown: true, pathMayDependOnCwd: true }]
      : [];
  });
}

export function readHost(address: string): string | undefined {
  const url = /^[a-z][\w+.-]*:\/\//i.test(address) ? address : `http://${address}`;
  try {
    return new URL(url).hostname || undefined;
  } catch {
    return undefined;
  }
}
