/**
 * Files outside of the project that the session's own commands have filled: after `npm test > /tmp/a.txt`, the user is
 * asked neither about `tail /tmp/a.txt` nor about the next run. Nothing else is open there: what is copied from such a
 * file into the project may be code.
 */
import { lstatSync } from 'node:fs';
import { keepForSession } from '../config/sessionState.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { isSubpath } from '../utils/paths/paths.ts';
import type { PlaceOwner } from './openPlaces.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';

/** By their paths, with the number of the file as soon as it was seen. */
const outputsOf = keepForSession(() => new Map<string, number | undefined>());

/**
 * Called right before the command runs, since a file that is there already may hold anything. `mayTell` says no of
 * one that reads what is closed to the model: to copy a key is not to show it.
 */
export async function noteCommandOutputs(
  owner: PlaceOwner,
  line: string,
  cwd: string,
  mayTell: () => Promise<boolean>,
): Promise<void> {
  if (worksForChat(owner)) return;
  const outputs = outputsOf(owner);
  const { made, filled, changed } = findWrites(line, cwd);
  if (made.length === 0 && outputs.size === 0) return;
  const isOpen = changed.length === 0 && (await mayTell());
  // `cp` and `ln` may put anything there.
  const spoiled = isOpen ? [] : [...made, ...filled, ...changed];
  for (const path of outputs.keys()) {
    if (spoiled.some(it => it === undefined || isSubpath(it, path))) outputs.delete(path);
  }
  if (isOpen) for (const path of made) outputs.set(path, undefined);
}

export function isCommandOutput(owner: object, path: string): boolean {
  const outputs = outputsOf(owner);
  if (!outputs.has(path)) return false;
  const status = lstatSync(path, { throwIfNoEntry: false });
  const known = outputs.get(path);
  const isSame = status?.isFile() === true && (known === undefined || known === status.ino);
  if (isSame) outputs.set(path, status.ino);
  return isSame;
}

/**
 * Files that only the line itself fills: `make > /tmp/log; tail /tmp/log` shows no more than `make | tail`.
 * One that is there already may keep its text, as when the shell may not write to it.
 */
export function findNewOutputs(line: string, cwd: string): ReadonlySet<string> {
  const { made, filled, changed } = findWrites(line, cwd);
  // `cp` and `ln` may put anything there.
  return new Set(filled.length + changed.length > 0 ? [] : made);
}

interface Writes {
  /** Out of nothing, by what the line says. */
  made: string[];
  /** Likewise, but these are there already. */
  filled: string[];
  /** In any other way. One that can't be known is missing. */
  changed: Array<string | undefined>;
}

function findWrites(line: string, cwd: string): Writes {
  const writes: Writes = { made: [], filled: [], changed: [] };
  for (const operation of extractShellOperationsAcrossCommand(line, cwd)) {
    const { virtualTool, filePath, isOutput, hasWildcards, cwdUnknown } = operation;
    if (!filePath || (virtualTool !== 'edit' && virtualTool !== 'write_file')) continue;
    if (hasWildcards || cwdUnknown) writes.changed.push(undefined);
    else if (isOutput) writes[isThere(filePath) ? 'filled' : 'made'].push(filePath);
    else writes.changed.push(filePath);
  }
  return writes;
}

function isThere(filePath: string): boolean {
  try {
    return lstatSync(filePath, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}
