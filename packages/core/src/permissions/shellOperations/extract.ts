import {
  groupIntoCommands,
  isEnvAssignmentToken,
  type SimpleCommand,
} from '../../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../../shell/commands/commandWrappers.ts';
import { readShellText } from '../../shell/commands/shellTokens.ts';
import { getCommandHandler, tellsOnlyAbout } from './commandTable.ts';
import { FollowedPlace } from './directoryChanges.ts';
import {
  noteAssignments,
  readChosenFiles,
  readListedNames,
  setVariables,
} from './lineVariables.ts';
import { fileOperations, type Place, type ShellVirtualOp } from './operations.ts';
import { LISTED_NAME, type LineVariables, readWords, UNKNOWN_TEXT } from './tokenize.ts';
import { readFedLines, readFindClauses, unwrapCommand } from './wrappers.ts';

export type { ShellVirtualOp };

/**
 * What a command line does to files and hosts, as far as its text tells. Nothing is run, and no file
 * is looked at.
 */
export function extractShellOperationsAcrossCommand(
  command: string,
  cwd: string,
): ShellVirtualOp[] {
  return extractFromLine(command, { folders: [cwd], isUnknown: false }, 0);
}

/** Deeper than anybody nests commands by hand. */
const MAX_DEPTH = 8;

function extractFromLine(line: string, start: Place, depth: number): ShellVirtualOp[] {
  if (depth > MAX_DEPTH) return [];
  const { tokens, substitutions } = readShellText(line);
  const commands = groupIntoCommands(tokens);
  const texts = tokens.filter(({ kind }) => kind !== 'heredoc').map(({ text }) => text);
  const isRepeated = /\b(?:while|until|for|select|function)\b|\( \)/.test(texts.join(' '));
  const changesFolder = /\b(?:cd|pushd|popd)\b/.test(texts.join(' '));
  const followed = new FollowedPlace(
    // The second round of a loop begins where the first one ended.
    isRepeated && changesFolder ? { ...start, isUnknown: true } : start,
  );
  const operations: ShellVirtualOp[] = [];
  const pending = [...substitutions];
  const variables = new Map<string, string[]>();
  const assigned = new Map<string, string[]>();
  const listed: string[] = [];
  let pipeline: Array<readonly string[]> = [];
  // Such a redirection, perhaps behind a loop, takes the place of what a pipeline gives.
  const readsFiles = commands.some(it => it.redirects.some(({ operator }) => operator[0] === '<'));
  for (const [index, { words, redirects, endsWith }] of commands.entries()) {
    const place: Place = { ...followed.current, listed };
    const nextStart = commands[index + 1]?.start ?? Number.POSITIVE_INFINITY;
    while (pending[0] && pending[0].start < nextStart) {
      operations.push(...extractFromLine(pending.shift()!.line, place, depth + 1));
    }
    const plainWords = words.flatMap(word => readWords(word, variables));
    const names = readsFiles
      ? undefined
      : readListedNames(pipeline, inner => extractFromWords(inner, place, depth + 1));
    if (names) listed.push(...names);
    setVariables(variables, plainWords, names ? LISTED_NAME : UNKNOWN_TEXT);
    noteAssignments(assigned, words);
    operations.push(
      ...extractFromWords(plainWords, place, depth, names && LISTED_NAME),
      ...redirects.flatMap(redirect =>
        extractRedirect(redirect, place, plainWords, variables, assigned),
      ),
    );
    followed.pass(getOwnCommand(plainWords), endsWith);
    pipeline = /^\|&?$/.test(endsWith) ? [...pipeline, plainWords] : [];
  }
  for (const inner of [...pending.map(({ line: text }) => text), ...readFedLines(tokens)]) {
    operations.push(...extractFromLine(inner, followed.current, depth + 1));
  }
  return operations;
}

