import { readWordPieces, type ShellToken, scanShellTokens, type WordPiece } from './shellTokens.ts';

export interface SimpleCommand {
  start: number;
  end: number;
  /** As written, assignments included. */
  words: string[];
  /** A here-document has its delimiter as target. */
  redirects: { operator: string; target: string | undefined; variable?: string }[];
  /** The control operator behind it. */
  endsWith: string;
  /** There for the condition of `while` and `until`. */
  beginsLoop?: true;
  /** Behind `!`, `|` or `||`. After a `cd` there, the line may go on with `&&` in the folder where it was. */
  mayLeaveFolder?: true;
}

/** The simple commands of a line, in order. Nothing when a quote stays open. */
export function readSimpleCommands(line: string): SimpleCommand[] | undefined {
  const tokens = scanShellTokens(line);
  return tokens && groupIntoCommands(tokens);
}

/** Words that only give a line its structure (`if`, `{`, `!`) are no part of a command. */
export function groupIntoCommands(tokens: readonly ShellToken[]): SimpleCommand[] {
  const commands: SimpleCommand[] = [];
  let current: SimpleCommand | undefined;
  let beginsLoop = false;
  let mayLeaveFolder = false;
  for (const [index, token] of tokens.entries()) {
    if (token.kind === 'heredoc') continue;
    if (token.kind === 'control') {
      // A pipe goes on in the next line.
      if (current || token.text !== '\n') mayLeaveFolder = token.text.startsWith('|');
      if (current) current.endsWith = token.text;
      current = undefined;
      continue;
    }
    if (!current && token.kind === 'word' && STRUCTURE_WORDS.has(token.text)) {
      beginsLoop ||= /^(?:while|until)$/.test(token.text);
      mayLeaveFolder ||= token.text === '!';
      continue;
    }
    if (!current) {
      current = { start: token.start, end: 0, words: [], redirects: [], endsWith: '' };
      if (beginsLoop) current.beginsLoop = true;
      if (mayLeaveFolder) current.mayLeaveFolder = true;
      beginsLoop = false;
      commands.push(current);
    }
    current.end = token.end;
    if (token.kind === 'redirect') {
      const target = tokens[index + 1];
      const text = target?.kind === 'word' ? target.text : undefined;
      current.redirects.push({
        operator: token.text,
        target: text,
        ...(token.variable && { variable: token.variable }),
      });
    } else if (tokens[index - 1]?.kind !== 'redirect') {
      current.words.push(token.text);
    }
  }
  return commands;
}

/** `a | *.b)` of a `case` looks like two commands. */
export function leaveOutPatterns(tokens: readonly ShellToken[]): ShellToken[] {
  const rest: ShellToken[] = [];
  for (const token of tokens) {
    if (token.endsPattern) {
      while (rest.at(-1)?.kind === 'word' || rest.at(-1)?.text === '|') rest.pop();
    }
    rest.push(token);
  }
  return rest;
}

/** `time` and `time -p` stand in front of commands of the shell, too: `time x=1` sets `x`. */
export function leaveOutTime(words: readonly string[]): readonly string[] {
  let start = 0;
  while (words[start] === 'time') start += words[start + 1] === '-p' ? 2 : 1;
  return words.slice(start);
}

/**
 * How many words in front of a program only say how it runs, as in `timeout 5 ls` and `stdbuf -oL grep x`.
 * With other options these start it in another way, or change a process that already runs. Behind them, `time` is
 * a program of its own.
 */
export function countRunnerWords(words: readonly string[]): number {
  const [runners = ''] = RUNNERS.exec(words.map(word => `${word} `).join('')) ?? [];
  return runners.split(' ').length - 1;
}

const RUNNERS = new RegExp(
  `^(?:(?:${[
    'timeout(?: --(?:foreground|preserve-status)| -[ks] ?\\w+| --(?:kill-after|signal)=\\w+)* [\\d.]+[smhd]?',
    'nice(?: -n ?-?\\d+| -\\d+)?',
    'stdbuf(?: -[ioe] ?(?:L|\\d+))+',
  ].join('|')}) )+(?![-\\s]|time |\\w+\\+?=)(?=.)`,
);

export const STRUCTURE_WORDS: ReadonlySet<string> = new Set(
  '! { } if then elif else fi while until do done'.split(' '),
);

/**
 * Whether the line may leave something running for which it does not wait, as `make & ls` does. A last
 * `&` does not count: the line as a whole is then a command in the background, and those are known.
 */
