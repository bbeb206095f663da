import { isEnvAssignmentToken } from '../../shell/commands/commandSplitting.ts';
import { readWordPieces } from '../../shell/commands/shellTokens.ts';
import { getName, type LineVariables, readWords } from '../../shell/lines/lineWords.ts';
import { type ReadOption, readOptions } from '../../shell/lines/options.ts';
import { readFileFilter } from './fileFilters.ts';
import type { Listing, ShellVirtualOp } from './operations.ts';

/**
 * The files that a word may name by the choice of the line itself. The variables that it does not set
 * are the user's own, and stand there with their names. Where he has none, `$x.git/config` is `.git/config`.
 */
export function readChosenFiles(word: string, variables: LineVariables): string[] {
  const names = readWordPieces(word).flatMap(({ text }) => getName(text) ?? []);
  const others = names.filter(name => name !== 'HOME' && name !== 'PWD');
  const own = others.map(name => [name, [process.env[name] ? name : '']] as const);
  return readWords(word, new Map([...own, ...variables]));
}

/**
 * The places below which all names lie that a pipeline gives to its next command. Nothing when some
 * of its text may be anything else.
 */
export function readListedNames(
  pipeline: ReadonlyArray<readonly string[]>,
  extract: (words: readonly string[]) => readonly ShellVirtualOp[],
): Omit<Listing, 'from'> | undefined {
  // Called for each command of a pipeline, which may be endless.
  const [lister] = pipeline;
  if (!lister || !listsNames(lister)) return undefined;
  if (!pipeline.every((words, index) => index === 0 || selectsLines(words))) return undefined;
  const operations = extract(lister);
  if (operations.some(({ cwdUnknown }) => cwdUnknown)) return undefined;
  // These name files without their folder, or from the top of the repository.
  const here = /^(?:ls|git)$/.test(lister[0] ?? '') ? extract(['ls']) : [];
  const folders = [...operations, ...here].flatMap(({ filePath }) => filePath ?? []);
  const [program = '', ...args] = lister;
  return { folders, onlyFiles: readFileFilter(program, args), isFromGit: program === 'git' };
}

