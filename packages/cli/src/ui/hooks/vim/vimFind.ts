import { toCodePoints } from '../../../text/textWidth.ts';
import type { VimFind } from './vimReducer.ts';

/** The next place of a character behind a column, or -1. */
export function findCharInLine(line: string, char: string, column: number): number {
  return toCodePoints(line).indexOf(char, column + 1);
}

/** The last place of a character before a column, or -1. */
export function findCharInLineReverse(line: string, char: string, column: number): number {
  return column <= 0 ? -1 : toCodePoints(line).lastIndexOf(char, column - 1);
}

/**
 * The column that a find leads to, or nothing when there is no such character. With fewer than
 * `count` of them the last one counts.
 */
export function findColumn(
  line: string,
  start: number,
  { type, char }: VimFind,
  count: number,
  isRepeated = false,
): number | undefined {
  const isForward = type === 'f' || type === 't';
  const isTill = type === 't' || type === 'T';
  const search = isForward ? findCharInLine : findCharInLineReverse;
  // A repeated "t" stands right before the character that it found the last time.
  let column = isTill && isRepeated ? start + (isForward ? 1 : -1) : start;
  let found: number | undefined;
  for (let done = 0; done < count; done++) {
    const next = search(line, char, column);
    if (next === -1) break;
    found = next;
    column = next;
  }
  if (found === undefined || !isTill) return found;
  return isForward ? found - 1 : found + 1;
}

export function reverseFind({ type, char }: VimFind): VimFind {
  return { type: REVERSED[type], char };
}

const REVERSED = { f: 'F', F: 'f', t: 'T', T: 't' } as const;
