import { lstatSync, readdirSync } from 'node:fs';
import { readFileStatus } from '../utils/files/fileStatus.ts';
import { createGlobMatcher } from '../utils/globs/globMatcher.ts';
import type { ShellVirtualOp } from './shellOperations/extract.ts';

/**
 * An operation on each of the files whose names the shell puts in the place of wildcards. Nothing
 * when these can't be known, or are too many to look at each.
 */
export function expandWildcards(operation: ShellVirtualOp): ShellVirtualOp[] | undefined {
  const { filePath, hasWildcards, cwdUnknown, reachesBelow, virtualTool } = operation;
  if (!hasWildcards || filePath === undefined) return [operation];
  if (cwdUnknown) return undefined;
  const found = findMatches(filePath);
  if (!found) return undefined;
  // Commands that read files leave folders alone.
  const isMeant = (path: string) => virtualTool !== 'read_file' || reachesBelow || !isFolder(path);
  // Without a match the shell takes the word as it is.
  const paths = found.length > 0 ? found.filter(isMeant) : [filePath];
  return paths.map(path => ({ ...operation, filePath: path, hasWildcards: false }));
}

/** Of `ls src/* | xargs cat`, what the first command gets to list. Nothing when that can't be known. */
export function expandPlaces(places: readonly string[]): string[] | undefined {
  const found = places.map(filePath =>
    expandWildcards({
      virtualTool: 'list_directory',
      filePath,
      hasWildcards: /[*?[]/.test(filePath),
    }),
  );
  if (!found.every(it => it !== undefined)) return undefined;
  return found.flat().flatMap(it => it.filePath ?? []);
}

function findMatches(pattern: string): string[] | undefined {
  const [root = '', ...segments] = pattern.split('/');
  let paths = [root];
  for (const segment of segments) {
    paths = /[*?[]/.test(segment)
      ? paths.flatMap(path => findNames(path, segment).map(name => `${path}/${name}`))
      : paths.map(path => `${path}/${segment}`);
    if (paths.length > MAX_PATHS || paths.some(isUnreadableName)) return undefined;
  }
  return paths.filter(exists);
}

function findNames(folder: string, segment: string): string[] {
  try {
    const matches = createNameTest(segment);
    const names = readdirSync(folder || '/').filter(matches);
    return mayMeanParent(segment) ? ['..', ...names] : names;
  } catch {
    return [];
  }
}

/**
 * Whether a shell may put a name in the place of the pattern. Quoted brackets stand for themselves, and of other
 * letters than those of English a `?` may be a part only.
 */
function createNameTest(pattern: string): (name: string) => boolean {
  const options = { nonegate: true, windows: false };
  const matches = createGlobMatcher(pattern, options);
  const mayMatch = createGlobMatcher(pattern.replace(/\[(?<=^[^[]*\[).*\]|\?/gs, '*'), options);
  return name => matches(name) || (/[[\]]|[^\0-\x7f]/.test(name) && mayMatch(name));
}

/** Bytes that are no text stand there as a replacement character, and under that name there is no such file. */
export function isUnreadableName(name: string): boolean {
  return name.includes('\uFFFD');
}

/** For many shells, `.*` is the folder above, too. */
export function mayMeanParent(segment: string): boolean {
  return PARENT.test(segment) && segment !== '.';
}

/** Also `.[!a]`, but not `.[!.]*` or `.[a-z]*`. */
const PARENT = /^\.(?:\**(?:\?\**)?|\[(?![!^][^\]]*\.|(?:\w(?:-\w)?)+\])[^\]]+\]\**)$/;

function exists(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    // Below a plain file there is nothing: `packages/*/package.json`, with a file `packages/README.md`.
    return false;
  }
}

function isFolder(path: string): boolean {
  return readFileStatus(path)?.isDirectory() === true;
}

const MAX_PATHS = 2_000;
