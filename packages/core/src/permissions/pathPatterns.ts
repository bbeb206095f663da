import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, posix } from 'node:path';
import { findGitRoot, findMainCheckout, readTextIfPossible } from '../git/gitFolders.ts';
import { findCopiedFile } from '../git/worktrees/worktreeNames.ts';
import { readExactStatus } from '../utils/files/fileStatus.ts';
import type { GlobMatcher } from '../utils/globs/globMatcher.ts';
import { createGlobMatcher } from '../utils/globs/globMatcher.ts';
import { expandTilde, getRealPath } from '../utils/paths/paths.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { someBelow } from './folderWalk.ts';
import { type FileFilter, passesFilter } from './shellOperations/fileFilters.ts';

/**
 * How a path is compared. `lexical`: as written. `canonical`: as written or without symbolic links,
 * so that no link leads around a rule. `canonical-only`: what really lies there must be covered, so
 * that no link widens an allow rule.
 */
export type PathMatchMode = 'lexical' | 'canonical' | 'canonical-only';

export function matchesPathPattern(
  specifier: string,
  filePath: string,
  projectRoot: string,
  cwd: string,
  matchMode: PathMatchMode = 'lexical',
): boolean {
  const anchored = resolvePathPattern(specifier, projectRoot, cwd);
  if (matchMode === 'lexical') return matchesAny([anchored], normaliseSlashes(filePath));
  const patterns = getCanonicalPatternCandidates(anchored);
  const { literal, canonical } = getCanonicalPathMatchCandidates(filePath, cwd);
  if (matchMode === 'canonical') {
    const known = [literal, ...canonical].filter(path => path !== undefined);
    return (
      withCopiedFiles(known).some(path => matchesAny(patterns, path)) ||
      patterns.some(({ folder, glob }) => !glob && isOtherNameOf(folder, literal))
    );
  }
  return canonical.every(path => path !== undefined && matchesAny(patterns, path));
}

/**
 * A hard link to `secrets/key` is that file. Of a rule with wildcards this is not known: all that it covers would have
 * to be looked at.
 */
function isOtherNameOf(file: string, path: string): boolean {
  const status = identifyOnce(file);
  return status !== undefined && identifyOnce(path) === status;
}

/** Nothing for a file that has no other name, as almost all. */
function identifyOnce(path: string): string | undefined {
  if (identities.size === 0) queueMicrotask(() => identities.clear());
  if (!identities.has(path)) identities.set(path, identify(path));
  return identities.get(path);
}

const identities = new Map<string, string | undefined>();

function identify(path: string): string | undefined {
  try {
    const status = readExactStatus(path);
    return status?.isFile() && status.nlink > 1n ? `${status.dev} ${status.ino}` : undefined;
  } catch {
    // A folder on the way is closed to this user, and so is the file.
    return undefined;
  }
}

/** A worktree or a clone has the same secrets as the project: what a rule restricts there is restricted here, too. */
function withCopiedFiles(paths: readonly string[]): string[] {
  return [...new Set(paths.flatMap(path => [path, findOriginal(path) ?? path]))];
}

function findOriginal(path: string): string | undefined {
  const named = findCopiedFile(path);
  if (named !== undefined || !isAbsolute(path) || path.length > MAX_PATH) return named;
  // The user may have worktrees anywhere.
  const checkout = findCheckoutOnce(path);
  return checkout && `${checkout.main}${path.slice(checkout.root.length)}`;
}

/** No system opens a longer one. */
const MAX_PATH = 32_767;

interface CopiedCheckout {
  root: string;
  main: string;
}

/** The worktree, or the repository in another one, in which a path lies. Nothing for the outermost repository. */
function findCheckoutOnce(folder: string): CopiedCheckout | undefined {
  if (checkouts.size === 0) queueMicrotask(() => checkouts.clear());
  if (checkouts.has(folder)) return checkouts.get(folder);
  // Two that name each other as their main checkout would be looked up without end.
  checkouts.set(folder, undefined);
  const above = dirname(folder);
  const found = existsSync(join(folder, '.git'))
    ? readCheckout(folder)
    : above === folder
      ? undefined
      : findCheckoutOnce(above);
  checkouts.set(folder, found);
  return found;
}

