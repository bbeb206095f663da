/** What a double and a triple click take. */
import type { FrameCell, ScreenFrame } from '../renderer/screenBuffer.ts';
import type { ScreenSelection } from './selectionText.ts';

/**
 * Grows from the clicked cell to both sides within one row. A click on a blank or on punctuation
 * outside the word characters selects nothing.
 */
export function wordSpanAt(frame: ScreenFrame, x: number, y: number): ScreenSelection | undefined {
  const cells = frame.cells[y];
  const hit = cells?.[x];
  if (!cells || !hit || !isWordCell(hit.value)) return undefined;
  // An empty cell continues a word but can't start one. Past either end of the row there is no
  // cell, which stops the loops.
  const belongs = (cell: FrameCell | undefined) =>
    cell !== undefined && (cell.value === '' || isWordCell(cell.value));
  let first = x;
  let last = x;
  while (belongs(cells[first - 1])) first--;
  while (belongs(cells[last + 1])) last++;
  // A sentence or a list goes on behind the word.
  while (last > x && SENTENCE_MARKS.has(cells[last]?.value ?? '')) last--;
  return { sx: first, sy: y, ex: last, ey: y };
}

/** Paths, addresses and names with hyphens count as one word. */
export function isWordCell(value: string): boolean {
  // Every character of the cell must match, and an empty value does not.
  return /^[\p{L}\p{N}\p{M}_\-./:@~]+$/u.test(value);
}

/**
 * Dropped only at the end: "src/a.ts:" gives "src/a.ts". A mark that was clicked itself stays.
 */
const SENTENCE_MARKS: ReadonlySet<string> = new Set(['.', ':']);

/** The text nearest to a cell in its row. */
export function lineSpanAt(frame: ScreenFrame, x: number, y: number): ScreenSelection | undefined {
  const cells = frame.cells[y] ?? [];
  // For an empty row this is -1, but then the loop does not run.
  const column = Math.min(Math.max(0, x), cells.length - 1);
  for (let distance = 0; distance < cells.length; distance++) {
    // At equal distance the left cell wins. Places outside the row hold no content and are passed
    // over.
    for (const place of [column - distance, column + distance]) {
      if (isSelectableContent(cells[place])) return selectableLineSpan(cells, place, y);
    }
  }
  return undefined;
}

function isSelectableContent(cell: FrameCell | undefined): boolean {
  return cell?.selectable === true && cell.value.trim() !== '';
}

/**
 * Expects `x` to be selectable already. The span ends at the first cell that is not, so a prefix
 * marked that way stays out.
 */
export function selectableLineSpan(
  cells: readonly FrameCell[],
  x: number,
  y: number,
): ScreenSelection {
  let first = x;
  let end = x;
  while (cells[first - 1]?.selectable) first--;
  while (cells[end + 1]?.selectable) end++;
  return { sx: first, sy: y, ex: lastContentColumn(cells, first, end), ey: y };
}

function lastContentColumn(cells: readonly FrameCell[], first: number, end: number): number {
  let last = end;
  // Trailing blanks go, but a blank cell right behind a wide character is its second half and
  // stays.
  while (last > first && cells[last]?.value.trim() === '' && !cells[last - 1]?.fullWidth) last--;
  return last;
}
