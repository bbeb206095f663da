/*
 * Turns one row of a frame's cells back into a string with escape codes, adding inverse video to
 * those cells between the selection's first and last column, both included, that are selectable.
 */
import { styledCharsToString } from '@alcalzone/ansi-tokenize';
import { getSelectedColumns, type ScreenSelection } from '../selection/selectionText.ts';
import type { ScreenFrame } from './screenBuffer.ts';

/** A row of the frame in which the selected text stands out. */
export function drawSelectedRow(
  { cells }: ScreenFrame,
  row: number,
  selection: ScreenSelection,
): string {
  const columns = getSelectedColumns({ cells }, row, selection);
  const characters = (cells[row] ?? []).map(({ value, fullWidth, styles, selectable }, column) => {
    const isSelected = selectable && columns && column >= columns.first && column <= columns.last;
    return {
      type: 'char' as const,
      value,
      fullWidth,
      styles: isSelected ? [...styles, INVERSE] : [...styles],
    };
  });
  // Selected blanks at the end stay, since the code that ends the inversion follows them.
  return styledCharsToString(characters).trimEnd();
}

const INVERSE = { type: 'ansi', code: '\x1b[7m', endCode: '\x1b[27m' } as const;
