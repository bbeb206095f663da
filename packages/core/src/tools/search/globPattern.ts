import { existsSync } from 'node:fs';
import path from 'node:path';
import picomatch from 'picomatch';
import { toPosix } from '../../files/search/rowPaths.ts';
import { createGlobMatcher } from '../../utils/globs/globMatcher.ts';
import { expandTilde } from '../../utils/paths/paths.ts';

/** A pattern, divided into the folder that it names and what is sought there. */
export interface AnchoredGlob {
  folder: string;
  /** Matched against paths below the folder; none when the pattern names one path. */
  glob: string | undefined;
}

/** `../lib/*.ts` and `/etc/**` lead out of the folder: so where they lead is found first. */
export function anchorGlob(folder: string, pattern: string): AnchoredGlob {
  const expanded = expandTilde(pattern);
  const { root } = path.parse(expanded);
  const segments = splitPattern(toPosix(expanded.slice(root.length)));
  let current = root ? path.resolve(root) : folder;
  while (segments.length > 0) {
    const [segment = ''] = segments;
    const next = path.join(current, segment);
    // Names such as `[id]` and `(auth)` are real in many projects.
    if (picomatch.scan(segment).isGlob && !existsSync(next)) break;
    current = next;
    segments.shift();
  }
  return { folder: current, glob: segments.length > 0 ? segments.join('/') : undefined };
}

/** At each slash but those between braces, as in `{src/*,test/*.js}`. */
export function splitPattern(pattern: string): string[] {
  const parts = [''];
  let depth = 0;
  for (const character of pattern) {
    if (character === '{') depth++;
    else if (character === '}') depth--;
    if (character === '/' && depth === 0) parts.push('');
    else parts[parts.length - 1] += character;
  }
  return depth === 0 ? parts : pattern.split('/');
}

/** Takes paths below the folder from which the pattern counts. */
export function createGlobTest(glob: string): (relativePath: string) => boolean {
  const matches = createGlobMatcher(toPosix(glob), { dot: true, nonegate: true, windows: false });
  return file => matches(toPosix(file));
}

/**
 * For the pattern of a text search, which ripgrep reads like a line of `.gitignore`: without a slash
 * it is about names in all folders, and behind a `!` stands what is left out.
 */
export function createNameFilter(folder: string, glob: string): (file: string) => boolean {
  const isExclusion = glob.startsWith('!');
  const pattern = glob.slice(isExclusion ? 1 : 0).replace(/\/$/, '');
  const anchored = pattern.includes('/') ? pattern.replace(/^\//, '') : `**/${pattern}`;
  const matches = createGlobTest(anchored);
  const start = folder.endsWith(path.sep) ? folder.length : folder.length + 1;
  if (!isExclusion) return file => matches(file.slice(start));
  return file => {
    const names = file.slice(start).split(path.sep);
    return !names.some((_, index) => matches(names.slice(0, index + 1).join('/')));
  };
}
