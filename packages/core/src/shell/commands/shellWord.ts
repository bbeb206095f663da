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
  /** The shell may run something while it expands the word. */
  isUnsafe: boolean;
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

export function readShellWord(word: string, variables: KnownVariables = FOLDERS): ShellWord {
  const pieces = readWordPieces(word);
  const bare = pieces.map(({ text, quoted }) => (quoted ? ' ' : text)).join('');
  const getValue = ({ kind, text }: WordPiece) =>
    kind === 'expansion'
      ? variables.get(/^\$(?:(\w+)|\{(\w+)\})$/.exec(text)?.slice(1).join('') ?? '')
      : undefined;
  const hasBareVariable = pieces.some(
    piece => piece.kind === 'expansion' && !piece.quoted && (getValue(piece)?.mayBeSeveral ?? true),
  );
  const isPattern = hasGlob(pieces);
  const hasBraces = /\{.*(?:,|\.\.)/s.test(bare);

  const isComputed = ({ kind, text, quoted }: WordPiece) =>
    kind !== 'literal' ||
    (!quoted && ((isPattern && /[*?[]/.test(text)) || (hasBraces && text === '{')));
  const value = pieces.map(piece => (isComputed(piece) ? '\0' : piece.text)).join('');
  const start = pieces.find(piece => piece.text);
  const startValue = start && getValue(start);
  // Names of files in a folder have no slash.
  const startsAsName = start && !start.quoted && /[*?[]/.test(start.text);
  return {
    value,
    mayBeOption: hasBareVariable || (value.startsWith('\0') && (startValue?.mayBeOption ?? true)),
    mayBeSeveral: hasBareVariable || isPattern || hasBraces,
    mayBeDevice: startValue?.mayBeDevice ?? (!startsAsName && mayBecomeDevice(value)),
    isUnsafe: pieces.some(
      ({ kind, text }) =>
        kind === 'substitution' || (kind === 'expansion' && !isPlainExpansion(text)),
    ),
  };
}

function mayBecomeDevice(value: string): boolean {
  const [start = ''] = value.split('\0', 1);
  const path = start.replace(/\/+/g, '/');
  if (path.startsWith('/dev/')) return !/^\/dev\/(?:null|stdin)$/.test(value);
  return value.includes('\0') && '/dev/'.startsWith(path);
}

/**
 * The variables that loops of the line go through, as far as the values stand there. What `read`
 * takes from elsewhere is not known, wherever the line does so.
 */
export function readLoopVariables(commands: readonly SimpleCommand[]): KnownVariables {
  const found = new Map(FOLDERS);
  const add = (name: string, next: VariableValue) => {
    const known = found.get(name);
    found.set(name, {
      mayBeOption: next.mayBeOption || known?.mayBeOption === true,
      mayBeSeveral: next.mayBeSeveral || known?.mayBeSeveral === true,
      mayBeDevice: next.mayBeDevice || known?.mayBeDevice === true,
    });
  };
  for (const { words } of commands) {
    const [first = '', ...rest] = words.slice(words.findIndex(it => !isEnvAssignmentToken(it)));
    if (first === 'read') for (const name of rest) add(name, ANYTHING);
    if (first !== 'for') continue;
    const [name = '', , ...values] = rest;
    if (values.length === 0) add(name, ANYTHING);
    for (const written of values) {
      const word = readShellWord(written);
      add(name, {
        mayBeOption: word.mayBeOption || /^(?:-|$)/.test(word.value),
        mayBeSeveral: word.mayBeSeveral || !/^[\w./@%+,:=~-]+$/.test(word.value),
        mayBeDevice: word.mayBeDevice || word.value === '',
      });
    }
  }
  return found;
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
  /^\$(?:[A-Za-z_]\w*|[?$#!]|\{#?[A-Za-z_]\w*\}|\{[A-Za-z_]\w*(?::?[-+]|%%?|##?)[\w./*-]*\}|\(\([\d\s+*/%-]+\)\))$/;
