import { stringWidth } from '../../../text/textWidth.ts';

export interface SlicedText {
  text: string;
  /** Lines of the whole text that are left out at its start. */
  hiddenLinesCount: number;
}

/**
 * The end of a text that fits into `maxHeight` rows. Only that end is ever laid out, however long the
 * text is. One row stays free for the notice when something is left out.
 */
export function sliceTextForMaxHeight(
  text: string,
  maxHeight: number | undefined,
  width: number,
): SlicedText {
  if (maxHeight === undefined) return { text, hiddenLinesCount: 0 };
  const lines = text.split('\n');
  const columns = Math.max(1, width);
  const countRows = (line: string) => Math.max(1, Math.ceil(stringWidth(line) / columns));
  let rows = 0;
  let start = lines.length;
  while (start > 0 && rows <= maxHeight) rows += countRows(lines[--start] ?? '');
  if (start === 0 && rows <= maxHeight) return { text, hiddenLinesCount: 0 };

  const budget = Math.max(1, maxHeight - 1);
  while (start < lines.length - 1 && rows > budget) rows -= countRows(lines[start++] ?? '');
  return { text: lines.slice(start).join('\n'), hiddenLinesCount: Math.max(1, start) };
}
