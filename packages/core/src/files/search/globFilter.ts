/*
 * Tests the rows one by one against the glob, pausing before each block of a thousand so that
 * other work can run and an abort is noticed, and sorts the matches at the end.
 */
import { setImmediate as yieldToOthers } from 'node:timers/promises';
import { createGlobMatcher } from '../../utils/globs/globMatcher.ts';

/** The rows that hold a match of a glob pattern, folders first. */
export async function filter(
  allPaths: readonly string[],
  pattern: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const matches = createGlobMatcher(pattern, { contains: true, nocase: true, dot: true });
  const found: string[] = [];
  for (const [index, row] of allPaths.entries()) {
    // Index 0 counts too, so an aborted signal stops the search before the first row is tested.
    if (index % ROWS_AT_ONCE === 0) {
      await yieldToOthers();
      signal?.throwIfAborted();
    }
    if (matches(row)) found.push(row);
  }
  return found.sort(foldersFirst);
}

function foldersFirst(one: string, other: string): number {
  // "z/" against "a" gives 0 - 1 = -1, so the folder comes first; only rows of the same kind are
  // compared by name.
  const kinds = Number(other.endsWith('/')) - Number(one.endsWith('/'));
  return kinds || (one < other ? -1 : one > other ? 1 : 0);
}

const ROWS_AT_ONCE = 1_000;
