/**
 * The one way to match paths with globs. Patterns come from projects and from the model. Most become
 * regular expressions, which are fast. One such as `*a*a*a*a*b` would keep those busy for years.
 */
import picomatch from 'picomatch';
import { createPlainMatcher, type PlainGlobOptions } from './plainGlob.ts';

export interface GlobOptions extends PlainGlobOptions {
  /** `!` at the beginning is a character like any other. */
  nonegate?: boolean;
  /** False: a backslash escapes, on Windows too. */
  windows?: boolean;
}

export type GlobMatcher = (path: string) => boolean;

/** With several globs, one of them has to match. */
export function createGlobMatcher(
  globs: string | readonly string[],
  options: GlobOptions = {},
): GlobMatcher {
  const matchers = [globs].flat().map(glob => createMatcher(glob, options));
  return path => matchers.some(matches => matches(path));
}

function createMatcher(glob: string, options: GlobOptions): GlobMatcher {
  if (glob === '') return () => false;
  // In the form of shells, `[!a]` is any character but that.
  if (isSimple(glob)) return picomatch(glob, { ...options, posix: true });
  const negation = options.nonegate ? '' : (/^!(?!\()/.exec(glob)?.[0] ?? '');
  const matches = createPlainMatcher(glob.slice(negation.length), options);
  const usesBackslashes = options.windows ?? process.platform === 'win32';
  return path => matches(usesBackslashes ? path.replaceAll('\\', '/') : path) !== (negation !== '');
}

/**
 * A lone star ends at a known place. Each further one in the same name, each `**` and each group is
 * something that a regular expression tries in all ways. A group that repeats, too, unless it holds
 * plain texts or a single set of characters, as in `+([0-9])`.
 */
function isSimple(written: string): boolean {
  const glob = written.replace(PLAIN_REPETITION, '*');
  if (REPEATED_GROUP.test(glob) || REGULAR_REPETITION.test(glob)) return false;
  const names = glob.split('/');
  const folders = names.filter(name => name === '**').length;
  const stars = names.map(name => (name === '**' ? 0 : (name.match(/\*+/g)?.length ?? 0)));
  const choices = stars.reduce((sum, count) => sum + Math.max(0, count - 1), folders);
  return choices <= MAX_CHOICES && (glob.match(/[{(]/g)?.length ?? 0) <= MAX_GROUPS;
}

const REPEATED_GROUP = /[*+]\(/;
/** In `[a]+` and `(a+)+` a plus is a character like any other, but `picomatch` would repeat what is before it. */
const REGULAR_REPETITION = /[)\]}]\+|\([^()]*\+/;
const PLAIN_REPETITION = /[*+]\((?:[\w.|-]+|\[[!^]?[\w-]+\])\)/g;
const MAX_CHOICES = 2;
const MAX_GROUPS = 4;
