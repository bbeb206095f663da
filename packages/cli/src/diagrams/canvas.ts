/*
 * Keeps a drawing as a grid of terminal cells and turns it into lines. Strokes and texts both go
 * through putText, which writes one grapheme at a time and lets mergeCanvasChar decide what
 * remains where things meet, unless the caller overwrites. Writes outside the grid are dropped
 * silently, so a caller that may lose nothing has to check the size first.
 */
import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stringWidth } from '../text/textWidth.ts';

/** Rows of cells. The cells behind the start of a wide character are empty texts. */
export type Canvas = string[][];

export function createCanvas(width: number, height: number): Canvas {
  return Array.from({ length: height }, () => Array.from({ length: width }, () => ' '));
}

export function canvasToLines(canvas: Canvas): string[] {
  const lines = canvas.map(row => row.join('').trimEnd());
  // Blank rows at the end go and those between stay; for an empty drawing the index is -1, which
  // leaves no lines.
  return lines.slice(0, lines.findLastIndex(line => line !== '') + 1);
}

/** What stands in a cell after a character was drawn over another one. */
export function mergeCanvasChar(existing: string, added: string): string {
  // An empty cell is covered by the wide character before it; text put there would push the rest
  // of the row aside.
  if (existing === '' || added === '') return existing;
  if (existing === ' ' || existing === added) return added;
  if (ARROWS.has(existing)) return existing;
  if (ARROWS.has(added)) return added;
  const pair = existing + added;
  if (pair === '│─' || pair === '─│' || pair.includes('┼')) return '┼';
  // Corners outlast strokes that come later, while a letter replaces a plain stroke.
  return CORNERS.has(existing) ? existing : added;
}

const ARROWS: ReadonlySet<string> = new Set('▼▲◀▶→←↩');
const CORNERS: ReadonlySet<string> = new Set('┌┐└┘╭╮╰╯╱╲◇');

export function putText(
  canvas: Canvas,
  x: number,
  y: number,
  text: string,
  overwrite = false,
): void {
  const row = canvas[y];
  if (!row) return;
  let column = x;
  for (const character of splitGraphemes(text)) {
    const existing = row[column];
    if (existing !== undefined) {
      row[column] = overwrite ? character : mergeCanvasChar(existing, character);
    }
    // A grapheme without width still takes a cell, so the column moves on each time.
    const next = column + Math.max(1, stringWidth(character));
    for (let tail = column + 1; tail < next; tail++) if (tail in row) row[tail] = '';
    column = next;
  }
}

/** Both ends belong to the line. */
export function drawHorizontalLine(canvas: Canvas, fromX: number, toX: number, y: number): void {
  const left = Math.min(fromX, toX);
  putText(canvas, left, y, '─'.repeat(Math.abs(toX - fromX) + 1));
}

export function drawVerticalLine(canvas: Canvas, x: number, fromY: number, toY: number): void {
  for (let y = Math.min(fromY, toY); y <= Math.max(fromY, toY); y++) putText(canvas, x, y, '│');
}
