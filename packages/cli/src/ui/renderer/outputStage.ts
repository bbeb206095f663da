/**
 * Stands between the toolkit and the terminal. The toolkit believes to know how many rows its last
 * frame takes; here it is known, also after the terminal has wrapped the frame anew or when the frame
 * was too tall.
 */
import { Writable } from 'node:stream';
import { getCachedStringWidth } from '../../text/textWidth.ts';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';
import { goTo } from './changedRows.ts';
import { DialogCover, hasSecondScreen } from './dialogCover.ts';
import {
  CURSOR_DOWN_ONE,
  ERASE_LINE,
  eraseLines,
  optimizeMultilineEraseLinesWithCount,
} from './eraseOptimizer.ts';
import { reflowModel } from './resizeReflow.ts';
import type { ScreenStage } from './screenStage.ts';
import {
  BEGIN_SYNCHRONIZED,
  END_SYNCHRONIZED,
  terminalSupportsSynchronizedOutput,
} from './synchronizedOutput.ts';

/** What the stage needs of the terminal behind standard output. */
export interface StageTarget {
  columns: number;
  rows: number;
  /** Asks the terminal instead of waiting for its signal. Not every platform has it. */
  _refreshSize?: () => void;
  on(event: 'resize', listener: () => void): unknown;
  off(event: 'resize', listener: () => void): unknown;
}

export interface StageOptions {
  synchronizes?: boolean;
  /** For screen readers the toolkit draws in another way, which is passed on as it is. */
  isPlain?: boolean;
}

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

export class OutputStage extends Writable implements ScreenStage {
  readonly isTTY = true;
  /**
   * The toolkit clears the whole screen with all that was above it as soon as a frame is as tall as
   * the terminal, so it must never learn how tall that is.
   */
  readonly rows = Number.MAX_SAFE_INTEGER;

  private readonly target: StageTarget;
  private readonly writeRaw: (text: string) => void;
  private readonly synchronizes: boolean;
  private readonly isPlain: boolean;
  /** What the toolkit writes between its two marks belongs together. */
  private block: string[] | undefined;
  private shown: ShownFrame | undefined;
  private layoutColumns = 0;
  private wantedCursor: PhysicalCursorPosition | undefined;
  private cursor: CursorPlace | undefined;
  /** Empty rows at the bottom of the screen: a frame that becomes smaller leaves them behind. */
  private freeRows = 0;
  private height: number;
  /** What a terminal that became lower has cut off below the cursor, of the frame and the free rows. */
  private lostRows = 0;
  /** Since everything was drawn anew. */
  private resizeCount = 0;
  private isRewrapped = false;
  private hasWritten = false;
  /** The terminal has changed its size since the last frame. */
  private isMoved = false;
  /** Every line printed so far, as long as all of them surely stand on the screen. */
  private ownLines: readonly string[] | undefined = [];
  /** The newest lines that were printed, as many as any screen may show. */
  private newestLines: readonly string[] = [];
  private readonly cover: DialogCover;
  private readonly coveredBy = new Set<string>();
  /** In which row of the cover the frame begins. */
  private coveredFrameTop = 0;
  /** What was printed while the cover hid the place for it. */
  private heldPieces: string[] = [];
  /** While the screen is drawn anew: the rows that no printed entry stood on before. */
  private redrawnFrameHeight: number | undefined;

  constructor(
    target: StageTarget,
    writeRaw: (text: string) => void,
    { synchronizes = terminalSupportsSynchronizedOutput(), isPlain = false }: StageOptions = {},
  ) {
    super({ decodeStrings: false });
    this.target = target;
    this.height = this.terminalRows;
    this.writeRaw = writeRaw;
    this.cover = new DialogCover(writeRaw);
    this.synchronizes = synchronizes;
    this.isPlain = isPlain;
    if (isPlain) this.ownLines = undefined;
    target.on('resize', this.passResize);
  }

  /** What the toolkit lays out for. */
  get columns(): number {
    this.layoutColumns = this.terminalColumns;
    return this.layoutColumns;
  }

  /** A terminal without a window says 0. */
  private get terminalColumns(): number {
    return this.target.columns || 80;
  }

  private get terminalRows(): number {
    return this.target.rows || 24;
  }

  readonly setCursor = (position: PhysicalCursorPosition | undefined): void => {
    this.wantedCursor = position;
    if (this.cover.isOpen) {
      this.send(this.placeCoveredCursor());
      return;
    }
    // The way from one row to another leads over the last one, which may be gone.
    if (this.block || this.lostRows > 0) return;
    const place = this.findCursorPlace();
    if (place?.row === this.cursor?.row && place?.column === this.cursor?.column) return;
    this.send(this.leaveCursorPlace() + this.goToCursorPlace());
  };

