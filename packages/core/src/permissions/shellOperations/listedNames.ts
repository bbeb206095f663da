import { readWordPieces } from '../../shell/commands/shellTokens.ts';
import { getName, type LineVariables, readWords } from '../../shell/lines/lineWords.ts';
import { readFileFilter } from './fileFilters.ts';
import type { Listing, ShellVirtualOp } from './operations.ts';

/**
 * The files that a word may name by the choice of the line itself. The variables that it does not set
 * are the user's own, and stand there with their names.
 */
export function readChosenFiles(word: string, variables: LineVariables): string[] {
  const names = readWordPieces(word).flatMap(({ text }) => getName(text) ?? []);
  const others = names.filter(name => name !== 'HOME' && name !== 'PWD');
  return readWords(word, new Map([...others.map(name => [name, [name]] as const), ...variables]));
}

/**
 * The places below which all names lie that a pipeline gives to its next command. Nothing when some
 * of its text may be anything else.
 */
export function readListedNames(
  pipeline: ReadonlyArray<readonly string[]>,
  extract: (words: readonly string[]) => readonly ShellVirtualOp[],
): Omit<Listing, 'from'> | undefined {
  const [lister, ...filters] = pipeline;
  if (!lister || !listsNames(lister) || !filters.every(selectsLines)) return undefined;
  const operations = extract(lister);
  if (operations.some(({ cwdUnknown }) => cwdUnknown)) return undefined;
  // These name files without their folder, or from the top of the repository.
  const here = /^(?:ls|git)$/.test(lister[0] ?? '') ? extract(['ls']) : [];
  const folders = [...operations, ...here].flatMap(({ filePath }) => filePath ?? []);
  const [program = '', ...args] = lister;
  return { folders, onlyFiles: readFileFilter(program, args) };
}

/** Each program with the words that make it print names, and those that make it print more. */
function listsNames([program = '', ...args]: readonly string[]): boolean {
  const [needed, excluded] = LISTERS.get(program) ?? [];
  const line = args.join(' ');
  return needed?.test(line) === true && !excluded?.test(line);
}

const LISTERS: ReadonlyMap<string, readonly [needed: RegExp, excluded?: RegExp]> = new Map([
  // Where links are followed, names may lead anywhere.
  ['find', [/^/, /-(?:f?printf|f?ls|exec|ok|L|follow)/]],
  // The long form names what links lead to, and others the folder above.
  ['ls', [/^/, /(?:^| )(?:-\w*[aflgno]|--all|\S*\.[*?[])/]],
  ['grep', [/(?:^| )-\w*[lL]|--files-with/, /--(?:label|null-data)/]],
  ['rg', [/(?:^| )-\w*l|--files/, /(?:^| )-\w*L|--follow/]],
  ['git', [/^ls-files|^(?:diff|log|show|grep) .*--(?:name-only|files-with-matches)|^grep -\w*l/]],
]);

/** Passes on some of its lines and changes none. */
function selectsLines([program = '', ...args]: readonly string[]): boolean {
  if (/^(?:head|tail|sort|uniq|tac)$/.test(program)) {
    return args.every(word => /^(?:-|\d+$)/.test(word) && !/^-\w*c\w*$/.test(word));
  }
  const operands = args.filter(word => !word.startsWith('-'));
  const isWhole = !args.some(word => /^-\w*[onbcfre]|^--/.test(word));
  return /^[ef]?grep$/.test(program) && operands.length === 1 && isWhole;
}
