import { getCachedStringWidth } from '../../text/textWidth.ts';
import { keepRowsWhole } from './toolkitFrames.ts';

/** Draws whole screens: only the rows that differ from what stands there. Without `before` all of them. */
export function drawChangedRows(
  rows: readonly string[],
  before: readonly string[] | undefined,
  columns: number,
): string {
  const count = Math.max(rows.length, before?.length ?? 0);
  let output = before ? '' : CLEAR;
  for (let row = 0; row < count; row++) {
    const line = rows[row] ?? '';
    if (line !== (before?.[row] ?? '')) output += goTo(row, 0) + fitRow(line, columns);
  }
  return output && keepRowsWhole(output);
}

export function goTo(row: number, column: number): string {
  return `\x1b[${row + 1};${column + 1}H`;
}

/** Behind a full row the cursor stands on its last cell, which has to stay. */
function fitRow(line: string, columns: number): string {
  return getCachedStringWidth(line) < columns ? `${line}\x1b[K` : line;
}

const CLEAR = '\x1b[H\x1b[2J';