  /**
   * Empties the visible screen; what has left it at the top stays. Of the entries that are printed
   * until `endRedraw`, only what fills the screen is written: the terminal keeps the rest already.
   *
   * At the beginning of a session, the output of earlier commands stands there too, and stays. Then
   * the answer is true, and every entry has to be printed again.
   */
  startRedraw(): boolean {
    this.uncover();
    const doubt = this.resizeCount > 1 || this.isRewrapped ? DOUBTFUL_ROWS : 0;
    this.resizeCount = 0;
    this.isRewrapped = false;
    this.newestLines = [];
    if (this.ownLines) {
      const up = this.countOwnRows(this.ownLines);
      this.send(up > 0 ? `${goUp(up)}\r${ERASE_FROM_HERE}` : '\r\x1b[J');
      this.forgetFrame();
      this.ownLines = [];
      return true;
    }
    this.redrawnFrameHeight ??= Math.max(0, this.countRowsBelowPrinted() - doubt);
    this.forgetFrame();
    this.freeRows = this.terminalRows - 1;
    this.send(`\x1b[H${ERASE_FROM_HERE}`);
    return false;
  }

  /** Above the cursor, as the terminal has wrapped them by now. */
  private countOwnRows(printed: readonly string[]): number {
    const frame = this.shown?.text.split('\n').slice(0, this.cursor?.row ?? -1) ?? [];
    const lines = [...printed, ...frame];
    return countRows(lines, this.terminalColumns);
  }

  /** Moves up what others have written on the screen, so that a redraw does not take it away. */
  keepScreen(): void {
    this.uncover();
    this.send('\n'.repeat(this.terminalRows - 1));
  }

  endRedraw(): void {
    this.redrawnFrameHeight = undefined;
  }

  setCovered(by: string, isOpen: boolean): void {
    if (isOpen && !this.isPlain && hasSecondScreen()) this.coveredBy.add(by);
    else this.coveredBy.delete(by);
  }

  private uncover(): void {
    this.cover.close();
    const held = this.heldPieces;
    this.heldPieces = [];
    this.send(held.map(piece => this.drawOutsideOfFrames(piece)).join(''));
  }

  /** For somebody else who has drawn on the terminal: nothing of ours is there to be erased. */
  forgetFrame(): void {
    this.shown = undefined;
    this.cursor = undefined;
    this.freeRows = 0;
    this.lostRows = 0;
  }

  /** Takes the frame off the screen for somebody else who draws there. */
  eraseNow(): void {
    this.uncover();
    this.send(this.eraseFrame());
    this.ownLines = undefined;
  }

  /** What was printed above the last frame stays. The toolkit must be gone by now. */
  close(): void {
    this.target.off('resize', this.passResize);
    this.flushBlock();
    this.eraseNow();
  }

  override _write(chunk: string | Buffer, _encoding: string, done: () => void): void {
    this.take(String(chunk));
    done();
  }

  private readonly passResize = () => {
    const { terminalRows, height, shown } = this;
    this.height = terminalRows;
    this.resizeCount++;
    this.isMoved = true;
    this.cover.forgetShown();
    // Rows below the cursor go first, and only then does the top leave the screen.
    const above = this.cursor?.row ?? shown?.lineCount ?? 0;
    const below = this.countRowsBelowPrinted() - above;
    this.lostRows += Math.max(0, Math.min(height - terminalRows, below));
    // Not at once: a frame may be on its way.
    setImmediate(() => this.emit('resize'));
  };

  /** The frame and the free rows, as far as they are still there. */
  private countRowsBelowPrinted(): number {
    return (this.shown?.lineCount ?? 0) + this.freeRows - this.lostRows;
  }

  private take(text: string): void {
    if (this.isPlain) this.send(this.synchronizes ? text : withoutMarks(text));
    else if (text === BEGIN_SYNCHRONIZED) this.block ??= [];
    else if (text === END_SYNCHRONIZED) this.flushBlock();
    else if (this.block) this.block.push(text);
    else if (this.cover.isOpen && text.includes('\n')) this.heldPieces.push(text);
    else this.send(this.drawOutsideOfFrames(text));
  }

  private flushBlock(): void {
    const pieces = this.block ?? [];
    this.block = undefined;
    const frame = pieces.pop();
    if (frame === undefined) return;
    if (this.coveredBy.size === 0) this.uncover();
    if (this.cover.isOpen) {
      this.heldPieces.push(...pieces);
      this.sendTogether(this.drawCovered(frame));
      return;
    }
    const before = pieces.map(piece => this.drawOutsideOfFrames(piece)).join('');
    if (this.coveredBy.size > 0 && readFrameLines(frame).length > this.countRowsBelowPrinted()) {
      this.send(before);
      this.sendTogether(this.drawCovered(frame));
      return;
    }
    const output = before + this.drawFrame(frame) + this.goToCursorPlace();
    this.sendTogether(optimizeMultilineEraseLinesWithCount(output).output);
  }

