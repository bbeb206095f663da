import { posix } from 'node:path';
import { getRealPath } from '../../utils/paths/paths.ts';
import { isEnvAssignmentToken, type SimpleCommand } from '../commands/commandSplitting.ts';
import { type ShellToken, stripQuoting } from '../commands/shellTokens.ts';
import { isAbsoluteWord, type LineVariables, resolvePath, UNKNOWN_TEXT } from './lineWords.ts';
import { unwrapCommand } from './wrappers.ts';

/** Where a part of a line runs: a `cd` before it may have worked or failed. */
export interface WorkingPlace {
  /** Never empty. */
  folders: readonly string[];
  /** It may also be any other folder. */
  isUnknown: boolean;
  /** Variables that lines around this one set. */
  setOutside?: ReadonlySet<string>;
  /** What variables of the line around a substitution may hold there. */
  outside?: LineVariables | undefined;
}

/** One folder behind the other, as programs do that are told to. */
export function enterFolders<P extends WorkingPlace>(place: P, folders: readonly string[]): P {
  const known = folders.filter(folder => !folder.includes(UNKNOWN_TEXT));
  const enter = (from: string) =>
    known.reduce((it, folder) => withoutLastSlash(resolvePath(folder, it)), from);
  const isUnknown = place.isUnknown || known.length < folders.length;
  return { ...place, folders: place.folders.map(enter), isUnknown };
}

/** Begins at the start of a line. */
export function followLine(tokens: readonly ShellToken[], start: WorkingPlace): FollowedPlace {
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

export function resolveCdTargetCwd(words: readonly string[], place: WorkingPlace): DirectoryChange {
  const [name, ...args] = words;
  if (name === 'popd') return { kind: 'dynamic' };
  if (name !== 'cd' && name !== 'pushd') return { kind: 'not-cd' };
  if (name === 'pushd' && /^(?:[-+]\d+|-n)?$/.test(args[0] ?? '')) return { kind: 'dynamic' };

  const target = args[findFolderOperand(args)] ?? '~';
  if (target === '-' || target === '' || /[*?[{]/.test(target) || target.includes(UNKNOWN_TEXT)) {
    return { kind: 'dynamic' };
  }
  // It means the folder above a link's target then.
  if (args.some(word => /^-\w*P/.test(word)) && target.includes('..')) return { kind: 'dynamic' };
  const folders = place.folders.flatMap(folder => findEntered(resolvePath(target, folder)));
  return { kind: 'static', folders: [...new Set(folders)] };
}

/**
 * Mostly the shell itself takes `..` out of the text. But it means the folder above a link's target behind `cd -P`,
 * when the shell was started behind the link, and where the text alone leads to no folder.
 */
function findEntered(path: string): string[] {
  const written = withoutLastSlash(posix.normalize(path));
  if (!path.includes('..') || !isAbsoluteWord(path)) return [written];
  const real = resolvePath(getRealPath(path), written);
  // What is not there can't be entered, and behind no link both are the same.
  return real === path || real === resolvePath(getRealPath(written), written)
    ? [written]
    : [written, real];
}

/** `src/` is `src`, and only the root keeps its slash. */
export function withoutLastSlash(folder: string): string {
  return folder.replace(/(?<=[^/:])\/+$/, '');
}

/** Which of the words behind `cd` or `pushd` names the folder. */
export function findFolderOperand(args: readonly string[]): number {
  const first = args.findIndex(word => !/^-./.test(word) || word === '--');
  return args[first] === '--' ? first + 1 : first;
}

/**
 * Follows the changes of folder through a line. A `cd` may fail, or happen in a subshell: only what
 * `&&` ties to it certainly runs in the new folder, all else may run in either.
 */
export class FollowedPlace {
  current: WorkingPlace;
  private alternatives: readonly string[] = [];
  private hasUnknownAlternative = false;

  constructor(start: WorkingPlace) {
    this.current = start;
  }

  /** Call it behind each command, with its words as the shell reads them. */
  pass(words: readonly string[], { endsWith, mayLeaveFolder }: SimpleCommand): void {
    const change = resolveCdTargetCwd(words, this.current);
    let { folders, isUnknown } = this.current;
    if (change.kind === 'dynamic') isUnknown = true;
    if (change.kind === 'static') {
      this.alternatives = [...folders, ...this.alternatives];
      this.hasUnknownAlternative ||= isUnknown;
      folders = change.folders;
      isUnknown &&= !isAbsoluteWord(words.at(-1) ?? '');
    }
    if (endsWith !== '&&' || mayLeaveFolder) {
      folders = [...new Set([...folders, ...this.alternatives])];
      this.alternatives = [];
      isUnknown ||= this.hasUnknownAlternative;
      this.hasUnknownAlternative = false;
    }
    if (folders.length > MAX_FOLDERS) isUnknown = true;
    this.current = { folders: folders.slice(0, MAX_FOLDERS), isUnknown };
  }
}

const MAX_FOLDERS = 8;
