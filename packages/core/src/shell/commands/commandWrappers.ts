import {
  hasGlob,
  isEnvAssignmentToken,
  skipAssignments,
  splitCommands,
  stripSymmetricQuotes,
  takeLeadingToken,
} from './commandSplitting.ts';
import { getKnownProgramName } from './programName.ts';
import { readWordPieces, scanShellTokens, stripQuoting } from './shellTokens.ts';

/**
 * The inner command of `bash -c '…'` when it is certain to be all that runs, else the line as it
 * is. Whatever decides on a command must use this one and not `stripShellWrapper`.
 */
export function unwrapWholeCommand(line: string): string {
  const tokens = scanShellTokens(line);
  const words = tokens?.map(token => token.text) ?? [];
  const isOnlyWords = tokens?.every(token => token.kind === 'word');
  // Comments are no tokens.
  if (!isOnlyWords || line.slice(tokens?.at(-1)?.end).trim()) return line;

  const shell = getKnownProgramName(words[0] ?? '');
  if (shell !== 'bash' && shell !== 'sh') return line;
  const marker = words.findIndex((word, index) => index > 0 && !PLAIN_SHELL_FLAG.test(word));
  if (!PLAIN_SHELL_MARKER.test(words[marker] ?? '') || words.length !== marker + 2) return line;

  const inner = readInnerCommand(words[marker + 1] ?? '');
  if (!inner?.trim() || (shell === 'sh' && !READ_BY_ALL_SHELLS.test(inner))) return line;
  return mayShowStartFiles(words.slice(1, marker + 1), inner) ? line : inner;
}

/**
 * `bash -lc env` shows the keys that `~/.profile` sets, and `bash -lxc ls` all of that file. This process
 * need not have them, and hides only those that it knows.
 */
function mayShowStartFiles(flags: readonly string[], inner: string): boolean {
  const readsThem = flags.some(flag => /^(?:-[a-z]*[il]|--login$)/.test(flag));
  return readsThem && (flags.some(flag => /^-[a-z]*x/.test(flag)) || SHOWS_ENVIRONMENT.test(inner));
}