  private sendTogether(output: string): void {
    if (output === '') return;
    this.send(this.synchronizes ? BEGIN_SYNCHRONIZED + output + END_SYNCHRONIZED : output);
  }

  private drawCovered(frame: string): string {
    const held = this.heldPieces.flatMap(piece => toLines(piece.replace(TOOLKIT_ERASE, '')));
    const frameLines = readFrameLines(frame);
    const rows = [...this.newestLines, ...held, ...frameLines].slice(-this.terminalRows);
    this.coveredFrameTop = rows.length - frameLines.length;
    const output = this.cover.draw(rows, this.terminalColumns);
    return output && output + this.placeCoveredCursor();
  }

  private placeCoveredCursor(): string {
    if (!this.wantedCursor) return '';
    const { x, y } = this.wantedCursor;
    return goTo(Math.max(0, this.coveredFrameTop + Math.round(y)), Math.round(x));
  }

  /** Entries that stay, and switches of the terminal. */
  private drawOutsideOfFrames(text: string): string {
    const rest = text.replace(TOOLKIT_ERASE, '');
    const erase = rest === text ? '' : this.eraseFrame();
    const printed = this.cutToScreen(rest);
    const lines = toLines(printed);
    this.newestLines = [...this.newestLines, ...toLines(rest)].slice(-MAX_KEPT_LINES);
    this.takeRows(lines.length);
    this.ownLines = this.ownLines && [...this.ownLines, ...lines];
    return erase + printed;
  }

  private takeRows(count: number): void {
    this.freeRows = Math.max(0, this.freeRows - count);
  }

  private cutToScreen(printed: string): string {
    if (this.redrawnFrameHeight === undefined || this.isPlain) return printed;
    const lines = printed.split('\n');
    // The last line feed leaves a row for the cursor.
    const room = Math.max(1, this.terminalRows - this.redrawnFrameHeight);
    return lines.slice(-room).join('\n');
  }

  private drawFrame(text: string): string {
    const frame = text.replace(TOOLKIT_ERASE, '');
    if (frame === '') return this.eraseFrame();
    const before = this.takeFrameInPlace();
    const erase = before ? '' : this.eraseFrame();
    this.isMoved = false;
    const columns = this.layoutColumns;
    const rows = this.terminalRows;
    const lines = frame.replace(/\n$/, '').split('\n');
    // The prompt is at the bottom.
    const hiddenLines = Math.max(0, lines.length - Math.max(1, rows - 1));
    const shown = lines.slice(hiddenLines);
    const drawn = `${shown.join('\n')}\n`;
    this.shown = { text: drawn, lineCount: shown.length, columns, hiddenLines };
    this.takeRows(shown.length);
    if (this.ownLines && this.ownLines.length + shown.length >= rows) this.ownLines = undefined;
    return before ? drawOver(before, shown, columns) : erase + keepInOneRow(shown, columns);
  }

  /** A frame that surely stands where it was drawn need not be erased to show the next one. */
  private takeFrameInPlace(): FrameInPlace | undefined {
    this.target._refreshSize?.();
    const { shown, cursor, layoutColumns, terminalColumns } = this;
    if (!shown || this.isMoved || this.lostRows > 0) return undefined;
    if (shown.columns !== layoutColumns || shown.columns !== terminalColumns) return undefined;
    const rowsBelowPrinted = this.countRowsBelowPrinted();
    this.forgetFrame();
    this.freeRows = rowsBelowPrinted;
    return { lines: toLines(shown.text), rowsAbove: cursor?.row ?? shown.lineCount };
  }

  private eraseFrame(): string {
    const { shown, cursor } = this;
    if (!shown) return '';
    const { text, lineCount } = shown;
    // A frame that is erased by its old height leaves a part of itself behind for good.
    this.target._refreshSize?.();
    const columns = this.terminalColumns;
    const rowsBelowPrinted = this.countRowsBelowPrinted();
    if (columns === shown.columns && this.lostRows === 0) {
      this.forgetFrame();
      this.freeRows = rowsBelowPrinted;
      return cursor ? eraseFromTop(cursor.row, lineCount + 1) : eraseLines(lineCount + 1);
    }
    this.isRewrapped ||= columns !== shown.columns;
    // The terminal has wrapped the lines anew. Most leave alone the one with the cursor, and one row
    // too many would take something that was printed for good.
    const lines = text.split('\n').slice(0, -1);
    const row = cursor?.row ?? lineCount;
    const up = countRows(lines.slice(0, row), columns);
    const down = cursor ? 1 + countRows(lines.slice(row + 1), columns) : 0;
    this.forgetFrame();
    // What has become longer has pushed the top off the screen, however much was free below.
    const freeRows = Math.max(up, up + down + rowsBelowPrinted - lineCount);
    this.freeRows = Math.min(this.terminalRows - 1, freeRows);
    return `${goUp(up)}\x1b[G\x1b[J`;
  }

