import {
  groupIntoCommands,
  isEnvAssignmentToken,
  type SimpleCommand,
} from '../../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../../shell/commands/commandWrappers.ts';
import { readShellText } from '../../shell/commands/shellTokens.ts';
import { getCommandHandler } from './commandTable.ts';
import { FollowedPlace } from './directoryChanges.ts';
import { fileOperations, type Place, type ShellVirtualOp } from './operations.ts';
import { readWord, UNKNOWN_TEXT } from './tokenize.ts';
import { readFindClauses, unwrapCommand } from './wrappers.ts';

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
  for (const [index, { words, redirects, endsWith }] of commands.entries()) {
    const place = followed.current;
    const nextStart = commands[index + 1]?.start ?? Number.POSITIVE_INFINITY;
    while (pending[0] && pending[0].start < nextStart) {
      operations.push(...extractFromLine(pending.shift()!.line, place, depth + 1));
    }
    const plainWords = words.map(readWord);
    operations.push(
      ...extractFromWords(plainWords, place, depth),
      ...redirects.flatMap(redirect => extractRedirect(redirect, place)),
    );
    followed.pass(getOwnCommand(plainWords), endsWith);
  }
  for (const { line: inner } of pending) {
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

function extractFromWords(words: readonly string[], place: Place, depth: number): ShellVirtualOp[] {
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
    return extractFromWords(inner.words, innerPlace, depth + 1);
  }
  const name = normalizeExecutableName(command[0]!);
  const args = command.slice(1);
  if (name === 'find') return extractFind(args, place, depth);
  return getCommandHandler(name)?.(args, place) ?? [];
}

function extractRedirect(
  { operator, target }: SimpleCommand['redirects'][number],
  place: Place,
): ShellVirtualOp[] {
  if (target === undefined || operator.startsWith('<<')) return [];
  const word = readWord(target);
  // These name a descriptor.
  if (/&$/.test(operator) && /^(?:\d+-?|-)$/.test(word)) return [];
  return [
    ...(operator.startsWith('<') ? fileOperations('read_file', [word], place) : []),
    ...(operator.includes('>') ? fileOperations('write_file', [word], place) : []),
  ].map(operation => ({ ...operation, isRedirection: true }));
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