const SHOWS_ENVIRONMENT =
  /(?:^|[\s;&|(/])(?:env|printenv|ps|pgrep|pstree|set)(?=$|[\s;&|)])|\$\{?!?\w*(?:KEY|TOKEN|SECRET|PASS|CREDENTIAL|_PW|SESSION)/i;

/**
 * Commands are judged by the rules of `bash`. For a plain `sh`, `ls &>/dev/null ./x` are two commands,
 * `[[ a > b ]]` writes, and `$'a\'` is complete.
 */
const READ_BY_ALL_SHELLS = /^(?:[\w\s./:=@%+,~*?|;"'-]|&&|\\[^\n])*$/;

/** Flags that neither name a file to run first nor change how the command is read. */
const PLAIN_SHELL_FLAG = /^(?:-[eilux]+|--login|--norc|--noprofile)$/;
const PLAIN_SHELL_MARKER = /^-[eilux]*c[eilux]*$/;

/** What the outer shell hands over. The inner one expands it once more, so it must be known. */
function readInnerCommand(word: string): string | undefined {
  if (/^'[^']*'$/.test(word)) return word.slice(1, -1);
  if (/^[\w./-]+$/.test(word)) return word;
  if (!/^"(?:[^"\\]|\\.)*"$/s.test(word)) return undefined;
  const pieces = readWordPieces(word);
  if (pieces.some(piece => piece.kind !== 'literal')) return undefined;
  return pieces.map(piece => piece.text).join('');
}

/**
 * The words of one simple command, program first. Nothing when there is anything more in the text
 * (an operator, a redirection, an assignment) or a word that only the shell can work out.
 */
export function tokeniseSegment(segment: string): string[] | undefined {
  const tokens = scanShellTokens(segment.trim());
  if (!tokens?.length || tokens.some(token => token.kind !== 'word')) return undefined;
  const words = tokens.map(token => token.text);
  if (isEnvAssignmentToken(words[0] ?? '') || words.some(isComputedWord)) return undefined;
  return words.map(stripQuoting);
}

function isComputedWord(word: string): boolean {
  const pieces = readWordPieces(word);
  const bare = pieces.map(({ text, quoted }) => (quoted ? ' ' : text)).join('');
  return (
    pieces.some(piece => piece.kind !== 'literal') ||
    hasGlob(pieces) ||
    /^~|^[^{]*\{.*(?:,|\.\.)/s.test(bare)
  );
}

/**
 * The inner command of a wrapper, for one segment. What stands in front of the wrapper or behind
 * the inner command is lost: only for looking into a command, never for allowing it.
 */
export function stripShellWrapper(line: string): string {
  const trimmed = line.trim();
  return findInnerCommand(trimmed)?.inner || trimmed;
}

export interface WrappedCommand {
  /** All before the inner command, assignments and marker included. */
  wrapper: string[];
  inner: string;
  quote: string;
  extra: string;
}

export function findInnerCommand(line: string): WrappedCommand | undefined {
  const wrapper = skipAssignments(line);
  if (!wrapper || !isKnownMonitorWrapperToken(wrapper.token)) return undefined;
  const { flags, flagsWithValue, runsRest } = getWrapperSyntax(wrapper.token);

  let next = takeLeadingToken(wrapper.rest);
  while (next && !isMonitorCommandMarker(wrapper.token, next.token)) {
    const flag = normalizeWord(next.token);
    if (flagsWithValue.has(flag)) next = takeLeadingToken(next.rest);
    else if (!flags.test(flag)) return undefined;
    next = next && takeLeadingToken(next.rest);
  }
  const command = next && takeLeadingToken(next.rest);
  if (!next || !command) return undefined;

  const before = line.slice(0, line.length - next.rest.length);
  const { value, quote } = stripSymmetricQuotes(command.token);
  const takesRest = !quote && runsRest;
  return {
    wrapper: (scanShellTokens(before) ?? []).map(token => token.text),
    inner: takesRest ? next.rest.trimStart() : value,
    quote,
    extra: takesRest ? '' : command.rest,
  };
}

/** The segments of a line, those inside of wrappers instead of the wrappers. */
export function getCommandSegments(command: string, depth = 0): string[] {
  return splitCommands(command).flatMap(segment => {
    const inner = stripShellWrapper(segment);
    if (inner === segment.trim()) return [segment];
    return depth < MAX_WRAPPER_DEPTH ? getCommandSegments(inner, depth + 1) : [inner];
  });
}

const MAX_WRAPPER_DEPTH = 3;

export function isKnownMonitorWrapperToken(word: string): boolean {
  return WRAPPER_NAMES.test(getBaseName(word));
}

export function isMonitorCommandMarker(wrapper: string, word: string): boolean {
  const marker = normalizeWord(word);
  const name = normalizeExecutableName(wrapper);
  if (name === 'cmd') return marker === '/c';
  if (isPowerShell(name)) return marker === '-command' || marker === '-c';
  return /^-(?=[a-z]*$).*c/.test(marker);
}

const WRAPPER_NAMES = /^(?:sh|bash|zsh|cmd|powershell|pwsh)(?:\.exe)?$/;

function getWrapperSyntax(wrapper: string) {
  const name = normalizeExecutableName(wrapper);
  if (name === 'cmd') return CMD_SYNTAX;
  return isPowerShell(name) ? POWERSHELL_SYNTAX : SH_SYNTAX;
}

const CMD_SYNTAX = {
  flags: /^\/(?:[dsqau]|[efv]:(?:on|off))$/,
  flagsWithValue: new Set<string>(),
  runsRest: true,
};
const POWERSHELL_SYNTAX = {
  flags: /^-(?:noprofile|nologo|noninteractive|mta|sta)$/,
  flagsWithValue: new Set(['-executionpolicy', '-ep', '-windowstyle', '-version']),
  runsRest: true,
};
const SH_SYNTAX = {
  flags: /^(?:[-+][abefhiklmnprtuvx]+|--(?:login|norc|noprofile|posix|restricted|verbose))$/,
  flagsWithValue: new Set(['-o', '+o', '--rcfile', '--init-file']),
  runsRest: false,
};

function isPowerShell(name: string): boolean {
  return name === 'powershell' || name === 'pwsh';
}

export function consumeOptionsWithValues(
  words: readonly string[],
  start: number,
  withValue: ReadonlySet<string>,
): number {
  let index = start;
  while (isOptionToken(words[index])) {
    const option = words[index++]!;
    if (option === '--') break;
    if (takesNextWord(option, withValue)) index++;
  }
  return Math.min(index, words.length);
}

/** The words behind the program that are neither options nor their values. */
export function commandArguments(
  words: readonly string[],
  withValue: ReadonlySet<string>,
): string[] {
  const found: string[] = [];
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!;
    if (word === '--') return [...found, ...words.slice(index + 1)];
    if (!isOptionToken(word)) found.push(word);
    else if (takesNextWord(word, withValue)) index++;
  }
  return found;
}

export function isOptionToken(word: string | undefined): boolean {
  return word !== undefined && word.length > 1 && word.startsWith('-');
}

/** Of short options in one word, the first that takes a value takes all that follows it. */
export function takesNextWord(option: string, withValue: ReadonlySet<string>): boolean {
  if (option.startsWith('--')) return withValue.has(option);
  const letters = [...option.slice(1)];
  const position = letters.findIndex(letter => withValue.has(`-${letter}`));
  return position >= 0 && position === letters.length - 1;
}

/** `C:\Tools\Git.EXE` is `git`. */
export function normalizeExecutableName(word: string): string {
  return getBaseName(word).replace(/\.(?:exe|cmd|bat)$/, '');
}

function getBaseName(word: string): string {
  return normalizeWord(word).replace(/^.*[/\\]/s, '');
}

function normalizeWord(word: string): string {
  return stripSymmetricQuotes(word).value.toLowerCase();
}