/** What the shell does itself, so that it may change its folder. */
function getOwnCommand(words: readonly string[]): readonly string[] {
  const first = words.findIndex(word => !isEnvAssignmentToken(word) && word !== UNKNOWN_TEXT);
  const command = first < 0 ? [] : words.slice(first);
  if (!/^(?:command|builtin|eval|time)$/.test(command[0] ?? '')) return command;
  const inner = unwrapCommand(command);
  if (inner && 'words' in inner) return getOwnCommand(inner.words);
  // A line inside of the line: where it ends up is not followed.
  return inner && /\b(?:cd|pushd|popd)\b|\0/.test(inner.line) ? ['popd'] : [];
}

/** `input` is what is known of the words that a command reads from the one before it. */
function extractFromWords(
  words: readonly string[],
  place: Place,
  depth: number,
  input = UNKNOWN_TEXT,
): ShellVirtualOp[] {
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0 || depth > MAX_DEPTH) return [];
  const command = words.slice(first);
  if (command[0]?.includes(UNKNOWN_TEXT)) {
    // Any program, or none: then the next word names it.
    const args = command.slice(1);
    return [
      ...fileOperations('read_file', args, place),
      ...extractFromWords(args, place, depth + 1),
    ];
  }
  const inner = unwrapCommand(command);
  if (inner) {
    if ('line' in inner) return extractFromLine(inner.line, place, depth + 1);
    const innerPlace = inner.changesFolder ? { ...place, isUnknown: true } : place;
    const readsWords = normalizeExecutableName(command[0]!) === 'xargs';
    const innerWords = readsWords ? [...inner.words.slice(0, -1), input] : inner.words;
    return extractFromWords(innerWords, innerPlace, depth + 1, input);
  }
  const name = normalizeExecutableName(command[0]!);
  const args = command.slice(1);
  if (name === 'find') return extractFind(args, place, depth);
  const operations = getCommandHandler(name)?.(args, place) ?? [];
  return tellsOnlyAbout(name) ? operations : operations.map(showContent);
}

function showContent(operation: ShellVirtualOp): ShellVirtualOp {
  const isRead = operation.virtualTool === 'read_file' || operation.reachesBelow;
  return isRead ? { ...operation, showsContent: true } : operation;
}

function extractRedirect(
  { operator, target }: SimpleCommand['redirects'][number],
  place: Place,
  [program = '']: readonly string[],
  variables: LineVariables,
  assigned: LineVariables,
): ShellVirtualOp[] {
  if (target === undefined || operator.startsWith('<<')) return [];
  const words = readWords(target, variables);
  // These name a descriptor.
  if (/&$/.test(operator) && words.every(word => /^(?:\d+-?|-)$/.test(word))) return [];
  const read = operator.startsWith('<') ? fileOperations('read_file', words, place) : [];
  const shown = tellsOnlyAbout(program) ? read : read.map(showContent);
  if (!operator.includes('>')) return shown;
  const chosen = readChosenFiles(target, new Map([...assigned, ...variables]));
  const others = words.filter(word => !chosen.includes(word));
  const outputs = fileOperations('write_file', chosen, place);
  return [
    ...shown,
    ...fileOperations('write_file', others, place),
    ...outputs.map(operation => ({ ...operation, isOutput: true })),
  ];
}

function extractFind(args: readonly string[], place: Place, depth: number): ShellVirtualOp[] {
  const operands = args.slice(args.findIndex(word => !/^-(?:[HLP]|O\d)$/.test(word)));
  const firstExpression = operands.findIndex(word => /^[-(),!]/.test(word));
  const starts = firstExpression < 0 ? operands : operands.slice(0, firstExpression);
  return [
    ...fileOperations('list_directory', starts.length > 0 ? starts : ['.'], place),
    ...extractFindExecOps(args, place, depth),
  ];
}

/** The commands that `find` runs for what it has found. */
function extractFindExecOps(
  args: readonly string[],
  place: Place,
  depth: number,
): ShellVirtualOp[] {
  return readFindClauses(args).flatMap(({ words, changesFolder }) => {
    const command = words.map(word => word.replaceAll('{}', FOUND_PATH));
    const innerPlace = changesFolder ? { ...place, isUnknown: true } : place;
    return extractFromWords(command, innerPlace, depth + 1);
  });
}

const FOUND_PATH = '__find_exec_path__';
