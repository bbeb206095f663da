// leaf
import { hasGlob } from './commandSplitting.ts';
import { readWordPieces, type WordPiece } from './shellTokens.ts';

/** What can be said of a word before the shell has expanded it. */
export interface ShellWord {
  /** Without quotes; a NUL stands for each piece that the shell computes. */
  value: string;
  /** A variable may hold `-o`, and a file may be called so. */
  mayBeOption: boolean;
  mayBeSeveral: boolean;
  /** The shell may run something while it expands the word. */
  isUnsafe: boolean;
}

export function readShellWord(word: string): ShellWord {
  const pieces = readWordPieces(word);
  const bare = pieces.map(({ text, quoted }) => (quoted ? ' ' : text)).join('');
  const hasBareVariable = pieces.some(({ kind, quoted }) => kind === 'expansion' && !quoted);
  const isPattern = hasGlob(pieces);
  const hasBraces = /\{.*(?:,|\.\.)/s.test(bare);

  const isComputed = ({ kind, text, quoted }: WordPiece) =>
    kind !== 'literal' ||
    (!quoted && ((isPattern && /[*?[]/.test(text)) || (hasBraces && text === '{')));
  const value = pieces.map(piece => (isComputed(piece) ? '\0' : piece.text)).join('');
  const start = pieces.find(piece => piece.text);
  const startsAsPath = start?.quoted && /^\$(?:HOME|PWD|\{HOME\}|\{PWD\})$/.test(start.text);
  return {
    value,
    mayBeOption: hasBareVariable || (value.startsWith('\0') && !startsAsPath),
    mayBeSeveral: hasBareVariable || isPattern || hasBraces,
    isUnsafe: pieces.some(
      ({ kind, text }) =>
        kind === 'substitution' || (kind === 'expansion' && !isPlainExpansion(text)),
    ),
  };
}

/**
 * Others may assign, ask for a prompt string or evaluate what a variable holds, and all of these
 * can run commands. `$_` and `BASH_…` hold text of the line itself.
 */
export function isPlainExpansion(expansion: string): boolean {
  return PLAIN_EXPANSION.test(expansion) && !/^\$\{?#?(?:_\b|BASH)/.test(expansion);
}

const PLAIN_EXPANSION =
  /^\$(?:[A-Za-z_]\w*|[?$#!]|\{#?[A-Za-z_]\w*\}|\{[A-Za-z_]\w*(?::?[-+]|%%?|##?)[\w./*-]*\}|\(\([\d\s+*/%-]+\)\))$/;
