/*
 * Draws a Markdown table for a given width, as a grid with borders or, where its columns get too
 * narrow or its rows too tall, as labelled records. Cells are formatted and measured first, the
 * needs of each column become widths, and a `TableRenderer` holds one such layout. `renderTable`
 * goes through the rows in their order to choose the form, so that a growing table doesn't jump
 * back from records to a grid.
 */
import { padAligned } from '../../text/padAligned.ts';
import { stringWidth } from '../../text/textWidth.ts';
import { theme } from '../themes/semanticColors.ts';
import { applyStyle, colorize, getColorCode } from './colorCarry.ts';
import { allocateColumnWidths, type ColumnNeed, isTooNarrow } from './columnWidths.ts';
import { type InlineOptions, renderInlineMarkdown } from './inlineMarkdown.ts';
import type { MarkdownTable } from './tableRows.ts';
import { wrapText } from './wrapText.ts';

interface TableOptions extends InlineOptions {
  contentWidth: number;
  /** Further rows may follow. */
  isStreaming: boolean;
  /** The last row is still being written. */
  hasOpenRow: boolean;
}

/** The lines of a table: a grid, or one record below the other where the grid would be unreadable. */
export function renderTable(table: MarkdownTable, options: TableOptions): string[] {
  const headers = table.headers.map(text => renderCell(text, options));
  const rows = table.rows.map(row => row.map(text => renderCell(text, options)));
  // The last 1 is the closing bar: 3 columns in a width of 80 leave 80 - 9 - 1 = 70 for the
  // contents.
  const available = options.contentWidth - BORDER_WIDTH * headers.length - 1;
  const layOut = (needs: readonly ColumnNeed[], count: number, isStreaming: boolean) =>
    new TableRenderer({
      ...options,
      ...allocateColumnWidths(needs, available),
      table,
      headers,
      rows: rows.slice(0, count),
      isStreaming,
    });

  // A further row can turn the grid into records, but never the other way round. So the form is judged
  // again as it was when each of the rows came.
  let needs = addNeeds(undefined, headers);
  let judged = '';
  let isReadable = true;
  const judge = (count: number) => {
    const renderer = layOut(needs, count, true);
    // The count matters only up to 1, because no row after the first is measured here. With the
    // same widths as last time the wrapping is not done again.
    const key = [Math.min(count, 1), ...renderer.columnWidths].join();
    if (key === judged) return;
    judged = key;
    // `&&=` lets the answer go from true to false but not back, and once it is false nothing more
    // is measured.
    isReadable &&=
      !isTooNarrow(needs, renderer.columnWidths, available) &&
      renderer.calculateMaxRowLines() <= TALLEST_ROW;
  };
  judge(0);
  for (const [index, row] of rows.entries()) {
    needs = addNeeds(needs, row);
    // An open last row counts for the final widths but isn't judged yet: of 4 rows with the last
    // one open, `judge` gets 1, 2 and 3.
    if (!options.hasOpenRow || index < rows.length - 1) judge(index + 1);
  }
  const renderer = layOut(needs, rows.length, options.isStreaming);
  // A finished table is measured with all of its rows, so a tall one further down can still turn
  // it into records.
  if (!options.isStreaming) isReadable &&= renderer.calculateMaxRowLines() <= TALLEST_ROW;
  return isReadable ? renderer.renderGrid() : renderer.renderVerticalFormat();
}

/** One bar and two blanks for each column. */
const BORDER_WIDTH = 3;
const TALLEST_ROW = 8;

interface Cell {
  /** The text with its colours. */
  rendered: string;
  need: ColumnNeed;
}

function renderCell(text: string, options: TableOptions): Cell {
  const rendered = renderInlineMarkdown(text, options);
  // `natural` is the width at which no line of the cell wraps, `longestWord` the one at which no
  // word has to be broken.
  const lines = rendered.split('\n');
  const words = rendered.split(/\s+/);
  return {
    rendered,
    need: {
      natural: Math.max(...lines.map(stringWidth)),
      longestWord: Math.max(...words.map(word => longestUnit(word))),
    },
  };
}

/** Chinese and Japanese have no blanks, and break between any two characters. */
function longestUnit(word: string): number {
  const width = stringWidth(word);
  if (width <= 2 || !WIDE_SCRIPT.test(word)) return width;
  // For `API設計` the parts are `API` and an empty one, so 3 columns are needed and not 7. The least
  // is 2, the width of a single wide character.
  return Math.max(2, ...word.split(WIDE_SCRIPT).map(stringWidth));
}

const WIDE_SCRIPT = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+/u;