export function mayRunOn(line: string): boolean {
  const tokens = (scanShellTokens(line) ?? []).filter(({ text }) => text !== '\n');
  const controls = tokens.filter(({ kind }) => kind === 'control').map(({ text }) => text);
  const last = tokens.at(-1);
  if (last?.kind === 'control') controls.pop();
  if (!controls.includes('&')) return false;
  // A subshell can only wait for its own.
  const waits = last?.text === 'wait' && tokens.at(-2)?.kind === 'control';
  return !waits || controls.some(text => /[(|]/.test(text) && text !== '||');
}

/** Exact pieces of the text, so that a caller can find them in it again. */
export function splitCommands(command: string): string[] {
  const commands = readSimpleCommands(command);
  if (commands) return commands.map(({ start, end }) => command.slice(start, end));
  // With an open quote the end of a command can't be told. Too many pieces are the safe side.
  return command
    .split(/[;&|\n]+/)
    .map(piece => piece.trim())
    .filter(Boolean);
}

/** Marks every word that the shell would compute with a NUL, so that it is no literal text. */
export function normalizeTokens(segment: string): string[] {
  const words = readPlainWords(segment);
  if (!words) throw new Error('The command has an open quote.');
  return words.map(word => renderWord(word, '\0'));
}

export function getCommandRoot(command: string): string | undefined {
  const line = command.trim();
  if (!line) return undefined;
  const expanded = resolveLeadingParameterExpansion(line);
  if (expanded) return getLastComponent(expanded);
  const words = readPlainWords(line);
  if (words) {
    const first = words.find(word => !isEnvAssignmentToken(word));
    return first === undefined ? undefined : getLastComponent(renderWord(first, '$')) || undefined;
  }
  const quoted = /^"([^"]+)"|^'([^']+)'|^(\S+)/.exec(line);
  return getLastComponent(quoted?.[1] ?? quoted?.[2] ?? quoted?.[3] ?? '') || undefined;
}

/** What `${EDITOR:-vim} notes` starts. Absent when the first word is anything but one variable. */
export function resolveLeadingParameterExpansion(command: string): string | undefined {
  const first = skipAssignments(command);
  if (!first) return undefined;
  const quoted = /^"(.*)"$/s.exec(first.token);
  const expansion = PARAMETER_EXPANSION.exec(quoted?.[1] ?? first.token);
  if (!expansion) return undefined;

  const [, plainName, bracedName, operator, defaultWord = ''] = expansion;
  const value = process.env[plainName ?? bracedName ?? ''];
  const usesDefault = operator && (operator === ':-' ? !value : value === undefined);
  const text = usesDefault ? stripSymmetricQuotes(defaultWord).value : (value ?? '');
  if (quoted) return text || undefined;
  const [field] = text.split(/[ \t\n]+/).filter(Boolean);
  return field ?? getCommandRoot(first.rest);
}

const PARAMETER_EXPANSION = /^\$(?:([A-Za-z_]\w*)|\{([A-Za-z_]\w*)(?:(:-|-)([^}]*))?\})$/;

export function stripSymmetricQuotes(text: string): { value: string; quote: '"' | "'" | '' } {
  const value = text.trim();
  for (const quote of ['"', "'"] as const) {
    if (value.startsWith(quote) && value.endsWith(quote))
      return { value: value.slice(1, -1), quote };
  }
  return { value, quote: '' };
}

export function isEnvAssignmentToken(word: string): boolean {
  return /^[A-Za-z_]\w*(?:\[[^\]]*\])?\+?=/.test(word);
}

/** The first word with its quotes, and what follows it. */
export function takeLeadingToken(text: string): { token: string; rest: string } | undefined {
  const line = text.trimStart();
  const first = (scanShellTokens(line) ?? [])[0];
  return first?.kind === 'word' ? { token: first.text, rest: line.slice(first.end) } : undefined;
}

/** The first word that is no assignment. */
export function skipAssignments(text: string): { token: string; rest: string } | undefined {
  let first = takeLeadingToken(text);
  while (first && isEnvAssignmentToken(first.token)) first = takeLeadingToken(first.rest);
  return first;
}

/** Words with their quotes; operators are dropped, the files of redirections stay. */
function readPlainWords(segment: string): string[] | undefined {
  return scanShellTokens(segment)
    ?.filter(token => token.kind === 'word')
    .map(token => token.text);
}

function renderWord(word: string, variableMark: string): string {
  const pieces = readWordPieces(word);
  const text = pieces.map(piece => renderPiece(piece, variableMark)).join('');
  return hasGlob(pieces) ? `\0${text}` : text;
}

function renderPiece({ kind, text }: WordPiece, variableMark: string): string {
  if (kind === 'literal') return text;
  if (kind === 'expansion') return variableMark + (/\w+/.exec(text)?.[0] ?? text.slice(1));
  // Neither can be known. Only the reader for people shows them.
  return variableMark === '$' ? text : variableMark + text;
}

/** A bracket without its partner is the command `[`. */
export function hasGlob(pieces: readonly WordPiece[]): boolean {
  const bare = pieces.filter(({ kind, quoted }) => kind === 'literal' && !quoted);
  return /[*?]|^[^[]*\[.*\]/s.test(bare.map(piece => piece.text).join(''));
}

function getLastComponent(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}
