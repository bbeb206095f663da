/** Where a motion leads from the cursor. */
import { cpLen, toCodePoints } from '../../../text/textWidth.ts';
import type { LogicalPosition } from '../../textBuffer/textPositions.ts';
import { findColumn, reverseFind } from './vimFind.ts';
import { findNextWordCol, findPrevWordCol, findWordEndCol } from './vimMotions.ts';
import { clampRow } from './vimPositions.ts';
import type { VimContext, VimFind, VimState } from './vimReducer.ts';

/**
 * Where a motion ends, and how an operator reads that. Without a flag, the range stops before
 * whichever of cursor and target comes later.
 */
export interface Target {
  position: LogicalPosition;
  /** The character at the target belongs to what an operator takes. */
  isInclusive?: boolean;
  /**
   * An operator takes whole rows, from the cursor's to this one, and the columns don't matter.
   */
  isLinewise?: boolean;
}

/**
 * Undefined means that the motion leads nowhere. A given count of 0 means none was typed, which is
 * 1 for all motions but "G".
 */
export function findTarget(
  motion: string,
  givenCount: number,
  { buffer, getState }: Pick<VimContext, 'buffer' | 'getState'>,
): Target | undefined {
  const { lines } = buffer;
  const [row, column] = buffer.cursor;
  const line = lines[row] ?? '';
  const length = cpLen(line);
  const count = givenCount || 1;
  // Passes an undefined position on, so a word motion that fails gives no target rather than one
  // without a place.
  const to = (position: LogicalPosition | undefined, more?: Partial<Target>) =>
    position && { position, ...more };
  // The column is kept even if the new row is shorter. moveOnto brings it back into the row.
  const toRow = (target: number) => to([clampRow(target, lines), column], { isLinewise: true });

  switch (motion) {
    case 'h':
      return column > 0 ? to([row, Math.max(0, column - count)]) : undefined;
    case 'l':
      // May lead one behind the last character, so that "dl" can take that one too. For a lone "l"
      // moveOnto steps back onto it.
      return column < length ? to([row, Math.min(length, column + count)]) : undefined;
    case 'j':
      return row < lines.length - 1 ? toRow(row + count) : undefined;
    case 'k':
      return row > 0 ? toRow(row - count) : undefined;
    case 'w':
      return to(findNextWordCol(lines, row, column, count));
    case 'b':
      return to(findPrevWordCol(lines, row, column, count));
    case 'e':
      return to(findWordEndCol(lines, row, column, count), { isInclusive: true });
    case '0':
      return to([row, 0]);
    case '^':
      // A blank line has no such character, and the -1 becomes column 0.
      return to([
        row,
        Math.max(
          0,
          toCodePoints(line).findIndex(each => /\S/.test(each)),
        ),
      ]);
    case '$': {
      // "2$" means the end of the row below, and the last row is the limit.
      const last = clampRow(row + count - 1, lines);
      return to([last, Math.max(0, cpLen(lines[last] ?? '') - 1)], { isInclusive: true });
    }
    case 'gg':
      return toRow((givenCount || 1) - 1);
    case 'G':
      // "5G" leads to row 4, as rows count from 0. Without a count it is the last row.
      return toRow((givenCount || lines.length) - 1);
    default:
      break;
  }
  const find = readFind(motion, getState());
  if (!find) return undefined;
  // Searches the cursor's line only. For ";" and "," a till find first steps over the character it
  // stopped at before.
  const found = findColumn(line, column, find, count, motion === ';' || motion === ',');
  if (found === undefined) return undefined;
  // Taken from the find and not from the key, as "," may have turned it round. "dfx" takes the
  // "x"; going back, the range already begins at the found place.
  const isForward = find.type === 'f' || find.type === 't';
  return to([row, found], { isInclusive: isForward });
}

function readFind(motion: string, { lastFind }: VimState): VimFind | undefined {
  if (motion === ';') return lastFind ?? undefined;
  if (motion === ',') return lastFind ? reverseFind(lastFind) : undefined;
  // Splits "fx" into the kind of find and its character. A key that is no motion at all ends here
  // too and gives nothing.
  const [type, ...char] = toCodePoints(motion);
  const isFind = type === 'f' || type === 'F' || type === 't' || type === 'T';
  return isFind && char.length > 0 ? { type, char: char.join('') } : undefined;
}