const checkouts = new Map<string, CopiedCheckout | undefined>();

function readCheckout(root: string): CopiedCheckout | undefined {
  try {
    const main = findMainCheckout(root) ?? root;
    const copied = main === root ? findLocalOrigin(root) : main;
    const outermost = findEnclosingRepository(main) ?? copied;
    return outermost === undefined || outermost === root
      ? undefined
      : { root, main: toSlashes(outermost) };
  } catch {
    // It names what git can't read either.
    return undefined;
  }
}

/** `git clone . copy` keeps the place from which the files are. */
function findLocalOrigin(root: string): string | undefined {
  const settings = readTextIfPossible(join(root, '.git', 'config')) ?? '';
  const url = /^\[remote "origin"\]\n(?:\t.*\n)*?\turl = (\/.*)$/m.exec(settings)?.[1];
  return url === undefined ? undefined : getRealPath(url.replace(/\/\.git\/?$/, ''));
}

/** After `git clone . copy`, what is in `copy` is the project's own. */
function findEnclosingRepository(root: string): string | undefined {
  const enclosing = findGitRoot(dirname(root));
  // Who keeps the settings of his home folder in git has all his projects in there.
  if (enclosing === undefined || enclosing === root || enclosing === homedir()) return undefined;
  return findCheckoutOnce(enclosing)?.main ?? enclosing;
}

/** Takes paths without links, of files that need not be there. Nothing stands for any file. */
export function coversAny(
  specifier: string,
  filePaths: readonly string[] | undefined,
  projectRoot: string,
  cwd: string,
): boolean {
  const patterns = getCanonicalPatternCandidates(resolvePathPattern(specifier, projectRoot, cwd));
  return (
    !filePaths || withCopiedFiles(filePaths).some(path => matchesAny(patterns, toSlashes(path)))
  );
}

/** Whether the rule can be about anything below a folder, whatever is there. */
export function mayCoverBelow(
  specifier: string,
  folder: string,
  projectRoot: string,
  cwd: string,
): boolean {
  const top = normaliseSlashes(folder);
  return getCanonicalPatternCandidates(resolvePathPattern(specifier, projectRoot, cwd)).some(
    pattern => isWithin(pattern.folder, top) || (pattern.glob && isWithin(top, pattern.folder)),
  );
}

/** A folder that is meant literally, and a glob below it, which may be empty. */
export interface AnchoredPattern {
  folder: string;
  glob: string;
}

/** `//x` is absolute, `/x` lies in the project, and any other pattern in the working folder. */
export function resolvePathPattern(
  specifier: string,
  projectRoot: string,
  cwd: string,
): AnchoredPattern {
  const pattern = toSlashes(specifier);
  const drive = /^\/?\/?([A-Za-z]:)\/+(.*)$/s.exec(pattern);
  if (drive) return anchor(`${drive[1]}/`, drive[2] ?? '');
  if (pattern.startsWith('//')) return anchor('/', pattern.slice(2));
  if (pattern === '~' || pattern.startsWith('~/'))
    return anchor(expandTilde('~'), pattern.slice(2));
  return anchor(pattern.startsWith('/') ? projectRoot : cwd, pattern);
}

/**
 * Whether a word with wildcards, as a shell reads it, may stand for a path that the rule covers. The
 * word is absolute.
 */
export function mayExpandIntoPattern(
  word: string,
  specifier: string,
  projectRoot: string,
  cwd: string,
): boolean {
  return withCopiedFiles([toSlashes(word)]).some(path =>
    mayBecomePath(path, specifier, projectRoot, cwd),
  );
}