/** Whether all that the program prints with these words are names of files. */
function listsNames([program = '', ...args]: readonly string[]): boolean {
  if (program === 'find') return !args.some(word => FIND_WORD_WITH_OTHER_TEXT.test(word));
  const isGit = program === 'git';
  const lister = LISTERS.get(isGit ? `git ${args[0]}` : program);
  if (!lister) return false;
  const { names, operands, files } = readCall(isGit ? args.slice(1) : args, lister.withValue);
  const { needed, mayHave, mostOperands = Number.POSITIVE_INFINITY } = lister;
  return (
    names.every(name => mayHave.test(name)) &&
    (!needed || names.some(name => needed.test(name))) &&
    operands.length <= mostOperands &&
    // `.*` is the folder above, too.
    !(program === 'ls' && [...operands, ...files].some(word => /(?:^|\/)\.[*?[]/.test(word)))
  );
}

/** Where links are followed, names may lead anywhere. */
const FIND_WORD_WITH_OTHER_TEXT = /^-(?:f?print(?!0?$)|f?ls|exec|ok|L$|follow)/;

interface Lister {
  /** Without one of these options it prints something else. */
  needed?: RegExp;
  /** All that leave the output a list of whole names. */
  mayHave: RegExp;
  withValue?: ReadonlySet<string>;
  /** In front of `--`. One more may be the name of a commit, and a commit may have any names in it. */
  mostOperands?: number;
}

const NAMING = /^(?:-[lL]|--files-with(?:-matches|out-match))$/;
const GREP: Lister = {
  needed: NAMING,
  mayHave:
    /^(?:-[lLrRinwxvEFGPshHIeq]|--(?:files-with(?:-matches|out-match)|recursive|ignore-case|regexp|include|exclude|exclude-dir))$/,
  withValue: new Set(
    '-e -f -m -A -B -C -D -d --regexp --include --exclude --exclude-dir'.split(' '),
  ),
};

const LISTERS: ReadonlyMap<string, Lister> = new Map([
  // No sizes, nothing of what links lead to.
  ['ls', { mayHave: /^(?:-[1ACdrRtSUvXcu]|--color=?)$/ }],
  ['grep', GREP],
  ['egrep', GREP],
  ['fgrep', GREP],
  [
    'rg',
    {
      needed: /^(?:-l|--files(?:-with-matches|-without-match)?)$/,
      mayHave:
        /^(?:-[lginswvFPSUtTu.e]|--(?:files(?:-with-matches|-without-match)?|i?glob|type(?:-not)?|hidden|no-ignore|ignore-case|regexp|sort))$/,
      withValue: new Set(
        '-e -f -g -t -T -m -A -B -C -M -E -r -d -j --regexp --glob --iglob --type --type-not --sort'.split(
          ' ',
        ),
      ),
    },
  ],
  [
    'git ls-files',
    { mayHave: /^(?:-[comdzt]|--(?:cached|others|modified|deleted|exclude-standard))$/ },
  ],
  ['git diff', { needed: /^--name-only$/, mayHave: /^--(?:name-only|relative)$/, mostOperands: 0 }],
  ['git grep', { ...GREP, mostOperands: 1 }],
]);

/** `operands` stand in front of `--`, and `files` behind it. */
function readCall(args: readonly string[], withValue: ReadonlySet<string> = new Set()) {
  const names: string[] = [];
  const operands: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const { options, end } = readOptions(args, index, withValue);
    // `--relative=a` cuts `a../key` down to `../key`, and `--relative` does not.
    const isUnknown = (it: ReadOption) => it.value !== undefined && !withValue.has(it.name);
    names.push(...options.map(it => (isUnknown(it) ? `${it.name}=` : it.name)));
    if (end > index && args[end - 1] === '--') return { names, operands, files: args.slice(end) };
    if (end < args.length) operands.push(args[end]!);
    index = end;
  }
  return { names, operands, files: [] };
}

/** Passes on some of its lines and changes none. */
function selectsLines([program = '', ...args]: readonly string[]): boolean {
  // `tac -sa` makes `../key` of `a../key`.
  if (program === 'tac') return args.length === 0;
  if (/^(?:head|tail|sort|uniq)$/.test(program)) {
    return args.every(word =>
      /^(?:-[abd-zA-Z\d]*|\+?\d+|--lines=\d+|--unique|--reverse)$/.test(word),
    );
  }
  const operands = args.filter(word => !word.startsWith('-'));
  const isWhole = !args.some(word => /^-\w*[onbcfre]|^--/.test(word));
  return /^[ef]?grep$/.test(program) && operands.length === 1 && isWhole;
}

/** The shell leaves out the signs between these names: `.` and `./a` become `../a`. */
export function joinsNames(pipeline: ReadonlyArray<readonly string[]>): boolean {
  return pipeline.some(words => words.includes('-print0'));
}

/** Whether a command takes each name that it reads as a whole, as far as its own words tell. */
export function takesWholeNames(words: readonly string[]): boolean {
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  const [program, ...args] = words.slice(Math.max(first, 0));
  if (program === 'read') {
    const isPlain = words.slice(0, first).every(word => word === 'IFS=');
    return isPlain && args.filter(word => word !== '-r').length <= 1;
  }
  if (program !== 'xargs') return true;
  const { options } = readOptions(args, 0, XARGS_VALUES);
  return options.every(
    ({ name, value = '' }) => !/^(?:-d|--delimiter)$/.test(name) || /^(?:\\n|\\0|\n)$/.test(value),
  );
}

const XARGS_VALUES: ReadonlySet<string> = new Set(
  '-a -d -E -I -L -n -P -s --delimiter --max-args --max-procs'.split(' '),
);
