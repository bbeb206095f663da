import { expandBraces } from '../shell/commands/braceExpansion.ts';
import {
  groupIntoCommands,
  isEnvAssignmentToken,
  leaveOutPatterns,
  readSimpleCommands,
  splitCommands,
} from '../shell/commands/commandSplitting.ts';
import { getCommandSegments, normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readShellText, stripQuoting } from '../shell/commands/shellTokens.ts';
import { noteAssignments, setVariables } from '../shell/lines/lineVariables.ts';
import { expandWord, type LineVariables, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import {
  readFdCommand,
  readFedLines,
  readFindClauses,
  unwrapCommand,
} from '../shell/lines/wrappers.ts';

/** The simple commands of a line by its text alone, those inside of substitutions included. */
export function getCommandPieces(line: string, depth = 0): string[] {
  if (depth > MAX_DEPTH) return [];
  const { tokens, substitutions, isComplete } = readShellText(line);
  const commands = groupIntoCommands(leaveOutPatterns(tokens));
  return [
    ...commands.map(({ start, end }) => line.slice(start, end)),
    // With an open quote the end of a command is unknown.
    ...(isComplete ? [] : splitCommands(line)),
    ...substitutions.flatMap(({ line: inner }) => getCommandPieces(inner, depth + 1)),
    ...readFedLines(tokens).flatMap(inner => getCommandPieces(inner, depth + 1)),
  ];
}

/**
 * All texts under which a rule that restricts may know a command: as written, without the folder of
 * its program, and what it starts in turn. Never use these to allow anything.
 */
export function getCommandForms(command: string): ReadonlySet<string> {
  const forms = new Set<string>();
  for (const segment of [command, ...getCommandSegments(command)]) {
    addForms(forms, segment, 0, readForms);
  }
  return forms;
}

/** The forms of all commands in a line, also of those that only come out of its variables. */
export function getLineForms(
  line: string,
  furtherCommands: readonly string[] = [],
): ReadonlySet<string> {
  const commands = new Set([...getCommandPieces(line), ...furtherCommands]);
  // `$(which node)` is `node`, wherever that lies.
  const named = [...commands].map(it => it.replace(/\$\((?:which|command -v) ([\w.+-]+)\)/g, '$1'));
  const variables = readLineVariables(named);
  return new Set([
    ...[...new Set([...commands, ...named])].flatMap(it => [...getCommandForms(it)]),
    ...named.flatMap(it => [...getExpandedForms(it, variables)]),
  ]);
}

/**
 * The forms of what the shell makes of a command that it has to expand first. `UNKNOWN_TEXT` stands
 * for whatever the text of the line does not tell.
 */
function getExpandedForms(command: string, variables: LineVariables): ReadonlySet<string> {
  const forms = new Set<string>();
  if (!/[$`*?[]/.test(command)) return forms;
  // What follows the name of a program may be the blank behind it: `rm${IFS%?}x`.
  const separated = command.replace(/^([\w./-]+)\$(?:\{[^}]*\}|\w+)/, '$1 ');
  for (const text of new Set([command, separated])) {
    for (const values of chooseValues(text, variables)) {
      addForms(forms, text, 0, word => expandWord(word, values));
    }
  }
  return forms;
}

/** What the line itself puts into variables. */
function readLineVariables(pieces: Iterable<string>): LineVariables {
  const variables = new Map<string, string[]>();
  for (const piece of pieces) {
    const [first = '', ...rest] = readSimpleCommands(piece)?.[0]?.words ?? [];
    const words = DECLARATIONS.test(first) ? rest : [first, ...rest];
    noteAssignments(variables, words);
    setVariables(variables, words, UNKNOWN_TEXT);
  }
  return variables;
}

const DECLARATIONS = /^(?:export|declare|local|readonly|typeset)$/;

/** One value for each variable of the command, in all combinations. */
function chooseValues(command: string, variables: LineVariables): LineVariables[] {
  let choices: Array<Map<string, string[]>> = [new Map()];
  for (const name of new Set([...command.matchAll(/\$\{?(\w+)/g)].map(match => match[1]!))) {
    const values = variables.get(name) ?? [name === 'IFS' ? ' ' : UNKNOWN_TEXT];
    const chosen = choices.length * values.length > MAX_CHOICES ? [UNKNOWN_TEXT] : values;
    choices = choices.flatMap(known => chosen.map(value => new Map(known).set(name, [value])));
  }
  return choices;
}

const MAX_CHOICES = 50;

const MAX_DEPTH = 8;
const MAX_LAUNCHER_WORDS = 50;

const LAUNCHERS =
  /^(?:npx|pnpx|bunx|uvx|hyperfine|watchexec|nodemon|concurrently|cross-env|tmux|screen|(?:npm|pnpm|yarn) (?:exec|dlx)|(?:uv|poetry|pipenv|pdm|hatch|conda) run|(?:op|doppler|heroku|dotenvx) run|(?:mise|asdf|aws-vault|chamber) exec|mise x|dotenv|env-cmd|cross-env-shell|nix(?:-shell| develop| shell)|gdb|perf (?:stat|record)|jobs|start-stop-daemon|bundle exec|direnv exec|git (?:submodule foreach|bisect run|difftool|rebase)|kubectl exec|(?:docker|podman)(?:[ -]compose)? (?:exec|run)) /;

/** Their first word names a container or what to do. */
const NAMING_LAUNCHERS = /^(?:docker|podman)(?:-compose)? |^(?:tmux|screen) /;

/**
 * `git -C . push` and `kubectl -n prod delete` are what their rules call `git push` and `kubectl delete`.
 * Which options take the next word depends on the program, so both readings count.
 */
function leaveOutFirstOptions(args: readonly string[]): string[][] {
  const first = args.findIndex(word => !word.startsWith('-'));
  if (first <= 0) return [];
  const mayBeValue = !args[first - 1]!.includes('=');
  const behindValue = mayBeValue ? args.slice(first + 1) : [];
  return [
    args.slice(first),
    ...(behindValue.length > 0 ? [behindValue, ...leaveOutFirstOptions(behindValue)] : []),
  ];
}

type WordReader = (word: string) => string[];

function addForms(forms: Set<string>, command: string, depth: number, read: WordReader): void {
  const words = readSimpleCommands(command)?.[0]?.words;
  if (words) addWordForms(forms, words.flatMap(read), depth, read);
  else forms.add(command.trim());
}

function readForms(word: string): string[] {
  return (expandBraces(word) ?? [word]).map(stripQuoting);
}

function addWordForms(
  forms: Set<string>,
  words: readonly string[],
  depth: number,
  read: WordReader,
): void {
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0) return;
  if (depth > MAX_DEPTH) {
    forms.add(UNKNOWN_TEXT);
    return;
  }
  const [program = '', ...args] = words.slice(first);
  for (const name of [
    program,
    program.replace(/^.*[/\\]/s, ''),
    normalizeExecutableName(program),
  ]) {
    for (const rest of [args, ...leaveOutFirstOptions(args)]) forms.add([name, ...rest].join(' '));
  }
  // An empty variable leaves the next word as the program.
  if (/^(?:[$`]|\0?$)/.test(program)) addWordForms(forms, args, depth + 1, read);
  if (normalizeExecutableName(program) === 'find') {
    for (const clause of readFindClauses(args)) addWordForms(forms, clause.words, depth + 1, read);
  }
  if (/^fd(?:find)?$/.test(normalizeExecutableName(program))) {
    addWordForms(forms, readFdCommand(args), depth + 1, read);
  }
  const launcher = LAUNCHERS.exec([normalizeExecutableName(program), ...args].join(' '))?.[0];
  if (launcher) {
    const operands = args.slice(launcher.split(' ').length - 2).filter(it => !it.startsWith('-'));
    const expected = operands[NAMING_LAUNCHERS.test(launcher) ? 1 : 0];
    // Which of their words begin a command depends on the options of each program.
    for (const [index, word] of args.slice(0, MAX_LAUNCHER_WORDS).entries()) {
      if (/\s/.test(word)) addForms(forms, word, depth + 1, read);
      // An unknown word may be anything, but is mostly an argument.
      else if (word.includes(UNKNOWN_TEXT) && word !== expected) continue;
      else if (!word.startsWith('-')) forms.add(args.slice(index).join(' '));
    }
  }
  const inner = unwrapCommand([program, ...args]);
  if (inner && 'words' in inner) addWordForms(forms, inner.words, depth + 1, read);
  if (inner && 'line' in inner) {
    for (const piece of getCommandPieces(inner.line)) addForms(forms, piece, depth + 1, read);
  }
}
