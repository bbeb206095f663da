import { expandBraces } from './braceExpansion.ts';
import {
  hasGlob,
  isEnvAssignmentToken,
  leaveOutTime,
  type SimpleCommand,
} from './commandSplitting.ts';
import { readWordPieces, type WordPiece } from './shellTokens.ts';

/** What can be said of a word before the shell has expanded it. */
export interface ShellWord {
  /** Without quotes; a NUL stands for each piece that the shell computes. */
  value: string;
  /** A variable may hold `-o`, and a file may be called so. */
  mayBeOption: boolean;
  mayBeSeveral: boolean;
  /** An empty variable without quotes leaves no word, and the next one takes its place. */
  mayVanish: boolean;
  /** `bash` opens connections for `/dev/tcp/host/port`, and an expansion may bring any part of it. */
  mayBeDevice: boolean;
  /** Its expansion may run something that the text does not tell, or fill the memory. */
  isUnsafe: boolean;
  /** A substitution in it runs commands that stand in the line. */
  runsCommands: boolean;
}

/** What is known of a variable's value without running the line. */
export interface VariableValue
  extends Pick<ShellWord, 'mayBeOption' | 'mayBeSeveral' | 'mayBeDevice'> {
  /** Sums evaluate what a variable holds, and that is harmless only for a number. */
  isNumber?: boolean;
}
export type KnownVariables = ReadonlyMap<string, VariableValue>;

/** The user's own folders may have blanks in their names. */
const FOLDER: VariableValue = { mayBeOption: false, mayBeSeveral: true, mayBeDevice: false };
const FOLDERS: KnownVariables = new Map([
  ['HOME', FOLDER],
  ['PWD', FOLDER],
]);

/** Stands among the variables for the files of the folder, whose names the shell puts in for `*`. */
export const FILE_NAMES = '*';

