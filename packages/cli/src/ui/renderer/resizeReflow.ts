/** How many rows a frame takes after the terminal has wrapped it anew. */
import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';
import { stringWidth } from '../../text/textWidth.ts';

export interface ReflowModel {
  /** The text as it was written, with its styles. */
  content: string;
  /** It ended with a line break, so the cursor stands one row below. */
  trailingNewline: boolean;
}

export function reflowModel({ content, trailingNewline }: ReflowModel, columns: number): number {
  const lines = stripTerminalControlSequences(content).split('\n');
  if (trailingNewline && lines.at(-1) === '') lines.pop();
  const rows = lines.reduce(
    (sum, line) => sum + greedyRows(lineCharWidths(line), columns).length,
    0,
  );
  return rows + (trailingNewline ? 1 : 0);
}

export function countRows(lines: readonly string[], columns: number): number {
  if (lines.length === 0) return 0;
  return reflowModel({ content: lines.join('\n'), trailingNewline: false }, columns);
}

/** In cells, for each character of a line. */
export function lineCharWidths(line: string): number[] {
  let column = 0;
  return splitGraphemes(line).map(character => {
    const width = character === '\t' ? TAB_STOP - (column % TAB_STOP) : stringWidth(character);
    column += width;
    return width;
  });
}

const TAB_STOP = 8;

/** The widths by row. An empty line is a row too. */
export function greedyRows(charWidths: readonly number[], columns: number): number[][] {
  let row: number[] = [];
  const rows = [row];
  let used = 0;
  for (const width of charWidths) {
    if (width <= 0) continue;
    if (row.length > 0 && used + width > columns) {
      row = [];
      rows.push(row);
      used = 0;
    }
    row.push(width);
    used += width;
  }
  return rows;
}
