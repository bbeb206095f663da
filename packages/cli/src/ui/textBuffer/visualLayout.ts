/** How the lines of a text are cut into the rows of the screen. */
import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { cpLen, getCachedStringWidth, toCodePoints } from '../../text/textWidth.ts';
import type { LogicalPosition } from './textPositions.ts';

export interface VisualLayout {
  /** The text of every row. */
  visualLines: readonly string[];
  /** For each line its rows: where they stand, and the column at which each begins. */
  logicalToVisualMap: ReadonlyArray<ReadonlyArray<readonly [row: number, startCol: number]>>;
  /** For each row its line, and the column at which it begins. */
  visualToLogicalMap: ReadonlyArray<readonly [line: number, startCol: number]>;
}

/**
 * Rows end between words where they can. The blank that ends one may stand one cell beyond the
 * width, and the cursor behind it: leave two cells free.
 */
export function calculateLayout(lines: readonly string[], width: number): VisualLayout {
  const wrap = createLineWrapper(Math.max(1, width));
  const visualLines: string[] = [];
  const visualToLogicalMap: Array<readonly [number, number]> = [];
  const logicalToVisualMap = lines.map((line, index) =>
    wrap(line).map(({ text, start }) => {
      visualLines.push(text);
      visualToLogicalMap.push([index, start]);
      return [visualLines.length - 1, start] as const;
    }),
  );
  return { visualLines, logicalToVisualMap, visualToLogicalMap };
}

/** A position where a row ends and the next one begins is shown at the beginning of the next. */
export function calculateVisualCursorFromLayout(
  { logicalToVisualMap, visualLines }: VisualLayout,
  [row, column]: LogicalPosition,
): [row: number, column: number] {
  const segments = logicalToVisualMap[row] ?? [];
  const found =
    segments.findLast(([, start]) => start <= column) ?? (column === 0 ? segments[0] : undefined);
  const segment = found ?? segments.at(-1);
  if (!segment) return [0, 0];
  const [visualRow, start] = segment;
  const length = cpLen(visualLines[visualRow] ?? '');
  return [visualRow, Math.max(0, Math.min(column - start, length))];
}

/** A tab is drawn as so many blanks, wherever it stands. */
const TAB = '    ';

export function showTabs(text: string): string {
  return text.includes('\t') ? text.replaceAll('\t', TAB) : text;
}

/** The cells that a piece of a row takes on the screen. */
export function getRowWidth(text: string): number {
  return getCachedStringWidth(showTabs(text));
}

/** The column of a row that lies nearest to a cell, never inside of a character. */
export function findColumnAtCell(rowText: string, cell: number): number {
  let column = 0;
  let width = 0;
  for (const character of splitGraphemes(rowText)) {
    const next = width + getRowWidth(character);
    if (next > cell) break;
    width = next;
    column += cpLen(character);
  }
  return column;
}

interface VisualRow {
  text: string;
  start: number;
}

/** With each key only one line changes, so the rows of the last layout are there for the next one. */
let wrappedLines = new Map<string, readonly VisualRow[]>();
let wrappedWidth = 0;

function createLineWrapper(width: number): (line: string) => readonly VisualRow[] {
  const known = width === wrappedWidth ? wrappedLines : new Map<string, readonly VisualRow[]>();
  const used = new Map<string, readonly VisualRow[]>();
  wrappedLines = used;
  wrappedWidth = width;
  return line => {
    if (line.length <= width && PRINTABLE_ASCII.test(line)) return [{ text: line, start: 0 }];
    const rows = used.get(line) ?? known.get(line) ?? cutLine(line, width);
    used.set(line, rows);
    return rows;
  };
}

const PRINTABLE_ASCII = /^[\x20-\x7e]*$/;

function cutLine(line: string, width: number): readonly VisualRow[] {
  const rows: VisualRow[] = [];
  const isSimple = PRINTABLE_ASCII.test(line);
  const points = isSimple ? [] : toCodePoints(line);
  const characters = isSimple ? line : splitGraphemes(line);
  const take = (from: number, to?: number) =>
    isSimple ? line.slice(from, to) : points.slice(from, to).join('');
  let start = 0;
  let column = 0;
  let used = 0;
  /** The last place between two words. Wide characters are words of their own. */
  let gap = 0;
  let usedAtGap = 0;
  for (const character of characters) {
    const cells = isSimple ? 1 : getRowWidth(character);
    const isBlank = character === ' ';
    const hangs = isBlank && used === width;
    if (cells > 1) {
      gap = column;
      usedAtGap = used;
    }
    if (used + cells > width && !hangs) {
      const end = gap > start && !isBlank ? gap : column;
      if (end > start) {
        rows.push({ text: take(start, end), start });
        used -= end === gap ? usedAtGap : used;
        start = end;
      }
    }
    column += isSimple ? 1 : cpLen(character);
    used += cells;
    if (isBlank || cells > 1) {
      gap = column;
      usedAtGap = used;
    }
  }
  rows.push({ text: take(start), start });
  return rows;
}
