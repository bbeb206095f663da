import type { IBufferCell, Terminal } from '@xterm/headless';

export interface Screen {
  /** What is visible, each line without the blanks at its end. */
  lines: string[];
  /** The lines that have left the screen at its top, oldest first. */
  scrollback: string[];
  /** By row and column, from 0. A wide character is followed by a cell of width 0. */
  cells: ScreenCell[][];
  cursor: { row: number; column: number };
}

export interface ScreenCell {
  text: string;
  width: number;
  /** A number is a place in the palette, a text an exact colour such as "#ff8800". */
  foreground?: number | string;
  background?: number | string;
  /** Names from "bold", "dim", "italic", "underline", "inverse", "strikethrough". */
  styles: string[];
}

export function readScreen(terminal: Terminal): Screen {
  const { active } = terminal.buffer;
  const { baseY, cursorX, cursorY } = active;
  return {
    lines: readLines(terminal, baseY, baseY + terminal.rows),
    // Hardly any reader wants these, and all is read anew after each change. A long history takes its
    // time, and the cells a hundred times as long as the lines.
    get scrollback() {
      return readLines(terminal, 0, baseY);
    },
    get cells() {
      return readCells(terminal);
    },
    cursor: { row: cursorY, column: cursorX },
  };
}

export function readLines({ buffer }: Terminal, from: number, to: number): string[] {
  const rows = Array.from({ length: to - from }, (_, at) => from + at);
  return rows.map(row => buffer.active.getLine(row)?.translateToString(true) ?? '');
}

function readCells({ buffer, rows, cols }: Terminal): ScreenCell[][] {
  return Array.from({ length: rows }, (_, row) => {
    const line = buffer.active.getLine(buffer.active.baseY + row);
    return Array.from({ length: cols }, (_, column) => readCell(line?.getCell(column)));
  });
}

function readCell(cell: IBufferCell | undefined): ScreenCell {
  if (!cell) return { text: '', width: 1, styles: [] };
  const colours = {
    foreground: cell.isFgDefault() ? undefined : readColour(cell.getFgColor(), cell.isFgRGB()),
    background: cell.isBgDefault() ? undefined : readColour(cell.getBgColor(), cell.isBgRGB()),
  };
  const styles = {
    bold: cell.isBold(),
    dim: cell.isDim(),
    italic: cell.isItalic(),
    underline: cell.isUnderline(),
    inverse: cell.isInverse(),
    strikethrough: cell.isStrikethrough(),
  };
  return {
    text: cell.getChars(),
    width: cell.getWidth(),
    ...(colours.foreground !== undefined && { foreground: colours.foreground }),
    ...(colours.background !== undefined && { background: colours.background }),
    styles: Object.entries(styles).flatMap(([name, isOn]) => (isOn ? [name] : [])),
  };
}

function readColour(colour: number, isExact: boolean): number | string {
  return isExact ? `#${colour.toString(16).padStart(6, '0')}` : colour;
}
