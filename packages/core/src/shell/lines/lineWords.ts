import { posix } from 'node:path';
import { expandTilde } from '../../utils/paths/paths.ts';
import { expandBraces } from '../commands/braceExpansion.ts';
import { hasGlob } from '../commands/commandSplitting.ts';
import { takesNextWord } from '../commands/commandWrappers.ts';
import { readWordPieces } from '../commands/shellTokens.ts';

/** Stands in a word for a piece that only the shell can work out. */
export const UNKNOWN_TEXT = '\0';

/** Stands for the name of a file that a command of the same line has listed. */
export const LISTED_NAME = '\x01';

/** What variables may hold that the line itself sets. */
export type LineVariables = ReadonlyMap<string, readonly string[]>;

/** All words that the shell may make of one: braces and the loops around it are gone through. */
export function readWords(word: string, variables: LineVariables): string[] {
  const words = expandBraces(word);
  if (!words) return [readWord(word)];
  return words.flatMap(each => {
    const names = [...new Set(readWordPieces(each).flatMap(piece => getName(piece.text) ?? []))];
    let bindings: Array<Map<string, string>> = [new Map()];
    for (const name of names.filter(it => variables.has(it))) {
      const values = variables.get(name) ?? [];
      bindings = bindings.flatMap(known => values.map(value => new Map(known).set(name, value)));
      if (bindings.length > MAX_BINDINGS) return [readWord(each)];
    }
    return bindings.map(binding => readWord(each, binding));
  });
}

const MAX_BINDINGS = 100;

/** The same as the shell hands them to a program: split where a variable was not quoted. */
export function expandWord(word: string, variables: LineVariables): string[] {
  const pieces = readWordPieces(word);
  const words = readWords(word, variables);
  // Without quotes, the shell looks for blanks and wildcards in what it has put there.
  const isSplit = pieces.some(({ kind, quoted }) => kind !== 'literal' && !quoted);
  const split = isSplit ? words.flatMap(it => it.split(/\s+/).filter(Boolean)) : words;
  return hasGlob(pieces)
    ? split.map(it => it.replace(/[*?]|\[(?<=^[^[]*\[).*\]/gs, UNKNOWN_TEXT))
    : split;
}

/** Of a plain `$name` or `${name}`. */
export function getName(expansion: string): string | undefined {
  return /^\$(?:(\w+)|\{(\w+)\})$/.exec(expansion)?.slice(1).join('');
}

/** The word without its quotes. Wildcards stay, and so does a leading `~`. */
export function readWord(word: string, variables?: ReadonlyMap<string, string>): string {
  // `~+` is the working folder; only the shell knows the others.
  if (/^~[^/]/.test(word))
    return readWord(
      word.replace(/^~(\+?)[^/]*/, (_, isHere) => (isHere ? '.' : '$OLDPWD')),
      variables,
    );
  const pieces = readWordPieces(word);
  const text = pieces
    .map(({ kind, text }, index) => {
      if (kind === 'literal') return text;
      const variable = getName(text) ?? '';
      const value = kind === 'expansion' ? variables?.get(variable) : undefined;
      if (value !== undefined) return value;
      if (variable === 'HOME') return expandTilde('~');
      // The program reads what the commands in there print.
      if (/^<\((?!\()/.test(text)) return '/dev/fd/63';
      return variable === 'PWD' && pieces.slice(0, index).every(it => !it.text)
        ? '.'
        : UNKNOWN_TEXT;
    })
    .join('');
  const bare = pieces.map(({ text, quoted }) => (quoted ? ' ' : text)).join('');
  // Such a word stands for paths in several folders.
  return /\{[^{}/]*\/[^{}]*(?:,|\.\.)|\{[^{},]*,[^{}]*\//.test(bare) ? UNKNOWN_TEXT : text;
}

/**
 * Absolute, with slashes only. A `..` stays where it is: behind a link it means another folder than
 * the text says.
 */
export function resolvePath(word: string, cwd: string): string {
  // Elsewhere a backslash belongs to the name.
  const isWindows = process.platform === 'win32';
  const [path, folder] = isWindows
    ? [word.replaceAll('\\', '/'), cwd.replaceAll('\\', '/')]
    : [word, cwd];
  if (path === '~' || path.startsWith('~/')) return expandTilde(path).replaceAll('\\', '/');
  if (isAbsoluteWord(path)) return path;
  return path.includes('..') ? `${folder}/${path}` : posix.join(folder, path);
}

export function isAbsoluteWord(word: string): boolean {
  return process.platform === 'win32'
    ? /^(?:[/\\~]|[A-Za-z]:[\\/])/.test(word)
    : /^(?:\/|~(?:\/|$))/.test(word);
}

/** The words that are neither options nor their values. */
export function getPositionalArgs(
  args: readonly string[],
  flagsWithValue: ReadonlySet<string>,
): string[] {
  const found: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (word === '--') return [...found, ...args.slice(index + 1)];
    if (!word.startsWith('-')) found.push(word);
    else if (takesNextWord(word, flagsWithValue)) index++;
  }
  return found;
}

/** The value of an option that may be written in four ways: `-t x`, `-tx`, `--to x`, `--to=x`. */
export function getFlagValue(
  args: readonly string[],
  shortName: string,
  longName: string,
  flagsWithValue: ReadonlySet<string> = new Set([shortName, longName]),
): string | undefined {
  const letter = shortName.slice(1);
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (word === '--') return undefined;
    // Most programs take the beginning of a long option for the whole: `tar --dir=/`.
    const [, name = '', value] = /^(--[\w-]{3,})(?:=(.*))?$/s.exec(word) ?? [];
    const isShortened = longName.startsWith(name) && !flagsWithValue.has(name);
    if (name && (name === longName || isShortened)) return value ?? args[index + 1];
    if (!word.startsWith('-') || word.startsWith('--')) continue;
    const letters = word.slice(1);
    const position = [...letters].findIndex(it => flagsWithValue.has(`-${it}`));
    if (position >= 0 && letters[position] === letter) {
      return letters.slice(position + 1).replace(/^=/, '') || args[index + 1];
    }
    if (takesNextWord(word, flagsWithValue)) index++;
  }
  return undefined;
}