function mayBecomePath(word: string, specifier: string, projectRoot: string, cwd: string): boolean {
  const segments = word.split('/');
  const firstGlob = segments.findIndex(segment => /[*?[{]/.test(segment));
  const rest = segments.slice(firstGlob).filter(segment => segment !== '' && segment !== '.');
  // Above a folder whose name is not known yet.
  if (rest.includes('..')) return true;
  const written = segments.slice(0, firstGlob).join('/') || '/';
  const folders = [written, resolveOnce(written) ?? written].map(normaliseSlashes);
  const patterns = getCanonicalPatternCandidates(resolvePathPattern(specifier, projectRoot, cwd));
  return [...new Set(folders)].some(folder => {
    const path = [...(folder === '/' ? [''] : folder.split('/')), ...rest];
    return patterns.some(pattern => segmentsMeet(path, toGlob(pattern).split('/')));
  });
}

/**
 * Whether something that the rule covers lies in a folder, which may have wildcards in its path.
 * `onlyFiles` says which of all that is there are looked at.
 */
export function liesBelow(
  specifier: string,
  folder: string,
  projectRoot: string,
  cwd: string,
  onlyFiles?: FileFilter,
): boolean {
  const written = folder.replace(/\/[^/]*[*?[].*$/s, '') || '/';
  const named = [written, resolveOnce(written) ?? written].map(normaliseSlashes);
  const tops = withCopiedFiles(named);
  const patterns = getCanonicalPatternCandidates(resolvePathPattern(specifier, projectRoot, cwd));
  return patterns.some(pattern =>
    [...new Set(tops)].some(top => {
      // Only where both overlap there is anything to look for.
      const isBelow = isWithin(pattern.folder, top);
      if (!isBelow && !(pattern.glob && isWithin(top, pattern.folder))) return false;
      const start = isBelow ? pattern.folder : top;
      if (!existsSync(start)) return false;
      const isWhole = !pattern.glob || pattern.glob === '**';
      if (isWhole && !onlyFiles) return true;
      const matches = isWhole ? () => true : compile(toGlob(pattern));
      const isMeant = (path: string) =>
        matches(path) && (!onlyFiles || passesFilter(onlyFiles, path.slice(top.length)));
      return (isWhole && isMeant(start)) || someBelow(start, isMeant);
    }),
  );
}

/** Whether a link somewhere in a folder leads to what the rule covers: a harmless name may hide it. */
export function isLinkedBelow(
  specifier: string,
  folder: string,
  projectRoot: string,
  cwd: string,
): boolean {
  const links = findLinksOnce(folder);
  return (
    !links || links.some(link => matchesPathPattern(specifier, link, projectRoot, cwd, 'canonical'))
  );
}

/** Nothing when there is too much to look through. */
function findLinksOnce(folder: string): readonly string[] | undefined {
  if (foundLinks.size === 0) queueMicrotask(() => foundLinks.clear());
  if (!foundLinks.has(folder)) {
    const links: string[] = [];
    const isTooMuch = someBelow(folder, (path, entry) => {
      if (entry.isSymbolicLink()) links.push(path);
      return false;
    });
    foundLinks.set(folder, isTooMuch ? undefined : links);
  }
  return foundLinks.get(folder);
}

const foundLinks = new Map<string, readonly string[] | undefined>();

function isWithin(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder === '/' ? folder : `${folder}/`);
}

/** From the end on, so that each pair of rests is looked at once, however many `**` there are. */
function segmentsMeet(word: readonly string[], pattern: readonly string[]): boolean {
  let behind: boolean[] = [];
  for (let at = word.length; at >= 0; at--) {
    const here: boolean[] = [];
    for (let other = pattern.length; other >= 0; other--) {
      const [wordHead, patternHead] = [word[at], pattern[other]];
      // With the shell's option for it, `**` goes through folders in a word, too.
      if (patternHead === '**' || wordHead === '**') {
        here[other] = here[other + 1] === true || behind[other] === true;
      } else if (wordHead === undefined || patternHead === undefined) {
        here[other] = wordHead === patternHead;
      } else here[other] = behind[other + 1] === true && namesMeet(wordHead, patternHead);
    }
    behind = here;
  }
  return behind[0] === true;
}

/** One name that both cover; when both have wildcards, their beginnings must agree. */
function namesMeet(word: string, pattern: string): boolean {
  if (word === pattern) return true;
  if (!hasGlob(pattern)) {
    const name = pattern.replaceAll('\\', '');
    return word === name || createGlobMatcher(word, { nonegate: true, windows: false })(name);
  }
  if (!hasGlob(word)) return createGlobMatcher(pattern, GLOB_OPTIONS)(word);
  const [wordStart, patternStart] = [word, pattern].map(it => /^[^*?[{@!+(]*/.exec(it)?.[0] ?? '');
  return wordStart!.startsWith(patternStart!) || patternStart!.startsWith(wordStart!);
}

/** Moves the plain names at the start of the pattern to the folder: they may be links. */
function anchor(folder: string, pattern: string): AnchoredPattern {
  const segments = posix.normalize(`./${pattern}`).split('/').filter(Boolean);
  // `secrets/` means the folder with all that is in it.
  if (/[^/]\/$/.test(pattern)) segments.push('**');
  const firstGlob = segments.findIndex(hasGlob);
  const literalCount = firstGlob < 0 ? segments.length : firstGlob;
  return {
    folder: stripTrailingSlash(posix.join(toSlashes(folder), ...segments.slice(0, literalCount))),
    glob: segments.slice(literalCount).join('/'),
  };
}

function getCanonicalPatternCandidates(pattern: AnchoredPattern): AnchoredPattern[] {
  const folder = resolveOnce(pattern.folder);
  if (folder === undefined || toSlashes(folder) === pattern.folder) return [pattern];
  return [pattern, { ...pattern, folder: toSlashes(folder) }];
}

/**
 * `a/../b` is `b` by its text, and something else for the system when `a` is a link.
 * Tools differ in who resolves it, so both readings count.
 */
function getCanonicalPathMatchCandidates(filePath: string, cwd: string) {
  const written = isAbsolute(filePath) ? filePath : `${cwd}/${filePath}`;
  const literal = normaliseSlashes(written);
  const canonical = [...new Set([written, literal])].map(path => {
    const real = resolveOnce(path);
    return real === undefined ? undefined : normaliseSlashes(real);
  });
  return { literal, canonical };
}

/** Remembers the answer until the present piece of work is over: many rules ask for the same path. */
function resolveOnce(path: string): string | undefined {
  if (resolved.size === 0) queueMicrotask(() => resolved.clear());
  if (!resolved.has(path)) resolved.set(path, canonicalizePath(path));
  return resolved.get(path);
}

const resolved = new Map<string, string | undefined>();

function matchesAny(patterns: readonly AnchoredPattern[], path: string): boolean {
  return patterns.some(pattern => {
    if (!pattern.glob) return path === pattern.folder;
    return compile(toGlob(pattern))(path);
  });
}

/** A search asks for thousands of files, always with the same few patterns. */
function compile(glob: string): GlobMatcher {
  const known = matchers.get(glob);
  if (known) return known;
  if (matchers.size >= MAX_MATCHERS) matchers.clear();
  const matcher = createGlobMatcher(glob, GLOB_OPTIONS);
  matchers.set(glob, matcher);
  return matcher;
}

const matchers = new Map<string, GlobMatcher>();
const MAX_MATCHERS = 200;

const GLOB_OPTIONS = { dot: true, nonegate: true, windows: false } as const;

function toGlob({ folder, glob }: AnchoredPattern): string {
  const literal = folder.replace(/[!"$'()*+,?@[\]^{|}]/g, '\\$&');
  return glob ? `${stripTrailingSlash(literal)}/${escapeLiteralParentheses(glob)}` : literal;
}

/** Folders may be called `(auth)`. Only behind `@`, `?`, `*`, `+` or `!` is that a glob. */
function escapeLiteralParentheses(glob: string): string {
  const openedAsGlob: boolean[] = [];
  return glob.replace(/([@?*+!]?)\(|\)/g, (match, prefix: string | undefined) => {
    if (match !== ')') {
      openedAsGlob.push(Boolean(prefix));
      return prefix ? match : '\\(';
    }
    return openedAsGlob.pop() ? ')' : '\\)';
  });
}

function hasGlob(segment: string): boolean {
  return /(?<!\\)(?:[*?[{]|[@+!]\()/.test(segment);
}

function normaliseSlashes(path: string): string {
  return stripTrailingSlash(posix.normalize(toSlashes(path)));
}

function toSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}

function stripTrailingSlash(path: string): string {
  return path.length > 1 ? path.replace(/(?<!\/)\/+$/, '') : path;
}
