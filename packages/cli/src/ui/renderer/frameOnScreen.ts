import { getCachedStringWidth } from '../../text/textWidth.ts';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';
import {
  CURSOR_DOWN_ONE,
  ERASE_END_OF_LINE,
  ERASE_LINE,
  eraseFromTop,
  eraseLines,
  goUp,
} from './eraseOptimizer.ts';
import { countRows } from './resizeReflow.ts';
import { getColumns, getRows, type StageTarget } from './stageTarget.ts';
import { keepRowsWhole, TOOLKIT_ERASE, toLines } from './toolkitFrames.ts';

interface ShownFrame {
  /** Each line ends with a line feed. */
  text: string;
  lineCount: number;
  /** The width for which it was laid out. */
  columns: number;
  /** Lines of the toolkit's frame that did not fit and were left out at the top. */
  hiddenLines: number;
}

interface FrameInPlace {
  lines: readonly string[];
  /** Above the cursor. */
  rowsAbove: number;
}

interface CursorPlace {
  /** Counted from the first row of the frame on the screen. */
  row: number;
  column: number;
}

/**
 * The frame below what was printed for good. The toolkit believes to know how many rows it takes; here
 * it is known, also after the terminal has wrapped it anew or when it was too tall.
 */
export class FrameOnScreen {
  /** Since the owner has set it back, the terminal has wrapped a frame anew. */
  isRewrapped = false;
  private readonly target: StageTarget;
  private shown: ShownFrame | undefined;
  private cursor: CursorPlace | undefined;
  /** Empty rows at the bottom of the screen: a frame that becomes smaller leaves them behind. */
  private freeRows = 0;
  private height: number;
  /** What a terminal that became lower has cut off below the cursor, of the frame and the free rows. */
  private lostRows = 0;
  /** The terminal has changed its size since the last frame. */
  private isMoved = false;

  constructor(target: StageTarget) {
    this.target = target;
    this.height = getRows(target);
  }

  get lineCount(): number {
    return this.shown?.lineCount ?? 0;
  }

  /** The frame and the free rows, as far as they are still there. */
  countRowsBelowPrinted(): number {
    return this.lineCount + this.freeRows - this.lostRows;
  }

  /** With the lines above the frame, as the terminal has wrapped them by now. */
  countRowsAboveCursor(printed: readonly string[]): number {
    const frame = this.shown?.text.split('\n').slice(0, this.cursor?.row ?? -1) ?? [];
    return countRows([...printed, ...frame], getColumns(this.target));
  }

  /** Lines were printed where it was free. */
  takeRows(count: number): void {
    this.freeRows = Math.max(0, this.freeRows - count);
  }

  noteResize(): void {
    this.isMoved = true;
    const before = this.height;
    this.height = getRows(this.target);
    // Rows below the cursor go first, and only then does the top leave the screen.
    const above = this.cursor?.row ?? this.lineCount;
    const below = this.countRowsBelowPrinted() - above;
    this.lostRows += Math.max(0, Math.min(before - this.height, below));
  }

  /** Nothing of ours is there to be erased. */
  forget(freeRows = 0): void {
    this.shown = undefined;
    this.cursor = undefined;
    this.freeRows = freeRows;
    this.lostRows = 0;
  }

  /** In the place of the one before, laid out for this width. */
  draw(text: string, columns: number): string {
    const frame = text.replace(TOOLKIT_ERASE, '');
    if (frame === '') return this.erase();
    const before = this.takeFrameInPlace(columns);
    const erase = before ? '' : this.erase();
    this.isMoved = false;
    const lines = frame.replace(/\n$/, '').split('\n');
    // The prompt is at the bottom.
    const hiddenLines = Math.max(0, lines.length - Math.max(1, getRows(this.target) - 1));
    const shown = lines.slice(hiddenLines);
    const drawn = `${shown.join('\n')}\n`;
    this.shown = { text: drawn, lineCount: shown.length, columns, hiddenLines };
    this.takeRows(shown.length);
    return erase + keepRowsWhole(before ? drawOver(before, shown, columns) : drawn);
  }

