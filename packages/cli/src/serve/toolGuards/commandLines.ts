/** Goes through a command line as its shell would, and looks at each git in it. */
import {
  groupIntoCommands,
  type SimpleCommand,
  STRUCTURE_WORDS,
} from '@tarn-code/core/shell/commands/commandSplitting';
import { readShellText, type ShellToken } from '@tarn-code/core/shell/commands/shellTokens';
import { type Refusal, refuseUnresolved } from './gitRepositories.ts';
import { cloneShellState, expandRun, passOperator, type ShellState } from './shellState.ts';
import { isGitEntry, mentionsGit, type Reading, readRun } from './simpleCommands.ts';
import { readWindowsLine } from './windowsShells.ts';

/** Aliases, functions and lines inside of lines. */
const MAX_DEPTH = 8;

/** Changes the state as the line does. */
export async function readCommandLine(
  written: string,
  state: ShellState,
  reading: Reading,
  depth: number,
): Promise<Refusal | undefined> {
  // The count lives in the shared `reading`, so nested lines and second rounds use it up as well.
  // When it is spent, a line is refused even if it has no git in it.
  if (reading.linesLeft-- <= 0) return refuseUnresolved(written);
  const line = readWindowsLine(written, reading.platform, reading.shell);
  const text = line === undefined ? undefined : readShellText(line);
  // What can't be read is refused only if it mentions git. Depth 8 is still read, depth 9 is not.
  if (line === undefined || !text?.isComplete || depth > MAX_DEPTH) {
    return mentionsGit(written) ? refuseUnresolved(written) : undefined;
  }
  // Bodies are added to those known under the same name and do not replace them: after `f() { a;
  // }; f() { b; }` both stay recorded.
  const definitions = findDefinitions(text.tokens, line);
  for (const { name, body } of definitions) {
    state.definitions.set(name, [...(state.definitions.get(name) ?? []), body]);
  }
  const isDefined = (position: number) =>
    definitions.some(({ start, end }) => start <= position && position < end);
  // Tokens and substitutions inside a definition are taken out, or its body would be read as if it
  // ran on the spot.
  const tokens = text.tokens.filter(({ start }) => !isDefined(start));
  const parts: LineParts = {
    line,
    tokens,
    bodies: tokens.filter(({ kind }) => kind === 'heredoc'),
    substitutions: text.substitutions.filter(({ start }) => !isDefined(start)),
    mayBeSkipped: hasWord(tokens, /^(?:if|elif|while|until|case|select)$/),
  };
  // The second round of a loop begins where the first one ended.
  const rounds = hasWord(tokens, /^(?:for|while|until|select)$/) ? 2 : 1;
  // The state is not reset between the rounds, so a git at the top of a loop is also judged with
  // what the commands below it changed.
  for (let round = 0; round < rounds; round++) {
    const refusal = await readParts(parts, state, reading, depth);
    if (refusal) return refusal;
  }
  return undefined;
}

interface LineParts {
  line: string;
  tokens: readonly ShellToken[];
  /** Of here-documents, in the order of their operators. */
  bodies: readonly ShellToken[];
  /**
   * `start` is a position in the outer line and `line` is the inner text. The position ties a
   * substitution to its command.
   */
  substitutions: ReadonlyArray<{ start: number; line: string }>;
  /** Something in the line decides which of its commands run. */
  mayBeSkipped: boolean;
}

/**
 * Goes from left to right with the state of the innermost open subshell. The first refusal ends
 * the walk.
 */
async function readParts(
  { line, tokens, bodies, substitutions, mayBeSkipped }: LineParts,
  outermost: ShellState,
  reading: Reading,
  depth: number,
): Promise<Refusal | undefined> {
  const outer: ShellState[] = [];
  let state = outermost;
  // Bodies are handed out in order, so this must move on by as many as each command takes, or
  // later commands get the wrong text.
  let nextBody = 0;
  let pipelineStart = 0;
  let operator = ';';
  for (const part of splitAtSubshells(tokens)) {
    if (part === '(') {
      outer.push(state);
      // In `cmd` they only hold commands together.
      if (!state.isWindows) state = cloneShellState(state);
    }
    // Brings back the state from before the parenthesis: in `(cd a); git push` the push is judged
    // where the line began. For `cmd` the same object comes back, with its changes. A surplus
    // parenthesis leaves the state alone.
    if (part === ')') state = outer.pop() ?? state;
    if (typeof part === 'string') continue;
    for (const command of groupIntoCommands(part)) {
      const own = takeBodies(command, bodies.slice(nextBody));
      nextBody += own.length;
      const isPart = (start: number) =>
        [command, ...own].some(it => it.start <= start && start < it.end);
      for (const inner of substitutions.filter(({ start }) => isPart(start))) {
        // Substitutions are read before the command that uses them, each on a copy, because a `cd`
        // in one does not move the shell around it.
        const shell = cloneShellState(state);
        const refusal = await readCommandLine(inner.line, shell, reading, depth + 1);
        if (refusal) return refusal;
      }
      // The start stays put while commands are joined by pipes. In `a; echo push | xargs git` the
      // last command is fed the text `echo push | `. The bodies of all here-documents in the line
      // are added to it.
      if (!/^\|&?$/.test(operator)) pipelineStart = command.start;
      const fed = [line.slice(pipelineStart, command.start), ...bodies.map(({ text }) => text)];
      for (const { operator: redirect, target } of command.redirects) {
        // Set before the command itself is read, so the command that overwrites a git entry is
        // already judged with this mark.
        if (redirect.includes('>') && isGitEntry(target)) state.exported.unresolved = true;
      }
      // readRun is given this module's own reader for lines that it finds inside a command. A
      // command behind `&&` or `||` is not certain to run, nor is any in a line with a word such
      // as `if`.
      const refusal = await readRun(expandRun(command.words, state), {
        state,
        reading,
        depth,
        readLine: readCommandLine,
        input: [...fed, ...command.redirects.map(({ target = '' }) => target)].join('\n'),
        isCertain: !mayBeSkipped && !/^(?:&&|\|\|)$/.test(operator),
      });
      if (refusal) return refusal;
      // Kept across parentheses, so a group behind a pipe still counts as part of that pipeline.
      operator = command.endsWith;
      passOperator(state, operator);
    }
  }
  return undefined;
}

