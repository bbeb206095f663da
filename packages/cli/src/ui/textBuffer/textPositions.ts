/** Offsets and columns count code points; each line break counts one. */
import { cpLen } from '../../text/textWidth.ts';

/** Row and column. */
export type LogicalPosition = readonly [row: number, column: number];

/** An offset at the end of a line stays on it; one behind the text is the end of the text. */
export function calculateInitialCursorPosition(
  lines: readonly string[],
  offset: number,
): LogicalPosition {
  let left = Math.max(0, offset);
  for (const [row, line] of lines.entries()) {
    const length = cpLen(line);
    if (left <= length) return [row, left];
    if (row === lines.length - 1) return [row, length];
    left -= length + 1;
  }
  return [0, 0];
}

export function logicalPosToOffset(lines: readonly string[], row: number, column: number): number {
  const lastRow = Math.min(row, lines.length - 1);
  if (lastRow < 0) return 0;
  let offset = 0;
  for (const line of lines.slice(0, lastRow)) offset += cpLen(line) + 1;
  return offset + Math.max(0, Math.min(column, cpLen(lines[lastRow] ?? '')));
}
