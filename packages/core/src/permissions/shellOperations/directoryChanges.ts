import { posix } from 'node:path';
import { groupIntoCommands, isEnvAssignmentToken } from '../../shell/commands/commandSplitting.ts';
import { readShellText, type ShellToken, stripQuoting } from '../../shell/commands/shellTokens.ts';
import type { Place } from './operations.ts';
import { isAbsoluteWord, readWords, resolvePath, UNKNOWN_TEXT } from './tokenize.ts';
import { unwrapCommand } from './wrappers.ts';

/**
 * The folders in which the commands of a line may run, but for those that only change the folder.
 * Nothing stands for one that can't be known.
 */
export function findWorkingFolders(line: string, cwd: string): Array<string | undefined> {
  return [...new Set(findFolders(line, { folders: [cwd], isUnknown: false }, 0))];
}

function findFolders(line: string, start: Place, depth: number): Array<string | undefined> {
  if (depth > MAX_DEPTH) return [undefined];
  const { tokens, substitutions } = readShellText(line);
  const followed = followLine(tokens, start);
  const commands = groupIntoCommands(tokens);
  return commands.flatMap(({ words, endsWith, start: position }, index) => {
    const place = followed.current;
    const nextPosition = commands[index + 1]?.start ?? Number.POSITIVE_INFINITY;
    const inner = substitutions.filter(it => it.start >= position && it.start < nextPosition);
    const own = getOwnCommand(words.flatMap(word => readWords(word, new Map())));
    followed.pass(own, endsWith);
    const isChange = resolveCdTargetCwd(own, place).kind !== 'not-cd';
    return [
      ...(isChange ? [] : place.folders),
      ...(isChange || !place.isUnknown ? [] : [undefined]),
      ...inner.flatMap(it => findFolders(it.line, place, depth + 1)),
    ];
  });
}

const MAX_DEPTH = 8;

/** Begins at the start of a line. */
export function followLine(tokens: readonly ShellToken[], start: Place): FollowedPlace {
  const words = tokens.filter(({ kind }) => kind !== 'heredoc').map(it => stripQuoting(it.text));
  const loop = words.findIndex(
    (word, index) =>
      /^(?:while|until|for|select|function)$/.test(word) ||
      (word === '(' && words[index + 1] === ')'),
  );
  const changes = words.includes('eval') ? /\b(?:cd|pushd|popd)\b/ : /^(?:cd|pushd|popd)$/;
  // The second round of a loop begins where the first one ended.
  const mayMove = loop >= 0 && words.slice(loop).some(word => changes.test(word));
  return new FollowedPlace(mayMove ? { ...start, isUnknown: true } : start);
}

/** What the shell does itself, so that it may change its folder. */
export function getOwnCommand(words: readonly string[]): readonly string[] {
  const first = words.findIndex(word => !isEnvAssignmentToken(word) && word !== UNKNOWN_TEXT);
  const command = first < 0 ? [] : words.slice(first);
  if (!/^(?:command|builtin|eval|time)$/.test(command[0] ?? '')) return command;
  const inner = unwrapCommand(command);
  if (inner && 'words' in inner) return getOwnCommand(inner.words);
  // A line inside of the line: where it ends up is not followed.
  return inner && /\b(?:cd|pushd|popd)\b|\0/.test(inner.line) ? ['popd'] : [];
}

export type DirectoryChange =
  | { kind: 'static'; folders: string[] }
  /** The new folder can't be known from the text. */
  | { kind: 'dynamic' }
  | { kind: 'not-cd' };

export function resolveCdTargetCwd(words: readonly string[], place: Place): DirectoryChange {
  const [name, ...args] = words;
  if (name === 'popd') return { kind: 'dynamic' };
  if (name !== 'cd' && name !== 'pushd') return { kind: 'not-cd' };
  if (name === 'pushd' && /^(?:[-+]\d+|-n)?$/.test(args[0] ?? '')) return { kind: 'dynamic' };

  const firstOperand = args.findIndex(word => !/^-./.test(word) || word === '--');
  const operands = firstOperand < 0 ? [] : args.slice(firstOperand);
  const target = (operands[0] === '--' ? operands[1] : operands[0]) ?? '~';
  if (target === '-' || target === '' || /[*?[{]/.test(target) || target.includes(UNKNOWN_TEXT)) {
    return { kind: 'dynamic' };
  }
  // It means the folder above a link's target then.
  if (args.some(word => /^-\w*P/.test(word)) && target.includes('..')) return { kind: 'dynamic' };
  // Else the shell itself takes `..` out of the text.
  const folders = place.folders.map(folder => posix.normalize(resolvePath(target, folder)));
  return { kind: 'static', folders };
}

/**
 * Follows the changes of folder through a line. A `cd` may fail, or happen in a subshell: only what
 * `&&` ties to it certainly runs in the new folder, all else may run in either.
 */
export class FollowedPlace {
  current: Place;
  private alternatives: readonly string[] = [];

  constructor(start: Place) {
    this.current = start;
  }

  /** Call it behind each command, with the operator that follows. */
  pass(words: readonly string[], endsWith: string): void {
    const change = resolveCdTargetCwd(words, this.current);
    let { folders, isUnknown } = this.current;
    if (change.kind === 'dynamic') isUnknown = true;
    if (change.kind === 'static') {
      this.alternatives = [...folders, ...this.alternatives];
      folders = change.folders;
      isUnknown &&= !isAbsoluteWord(words.at(-1) ?? '');
    }
    if (endsWith !== '&&') {
      folders = [...new Set([...folders, ...this.alternatives])];
      this.alternatives = [];
    }
    if (folders.length > MAX_FOLDERS) isUnknown = true;
    this.current = { folders: folders.slice(0, MAX_FOLDERS), isUnknown };
  }
}

const MAX_FOLDERS = 8;