function takeBodies({ redirects }: SimpleCommand, bodies: readonly ShellToken[]): ShellToken[] {
  // `<<` and `<<-` each have a body; `<<<` has none and must not take one.
  return bodies.slice(0, redirects.filter(({ operator }) => /^<<-?$/.test(operator)).length);
}

function hasWord(tokens: readonly ShellToken[], pattern: RegExp): boolean {
  return tokens.some(({ kind, text }) => kind === 'word' && pattern.test(text));
}

/** A parenthesis behind a pattern of `case` closes nothing. */
function splitAtSubshells(tokens: readonly ShellToken[]): Array<'(' | ')' | ShellToken[]> {
  // One stack for both kinds, so the innermost decides: in `case x in a) git push;; esac` the
  // parenthesis finds 'case' on top and stays an ordinary token.
  const open: Array<'(' | 'case'> = [];
  const parts: Array<'(' | ')' | ShellToken[]> = [[]];
  for (const [index, token] of tokens.entries()) {
    const { kind, text } = token;
    if (kind === 'word' && beginsCommand(tokens, index)) {
      if (text === 'case') open.push('case');
      if (text === 'esac' && open.at(-1) === 'case') open.pop();
    }
    if (kind === 'control' && text === '(') {
      open.push('(');
      // A list follows every parenthesis, so the last part is always one that takes tokens: `a;
      // (b); c` becomes a list, '(', a list, ')' and a list.
      parts.push('(', []);
    } else if (kind === 'control' && text === ')' && open.at(-1) === '(') {
      open.pop();
      parts.push(')', []);
    } else {
      const last = parts.at(-1);
      if (Array.isArray(last)) last.push(token);
    }
  }
  return parts;
}

function beginsCommand(tokens: readonly ShellToken[], index: number): boolean {
  const before = tokens[index - 1];
  // Keeps arguments from being taken for keywords: the `case` in `echo case` begins nothing.
  return !before || before.kind === 'control' || STRUCTURE_WORDS.has(before.text);
}

interface Definition {
  name: string;
  body: string;
  start: number;
  end: number;
}

/** Functions run where they are called, and not where they stand. */
function findDefinitions(tokens: readonly ShellToken[], line: string): Definition[] {
  const found: Definition[] = [];
  for (let index = 0; index < tokens.length; index++) {
    const first = tokens[index]!;
    if (first.kind !== 'word' || !beginsCommand(tokens, index)) continue;
    const hasKeyword = first.text === 'function';
    const name = hasKeyword ? tokens[index + 1] : first;
    // For `f() { a; }` this starts at the opening parenthesis, moves past both and ends on the
    // brace. With the keyword `function` the parentheses may be missing.
    let next = index + (hasKeyword ? 2 : 1);
    const hasParentheses = tokens[next]?.text === '(' && tokens[next + 1]?.text === ')';
    if (!name || (!hasKeyword && !hasParentheses)) continue;
    if (hasParentheses) next += 2;
    while (tokens[next]?.text === '\n') next++;
    const last = findClosing(tokens, next);
    const body = tokens[next];
    // A body that is no group, or one that is never closed, makes no definition. Its tokens then
    // stay in the line and are read as commands.
    if (last === undefined || !body) continue;
    const { end } = tokens[last]!;
    found.push({ name: name.text, body: line.slice(body.start, end), start: first.start, end });
    // Jumps over the body. A definition nested in it is found when the body itself is read as a
    // line.
    index = last;
  }
  return found;
}

/** The end of a group or subshell that begins here. */
function findClosing(tokens: readonly ShellToken[], start: number): number | undefined {
  const opening = tokens[start]?.text ?? '';
  const closing = { '{': '}', '(': ')' }[opening];
  if (closing === undefined) return undefined;
  // Counts brackets of the opening kind alone: in `{ a; { b; }; }` the depth goes 1, 2, 1, 0, and
  // the last brace is the answer.
  let depth = 0;
  for (let index = start; index < tokens.length; index++) {
    const { text } = tokens[index]!;
    if (text === opening) depth++;
    if (text === closing && --depth === 0) return index;
  }
  return undefined;
}
