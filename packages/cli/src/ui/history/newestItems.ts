import { getCachedStringWidth } from '../../text/textWidth.ts';
import type { TerminalSize } from '../terminal/terminalSize.ts';
import type { HistoryItem, HistoryItemContent } from './historyItem.ts';

/**
 * The index from which on the entries surely fill the screen. They are drawn shorter than they are
 * long, and what is too much of them is not written.
 */
export function chooseFirstShownItem(
  items: readonly HistoryItem[],
  { rows, columns }: TerminalSize,
): number {
  let filled = PROMPT_ROWS;
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index];
    if (item) filled += estimateRows(item, columns);
    if (filled >= rows * 2) return index;
  }
  return 0;
}

const PROMPT_ROWS = 4;
const DISTANCE_ROWS = 1;
/** A result that is no text is drawn in a few rows at least. */
const OTHER_RESULT_ROWS = 3;
const MAX_RESULT_ROWS = 20;

function estimateRows(item: HistoryItemContent, columns: number): number {
  if (item.type === 'tool_group') {
    const rows = item.tools.map(({ resultDisplay }) => {
      if (resultDisplay === undefined) return 1;
      return (
        1 +
        (typeof resultDisplay === 'string'
          ? Math.min(MAX_RESULT_ROWS, countRows(resultDisplay, columns))
          : OTHER_RESULT_ROWS)
      );
    });
    return rows.reduce((sum, count) => sum + count, DISTANCE_ROWS);
  }
  return DISTANCE_ROWS + ('text' in item ? countRows(item.text, columns) : OTHER_RESULT_ROWS);
}

function countRows(text: string, columns: number): number {
  return text
    .split('\n')
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(getCachedStringWidth(line) / columns)), 0);
}
