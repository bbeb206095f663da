import { hasGlob, isEnvAssignmentToken, type SimpleCommand } from './commandSplitting.ts';
import { readWordPieces, type WordPiece } from './shellTokens.ts';

/** What can be said of a word before the shell has expanded it. */
export interface ShellWord {
  /** Without quotes; a NUL stands for each piece that the shell computes. */
  value: string;
  /** A variable may hold `-o`, and a file may be called so. */
  mayBeOption: boolean;
  mayBeSeveral: boolean;
  /** `bash` opens connections for `/dev/tcp/host/port`, and an expansion may bring any part of it. */
  mayBeDevice: boolean;
  /** The shell may run something while it expands the word, and the text does not tell what. */
  isUnsafe: boolean;
  /** A substitution in it runs commands that stand in the line. */
  runsCommands: boolean;
}

/** What is known of a variable's value without running the line. */
export type VariableValue = Pick<ShellWord, 'mayBeOption' | 'mayBeSeveral' | 'mayBeDevice'>;
export type KnownVariables = ReadonlyMap<string, VariableValue>;

/** The user's own folders may have blanks in their names. */
const FOLDER: VariableValue = { mayBeOption: false, mayBeSeveral: true, mayBeDevice: false };
const FOLDERS: KnownVariables = new Map([
  ['HOME', FOLDER],
  ['PWD', FOLDER],
]);

/** Stands among the variables for the files of the folder, whose names the shell puts in for `*`. */
export const FILE_NAMES = '*';

export function readShellWord(word: string, variables: KnownVariables = FOLDERS): ShellWord {
  const pieces = readWordPieces(word);
  const bare = pieces.map(({ text, quoted }) => (quoted ? ' ' : text)).join('');
  const hasBareVariable = pieces.some(
    piece =>
      piece.kind !== 'literal' &&
      !piece.quoted &&
      (getValue(piece, variables)?.mayBeSeveral ?? true),
  );
  // Prints ids of commits and names of branches, and these never begin with a dash.
  const isRevision = REVISION.test(word);
  const isPattern = hasGlob(pieces);
  const hasBraces = /\{.*(?:,|\.\.)/s.test(bare);

  const isComputed = ({ kind, text, quoted }: WordPiece) =>
    kind !== 'literal' ||
    (!quoted && ((isPattern && /[*?[]/.test(text)) || (hasBraces && text === '{')));
  const value = pieces.map(piece => (isComputed(piece) ? '\0' : piece.text)).join('');
  const start = pieces.find(piece => piece.text);
  const startValue = start && getValue(start, variables);
  // Names of files in a folder have no slash.
  const startsAsName = start?.kind === 'literal' && !start.quoted && /[*?[]/.test(start.text);
  const startsAsOption = startsAsName
    ? (variables.get(FILE_NAMES)?.mayBeOption ?? true)
    : (startValue?.mayBeOption ?? true);
  return {
    value,
    mayBeOption: !isRevision && (hasBareVariable || (value.startsWith('\0') && startsAsOption)),
    mayBeSeveral: hasBareVariable || isPattern || hasBraces,
    mayBeDevice: startValue?.mayBeDevice ?? (!startsAsName && mayBecomeDevice(value)),
    isUnsafe: pieces.some(({ kind, text }) => kind === 'expansion' && !isPlainExpansion(text)),
    runsCommands: pieces.some(({ kind }) => kind === 'substitution'),
  };
}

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

const REVISION =
  /^"?\$\(git (?:(?:merge-base|rev-parse)(?: (?!-)[\w./@~^]+)+|describe(?: --(?:tags|always|abbrev=\d+))*|branch --show-current)\)"?[\w./@~^]*$/;

function mayBecomeDevice(value: string): boolean {
  const [start = ''] = value.split('\0', 1);
  const path = start.replace(/\/+/g, '/');
  if (path.startsWith('/dev/')) return !/^\/dev\/(?:null|stdin)$/.test(value);
  return value.includes('\0') && '/dev/'.startsWith(path);
}

/**
 * The variables that the line sets, as far as the values stand there. What `read` takes from elsewhere
 * is not known, wherever the line does so. `fileNames` says what `*` may become.
 */
export function readLineVariables(
  commands: readonly SimpleCommand[],
  fileNames?: VariableValue,
): KnownVariables {
  const found = new Map(FOLDERS);
  if (fileNames) found.set(FILE_NAMES, fileNames);
  const add = (name: string, next: VariableValue) => {
    const known = found.get(name);
    found.set(name, {
      mayBeOption: next.mayBeOption || known?.mayBeOption === true,
      mayBeSeveral: next.mayBeSeveral || known?.mayBeSeveral === true,
      mayBeDevice: next.mayBeDevice || known?.mayBeDevice === true,
    });
  };
  // In a loop, `y=$x` may come after the `x=-o` that stands behind it. Each round only adds.
  let before: string;
  do {
    before = JSON.stringify([...found]);
    for (const { words } of commands) addFrom(words);
  } while (JSON.stringify([...found]) !== before);
  return found;

  function addFrom(words: readonly string[]): void {
    const firstWord = words.findIndex(it => !isEnvAssignmentToken(it));
    if (firstWord < 0) for (const word of words) addAssigned(word);
    const [first = '', ...rest] = words.slice(firstWord);
    if (first === 'read') for (const name of rest) add(name, ANYTHING);
    if (first !== 'for') return;
    const [name = '', , ...values] = rest;
    if (values.length === 0) add(name, ANYTHING);
    for (const written of values) add(name, readValue(written));
  }

  function addAssigned(word: string): void {
    const [, name = '', sign, value = ''] = /^(\w+)(.*?=)(.*)$/s.exec(word) ?? [];
    add(name, sign === '=' ? readValue(value) : ANYTHING);
  }

  function readValue(written: string): VariableValue {
    const word = readShellWord(written, found);
    return {
      mayBeOption: word.mayBeOption || /^(?:-|$)/.test(word.value),
      mayBeSeveral: word.mayBeSeveral || !/^[\w./@%+,:=~-]+$/.test(word.value),
      // `/dev` alone is none, but what follows may make it one.
      mayBeDevice: word.mayBeDevice || '/dev/'.startsWith(word.value.replace(/\/+/g, '/')),
    };
  }
}

const ANYTHING: VariableValue = { mayBeOption: true, mayBeSeveral: true, mayBeDevice: true };

/**
 * Others may assign, ask for a prompt string or evaluate what a variable holds, and all of these
 * can run commands. `$_` and `BASH_…` hold text of the line itself.
 */
export function isPlainExpansion(expansion: string): boolean {
  return PLAIN_EXPANSION.test(expansion) && !/^\$\{?#?(?:_\b|BASH)/.test(expansion);
}

const PLAIN_EXPANSION =
  /^\$(?:[A-Za-z_]\w*|[\d?$#!]|\{#?[A-Za-z_]\w*\}|\{[A-Za-z_]\w*(?::?[-+]|%%?|##?)[\w./*-]*\}|\(\([\d\s+*/%-]+\)\))$/;