export function readShellWord(written: string, variables: KnownVariables = FOLDERS): ShellWord {
  // `~+` is the working folder, `~-` the one before it, and `~a` the home of another user.
  const word = written.replace(/^~[\w.+-]+(?=\/|$)/, '"$OLDPWD"');
  const pieces = readWordPieces(word);
  const bare = pieces.map(({ text, quoted }) => (quoted ? ' ' : text)).join('');
  const hasBareVariable = pieces.some(
    piece =>
      piece.kind !== 'literal' &&
      !piece.quoted &&
      (getValue(piece, variables)?.mayBeSeveral ?? true),
  );
  // Prints ids of commits. Names of branches and tags may begin with a dash.
  const isRevision = REVISION.test(word);
  const isPattern = hasGlob(pieces);
  const hasBraces = /^[^{]*\{.*(?:,|\.\.)/s.test(bare);

  const isComputed = ({ kind, text, quoted }: WordPiece) =>
    kind !== 'literal' ||
    (!quoted && ((isPattern && /[*?[]/.test(text)) || (hasBraces && text === '{')));
  const value = pieces.map(piece => (isComputed(piece) ? '\0' : piece.text)).join('');
  // Any variable may be empty, since the line may use it before it is set. What follows begins the word then.
  const filled = pieces.filter(piece => piece.text);
  const isUnknown = (piece: WordPiece) => !getValue(piece, variables);
  const startAt = filled.findIndex(isUnknown);
  const start = filled[startAt];
  const known = filled.slice(0, start ? startAt : undefined).map(it => getValue(it, variables));
  // Names of files in a folder have no slash.
  const startsAsName = start?.kind === 'literal' && !start.quoted && /[*?[]/.test(start.text);
  const startsAsOption = startsAsName
    ? (variables.get(FILE_NAMES)?.mayBeOption ?? true)
    : start !== undefined && (isComputed(start) || start.text.startsWith('-'));
  return {
    value,
    mayBeOption:
      !isRevision &&
      (hasBareVariable ||
        (value.startsWith('\0') && (startsAsOption || known.some(it => it?.mayBeOption)))),
    mayBeSeveral: hasBareVariable || isPattern || hasBraces,
    mayVanish: pieces.every(
      ({ kind, text, quoted }) =>
        !quoted && (kind === 'expansion' || kind === 'substitution') && !ONE_WORD.test(text),
    ),
    mayBeDevice:
      known.some(it => it?.mayBeDevice) ||
      (!startsAsName && mayBecomeDevice(value.slice(known.length))),
    isUnsafe:
      (hasBraces && fillsMemory(pieces)) ||
      pieces.some(({ kind, text }) => kind === 'expansion' && !isPlainExpansion(text, variables)),
    runsCommands: pieces.some(({ kind }) => kind === 'substitution'),
  };
}

/** The shell makes all words of `{1..999999999}` before it does anything else. */
function fillsMemory(pieces: readonly WordPiece[]): boolean {
  const bare = pieces.map(({ kind, text, quoted }) => (quoted || kind !== 'literal' ? 'x' : text));
  return expandBraces(bare.join(''), MAX_BRACE_WORDS) === undefined;
}

const MAX_BRACE_WORDS = 10_000;

function getValue({ kind, text }: WordPiece, variables: KnownVariables): VariableValue | undefined {
  if (kind !== 'expansion') return undefined;
  return variables.get(/^\$(?:(\w+)|\{(\w+)\})$/.exec(text)?.slice(1).join('') ?? '');
}

/** Whether an expansion without quotes may bring more than one word. */
export function isSplitByShell(word: string, variables: KnownVariables): boolean {
  return readWordPieces(word).some(
    piece =>
      (piece.kind === 'expansion' || piece.kind === 'substitution') &&
      !piece.quoted &&
      !ONE_WORD.test(piece.text) &&
      (getValue(piece, variables)?.mayBeSeveral ?? true),
  );
}

/** Sums and other numbers, and the name of what a program in `<(…)` prints. */
const ONE_WORD = /^(?:[<>]\(|\$(?:\(\(|\{?#|[?$!]$))/;

const REVISION = /^"?\$\(git (?:merge-base|rev-parse)(?: (?!-)[\w./@~^]+)+\)"?[\w./@~^]*$/;

function mayBecomeDevice(value: string): boolean {
  const [start = ''] = value.split('\0', 1);
  const path = start.replace(/\/+/g, '/');
  if (path.startsWith('/dev/')) return !/^\/dev\/(?:null|stdin)$/.test(value);
  return value.includes('\0') && '/dev/'.startsWith(path);
}

/**
 * The variables that the line sets, as far as the values stand there. What `read` takes from elsewhere
 * is not known, wherever the line does so. `fileNames` says what `*` may become, and `outside` what
 * a line around this one has set: `$(false && x=a; find . $x)` uses that.
 */
export function readLineVariables(
  commands: readonly SimpleCommand[],
  fileNames?: VariableValue,
  outside: KnownVariables = FOLDERS,
): KnownVariables {
  const found = new Map(outside);
  found.delete(FILE_NAMES);
  if (fileNames) found.set(FILE_NAMES, fileNames);
  const add = (name: string, next: VariableValue) => {
    const known = found.get(name);
    found.set(name, {
      mayBeOption: next.mayBeOption || known?.mayBeOption === true,
      mayBeSeveral: next.mayBeSeveral || known?.mayBeSeveral === true,
      mayBeDevice: next.mayBeDevice || known?.mayBeDevice === true,
      // Before the line sets it, it may have come with the environment.
      isNumber: next.isNumber === true && known?.isNumber !== false && !(name in process.env),
    });
  };
  // In a loop, `y=$x` may come after the `x=-o` that stands behind it. Each round only adds.
  let before: string;
  do {
    before = JSON.stringify([...found]);
    for (const { words } of commands) addFrom(words);
  } while (JSON.stringify([...found]) !== before);
  return found;

  function addFrom(given: readonly string[]): void {
    const words = leaveOutTime(given);
    const firstWord = words.findIndex(it => !isEnvAssignmentToken(it));
    if (firstWord < 0) for (const word of words) addAssigned(word);
    const [first = '', ...rest] = words.slice(firstWord);
    if (firstWord >= 0 && readShellWord(first).value === 'read') {
      for (const word of ['REPLY', ...rest]) add(readShellWord(word).value, ANYTHING);
    }
    if (first !== 'for') return;
    const [name = '', , ...values] = rest;
    if (values.length === 0) add(name, ANYTHING);
    for (const written of values) add(name, COMMITS.test(written) ? COMMIT : readValue(written));
  }

  function addAssigned(word: string): void {
    const [, name = '', sign, value = ''] = /^(\w+)(?!\w)([^=]*=)(.*)$/s.exec(word) ?? [];
    // Only a loop takes the numbers one by one.
    const isList = /^(?:\{|\$\(seq )/.test(value);
    add(name, sign === '=' && !isList ? readValue(value) : ANYTHING);
  }

  function readValue(written: string): VariableValue {
    const word = readShellWord(written, found);
    if (/^\d{1,15}$/.test(word.value) || NUMBERS.test(written)) return NUMBER;
    if (isPlainSum(written, found)) return { ...NUMBER, mayBeOption: true };
    return {
      mayBeOption: word.mayBeOption || /^(?:-|$)/.test(word.value),
      mayBeSeveral:
        !REVISION.test(written) && (word.mayBeSeveral || !/^[\w./@%+,:=~-]+$/.test(word.value)),
      // `/dev` alone is none, but what follows may make it one.
      mayBeDevice: word.mayBeDevice || '/dev/'.startsWith(word.value.replace(/\/+/g, '/')),
    };
  }
}

const NUMBER: VariableValue = {
  mayBeOption: false,
  mayBeSeveral: false,
  mayBeDevice: false,
  isNumber: true,
};
/** Those that a loop goes through, and what `wc` counts in one file. */
const NUMBERS =
  /^(?:\{\d{1,9}\.\.\d{1,9}\}|\$\(seq(?: \d{1,9}){1,3}\)|\$\(wc -[clmw] < ?"?[\w./${}-]+"?\))$/;

/**
 * Prints nothing but their ids, which a loop takes one by one. Beside them, `git log` shows who has signed a
 * commit where the user wants to know it, and such a name may be anything.
 */
const COMMITS =
  /^\$\(git rev-list(?: (?:-n ?\d+|-\d+|--(?:max-count=\d+|reverse|no-merges|all)|(?!-)[\w./@~^]+))+\)$/;
const COMMIT: VariableValue = { mayBeOption: false, mayBeSeveral: false, mayBeDevice: false };

const ANYTHING: VariableValue = { mayBeOption: true, mayBeSeveral: true, mayBeDevice: true };

/**
 * Others may assign, ask for a prompt string or evaluate what a variable holds, and all of these
 * can run commands. `$_` and `BASH_…` hold text of the line itself.
 */
export function isPlainExpansion(expansion: string, variables?: KnownVariables): boolean {
  if (variables && isPlainSum(expansion, variables)) return true;
  return PLAIN_EXPANSION.test(expansion) && !/^\$\{?#?(?:_\b|BASH)/.test(expansion);
}

/** Of numbers, and of variables that hold some. Parentheses could as well be those of commands. */
function isPlainSum(expansion: string, variables: KnownVariables): boolean {
  const [, sum] = /^\$\(\(([\w\s$+*/%<>=!&|?:-]+)\)\)$/.exec(expansion) ?? [];
  if (sum === undefined || /=/.test(sum.replace(/[<>=!]=/g, ''))) return false;
  const names = sum.match(/\b[A-Za-z_]\w*/g) ?? [];
  return (
    !/\$(?![A-Za-z_])/.test(sum) && names.every(name => variables.get(name)?.isNumber === true)
  );
}

const PLAIN_EXPANSION = new RegExp(
  `^\\$(?:${[
    '[A-Za-z_]\\w*|[\\d?$#!]|\\{#?[A-Za-z_]\\w*\\}|\\(\\([\\d\\s+*/%-]+\\)\\)',
    '\\{[A-Za-z_]\\w*(?::?[-+]|%%?|##?)[\\w./*-]*\\}',
    // A piece of the value, another letter case, or some of its text replaced.
    '\\{[A-Za-z_]\\w*(?::(?:\\d+| -\\d+)(?::-?\\d+)?|\\^\\^?|,,?|//?[\\w.-]+(?:/[\\w.-]*)?)\\}',
  ].join('|')})$`,
);