  /** A frame that surely stands where it was drawn need not be erased to show the next one. */
  private takeFrameInPlace(columns: number): FrameInPlace | undefined {
    this.target._refreshSize?.();
    const { shown, cursor } = this;
    if (!shown || this.isMoved || this.lostRows > 0) return undefined;
    if (shown.columns !== columns || columns !== getColumns(this.target)) return undefined;
    this.forget(this.countRowsBelowPrinted());
    return { lines: toLines(shown.text), rowsAbove: cursor?.row ?? shown.lineCount };
  }

  erase(): string {
    const { shown, cursor } = this;
    if (!shown) return '';
    const { text, lineCount } = shown;
    // A frame that is erased by its old height leaves a part of itself behind for good.
    this.target._refreshSize?.();
    const columns = getColumns(this.target);
    const rowsBelowPrinted = this.countRowsBelowPrinted();
    if (columns === shown.columns && this.lostRows === 0) {
      this.forget(rowsBelowPrinted);
      return cursor ? eraseFromTop(cursor.row, lineCount + 1) : eraseLines(lineCount + 1);
    }
    this.isRewrapped ||= columns !== shown.columns;
    // The terminal has wrapped the lines anew. Most leave alone the one with the cursor, and one row
    // too many would take something that was printed for good.
    const lines = text.split('\n').slice(0, -1);
    const row = cursor?.row ?? lineCount;
    const up = countRows(lines.slice(0, row), columns);
    const down = cursor ? 1 + countRows(lines.slice(row + 1), columns) : 0;
    // What has become longer has pushed the top off the screen, however much was free below.
    const freeRows = Math.max(up, up + down + rowsBelowPrinted - lineCount);
    this.forget(Math.min(getRows(this.target) - 1, freeRows));
    return `${goUp(up)}\x1b[G\x1b[J`;
  }

  // The terminal's own cursor

  moveCursor(wanted: PhysicalCursorPosition | undefined): string {
    // The way from one row to another leads over the last one, which may be gone.
    if (this.lostRows > 0) return '';
    const place = this.findCursorPlace(wanted);
    if (place?.row === this.cursor?.row && place?.column === this.cursor?.column) return '';
    return this.leaveCursorPlace() + this.placeCursor(wanted);
  }

  /** From below the frame. */
  placeCursor(wanted: PhysicalCursorPosition | undefined): string {
    const place = this.findCursorPlace(wanted);
    this.cursor = place;
    if (!place) return '';
    const right = place.column > 0 ? `\x1b[${place.column}C` : '';
    return `\x1b[${this.lineCount - place.row}A\r${right}`;
  }

  private findCursorPlace(wanted: PhysicalCursorPosition | undefined): CursorPlace | undefined {
    const { shown } = this;
    if (!wanted || !shown || shown.columns !== getColumns(this.target)) return undefined;
    const row = Math.round(wanted.y) - shown.hiddenLines;
    const column = Math.round(wanted.x);
    const isInside = row >= 0 && row < shown.lineCount && column >= 0 && column < shown.columns;
    return isInside ? { row, column } : undefined;
  }

  /** Back to below the frame, from where everything is counted. */
  private leaveCursorPlace(): string {
    const { cursor } = this;
    this.cursor = undefined;
    return cursor ? `\x1b[${this.lineCount - cursor.row}B\r` : '';
  }
}

/** Writes only the rows that have changed: terminals that draw while they read would flicker. */
function drawOver(
  { lines: before, rowsAbove }: FrameInPlace,
  lines: readonly string[],
  columns: number,
): string {
  const changed = lines.map((line, row) => {
    if (line === before[row]) return '\n';
    const isFull = getCachedStringWidth(line) >= columns;
    return isFull ? `${line}\n` : `${line}${ERASE_END_OF_LINE}\n`;
  });
  const left = before.length - lines.length;
  const erase = Array.from({ length: Math.max(0, left) }, () => ERASE_LINE).join(CURSOR_DOWN_ONE);
  return `${goUp(rowsAbove)}\r${changed.join('')}${erase}${goUp(left - 1)}`;
}
