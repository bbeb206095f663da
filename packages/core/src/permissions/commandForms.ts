import { expandBraces } from '../shell/commands/braceExpansion.ts';
import {
  groupIntoCommands,
  isEnvAssignmentToken,
  readSimpleCommands,
  splitCommands,
} from '../shell/commands/commandSplitting.ts';
import { getCommandSegments, normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readShellText, stripQuoting } from '../shell/commands/shellTokens.ts';
import { readFedLines, readFindClauses, unwrapCommand } from './shellOperations/wrappers.ts';

/** The simple commands of a line by its text alone, those inside of substitutions included. */
export function getCommandPieces(line: string, depth = 0): string[] {
  if (depth > MAX_DEPTH) return [];
  const { tokens, substitutions, isComplete } = readShellText(line);
  const commands = groupIntoCommands(tokens).map(({ start, end }) => line.slice(start, end));
  return [
    ...commands,
    // With an open quote nobody can tell where a command ends.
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
  for (const segment of [command, ...getCommandSegments(command)]) addForms(forms, segment, 0);
  return forms;
}

const MAX_DEPTH = 8;
const MAX_LAUNCHER_WORDS = 50;

const LAUNCHERS =
  /^(?:npx|pnpx|bunx|uvx|hyperfine|watchexec|nodemon|concurrently|cross-env|tmux|screen|(?:npm|pnpm|yarn) (?:exec|dlx)|(?:uv|poetry|pipenv|pdm|hatch|conda) run|bundle exec|(?:docker|podman)(?: compose)? (?:exec|run)) /;

function addForms(forms: Set<string>, command: string, depth: number): void {
  const words = readSimpleCommands(command)?.[0]?.words;
  if (words) addWordForms(forms, words.flatMap(readForms), depth);
  else forms.add(command.trim());
}

function readForms(word: string): string[] {
  return (expandBraces(word) ?? [word]).map(stripQuoting);
}

function addWordForms(forms: Set<string>, words: readonly string[], depth: number): void {
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0 || depth > MAX_DEPTH) return;
  const [program = '', ...args] = words.slice(first);
  for (const name of [
    program,
    program.replace(/^.*[/\\]/s, ''),
    normalizeExecutableName(program),
  ]) {
    forms.add([name, ...args].join(' '));
  }
  // An empty variable leaves the next word as the program.
  if (/^[$`]/.test(program)) addWordForms(forms, args, depth + 1);
  if (normalizeExecutableName(program) === 'find') {
    for (const clause of readFindClauses(args)) addWordForms(forms, clause.words, depth + 1);
  }
  if (LAUNCHERS.test([normalizeExecutableName(program), ...args].join(' '))) {
    // Which of their words begin a command depends on options that nobody can know all.
    for (const [index, word] of args.slice(0, MAX_LAUNCHER_WORDS).entries()) {
      if (/\s/.test(word)) addForms(forms, word, depth + 1);
      else if (!word.startsWith('-')) forms.add(args.slice(index).join(' '));
    }
  }
  const inner = unwrapCommand([program, ...args]);
  if (inner && 'words' in inner) addWordForms(forms, inner.words, depth + 1);
  if (inner && 'line' in inner) {
    for (const piece of getCommandPieces(inner.line)) addForms(forms, piece, depth + 1);
  }
}