  // The terminal's own cursor

  private findCursorPlace(): CursorPlace | undefined {
    const { wantedCursor, shown } = this;
    if (!wantedCursor || !shown || shown.columns !== this.terminalColumns) return undefined;
    const row = Math.round(wantedCursor.y) - shown.hiddenLines;
    const column = Math.round(wantedCursor.x);
    const isInside = row >= 0 && row < shown.lineCount && column >= 0 && column < shown.columns;
    return isInside ? { row, column } : undefined;
  }

  private goToCursorPlace(): string {
    const place = this.findCursorPlace();
    this.cursor = place;
    if (!place || !this.shown) return '';
    const right = place.column > 0 ? `\x1b[${place.column}C` : '';
    return `\x1b[${this.shown.lineCount - place.row}A\r${right}`;
  }

  /** Back to below the frame, from where everything is counted. */
  private leaveCursorPlace(): string {
    const { cursor, shown } = this;
    this.cursor = undefined;
    return cursor && shown ? `\x1b[${shown.lineCount - cursor.row}B\r` : '';
  }

  private send(text: string): void {
    if (text === '') return;
    this.writeRaw(this.hasWritten || this.isPlain ? text : EMPTY_LINE + text);
    this.hasWritten = true;
  }
}

/** Each ends with a line feed. */
function toLines(text: string): string[] {
  return text.split('\n').slice(0, -1);
}

function readFrameLines(frame: string): string[] {
  return frame.replace(TOOLKIT_ERASE, '').replace(/\n$/, '').split('\n');
}

const MAX_KEPT_LINES = 200;

/**
 * The toolkit cuts rows of wide characters a cell too late. The terminal must not wrap them: nobody
 * would count the second row, and it would stay for good.
 */
function keepInOneRow(lines: readonly string[], columns: number): string {
  return lines
    .map(line => (getCachedStringWidth(line) > columns ? `\x1b[?7l${line}\x1b[?7h\n` : `${line}\n`))
    .join('');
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
    return isFull ? keepInOneRow([line], columns) : `${line}${ERASE_END_OF_LINE}\n`;
  });
  const left = before.length - lines.length;
  const erase = Array.from({ length: Math.max(0, left) }, () => ERASE_LINE).join(CURSOR_DOWN_ONE);
  return `${goUp(rowsAbove)}\r${changed.join('')}${erase}${goUp(left - 1)}`;
}

const ERASE_END_OF_LINE = '\x1b[K';
/** Until the first frame the terminal itself shows what is typed, which belongs to the prompt. */
const EMPTY_LINE = `\r${ERASE_END_OF_LINE}`;

/**
 * Terminals wrap lines anew in their own ways, and while an edge is dragged they may be a step ahead of
 * what is written for them. Better some rows twice than one that is lost.
 */
const DOUBTFUL_ROWS = 4;

/** In two steps: some terminals keep a copy of a screen that is erased from its very first cell on. */
const ERASE_FROM_HERE = '\x1b[2K\x1b[1B\x1b[J\x1b[1A';

function countRows(lines: readonly string[], columns: number): number {
  if (lines.length === 0) return 0;
  return reflowModel({ content: lines.join('\n'), trailingNewline: false }, columns);
}

/**
 * From a cursor inside of the frame. A terminal that has become lower without having said so has no
 * rows below it any more, and whoever counted from there would end up too high.
 */
function eraseFromTop(rowsAbove: number, count: number): string {
  const erase = Array.from({ length: count }, () => ERASE_LINE).join(CURSOR_DOWN_ONE);
  return `${goUp(rowsAbove)}\r\x1b7${erase}\x1b8`;
}

function goUp(rows: number): string {
  return rows > 0 ? `\x1b[${rows}A` : '';
}

function withoutMarks(text: string): string {
  return text.replaceAll(BEGIN_SYNCHRONIZED, '').replaceAll(END_SYNCHRONIZED, '');
}

/** However many rows the toolkit counts, the frame on the screen is meant. */
export const TOOLKIT_ERASE = /^(?:\x1b\[2K\x1b\[1A)*\x1b\[2K\x1b\[G/;