function addNeeds(
  needs: readonly ColumnNeed[] | undefined,
  cells: readonly Cell[],
): readonly ColumnNeed[] {
  // The result has one entry for each cell given, so a row must have as many cells as the header.
  return cells.map(({ need }, column) => ({
    natural: Math.max(need.natural, needs?.[column]?.natural ?? 0),
    longestWord: Math.max(need.longestWord, needs?.[column]?.longestWord ?? 0),
  }));
}

interface TableLayout extends TableOptions {
  table: MarkdownTable;
  headers: readonly Cell[];
  rows: ReadonlyArray<readonly Cell[]>;
  widths: readonly number[];
  needsHardWrap: boolean;
}

class TableRenderer {
  readonly columnWidths: readonly number[];
  readonly #layout: TableLayout;

  constructor(layout: TableLayout) {
    this.columnWidths = layout.widths;
    this.#layout = layout;
  }

  /** While a table grows, only its header and first row count: they stand still. */
  calculateMaxRowLines(): number {
    const { headers, rows, isStreaming } = this.#layout;
    const measured = [headers, ...(isStreaming ? rows.slice(0, 1) : rows)];
    return Math.max(1, ...measured.flatMap(row => this.#wrapRow(row).map(lines => lines.length)));
  }

  renderGrid(): string[] {
    const { headers, rows } = this.#layout;
    const bold = headers.map(cell => ({ ...cell, rendered: applyStyle(cell.rendered, 'bold') }));
    return [
      this.renderBorderLine('top'),
      ...this.#renderRow(bold),
      this.renderBorderLine('middle'),
      ...rows.flatMap(row => this.#renderRow(row)),
      this.renderBorderLine('bottom'),
    ];
  }

  renderBorderLine(type: keyof typeof BORDERS): string {
    const [left, fill, cross, right] = BORDERS[type];
    // The 2 are the blanks that `#renderRow` puts around each content: widths of 5 and 3 give
    // strokes of 7 and 5, in line with the bars.
    const cells = this.columnWidths.map(width => fill.repeat(width + 2));
    return colorize(`${left}${cells.join(cross)}${right}`, theme.border.default);
  }

  renderVerticalFormat(): string[] {
    const { table, rows, contentWidth } = this.#layout;
    // `repeat` throws on a negative count, so a `contentWidth` of 0 has to end at 0 here.
    const separator = '─'.repeat(Math.max(0, Math.min(contentWidth - 1, LONGEST_SEPARATOR)));
    return rows.flatMap((row, index) => [
      ...(index > 0 ? [separator] : []),
      ...row.flatMap((cell, column) => {
        const label = renderInlineMarkdown(
          table.headers[column] || `Column ${column + 1}`,
          this.#layout,
        );
        // Line breaks within a cell become blanks, so that label and value form one line before it
        // is wrapped.
        const value = cell.rendered.trim().replace(/\s+/g, ' ');
        const line = `${applyStyle(repaint(`${label}:`, theme.text.link), 'bold')} ${repaint(value, theme.text.primary)}`;
        return wrapText(line, contentWidth, { hard: true });
      }),
    ]);
  }

  #renderRow(row: readonly Cell[]): string[] {
    const cells = this.#wrapRow(row);
    const height = Math.max(...cells.map(lines => lines.length));
    const bar = colorize('│', theme.border.default);
    return Array.from({ length: height }, (_, line) => {
      const contents = this.columnWidths.map((width, column) => {
        // Cells with fewer lines than the tallest one are filled up with blanks, which keeps the
        // bars unbroken.
        const content = cells[column]?.[line] ?? '';
        const alignment = this.#layout.table.alignments[column] ?? 'left';
        // The content carries colour codes that take no room, so its measured width is passed
        // along for the padding.
        return ` ${padAligned(content, stringWidth(content), width, alignment)} `;
      });
      return `${bar}${contents.join(bar)}${bar}`;
    });
  }

  #wrapRow(row: readonly Cell[]): string[][] {
    return this.columnWidths.map((width, column) =>
      wrapText(row[column]?.rendered ?? '', width, { hard: this.#layout.needsHardWrap }),
    );
  }
}

const BORDERS = {
  top: ['┌', '─', '┬', '┐'],
  middle: ['├', '─', '┼', '┤'],
  bottom: ['└', '─', '┴', '┘'],
} as const;

const LONGEST_SEPARATOR = 40;

/** Colours a text, also behind what resets all colours inside of it. */
function repaint(text: string, color: string | undefined): string {
  // `$&` stands for the reset that was found, and the colour starts again right behind it.
  // Otherwise the text after a coloured piece would lose its colour. Where there is no code for
  // the colour, the text stays as it is.
  const code = getColorCode(color);
  return code ? colorize(text.replace(/\x1b\[(?:0|39)?m/g, `$&${code}`), color) : text;
}
