/** Places in a text, as vim counts them. */
import { cpLen } from '../../../text/textWidth.ts';
import type { LogicalPosition } from '../../textBuffer/textPositions.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';

/** In normal mode the cursor stands on a character. */
export function moveOnto(buffer: TextBuffer, [row, column]: LogicalPosition): void {
  const [, end] = endOfRow(buffer.lines, row);
  buffer.moveTo(row, Math.max(0, Math.min(column, end - 1)));
}

export function endOfRow(lines: readonly string[], row: number): LogicalPosition {
  return [row, cpLen(lines[row] ?? '')];
}

export function clampRow(row: number, lines: readonly string[]): number {
  return Math.max(0, Math.min(row, lines.length - 1));
}

export function comparePositions(one: LogicalPosition, other: LogicalPosition): number {
  return one[0] - other[0] || one[1] - other[1];
}
