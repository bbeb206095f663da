import { posix } from 'node:path';
import type { Place } from './operations.ts';
import { isAbsoluteWord, resolvePath, UNKNOWN_TEXT } from './tokenize.ts';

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
