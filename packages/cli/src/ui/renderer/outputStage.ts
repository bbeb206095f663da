/**
 * Stands between the toolkit and the terminal: prints entries for good, and keeps the frame below them.
 */
import { Writable } from 'node:stream';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';
import { DialogCover } from './dialogCover.ts';
import { ERASE_END_OF_LINE, goUp, optimizeMultilineEraseLinesWithCount } from './eraseOptimizer.ts';
import { FrameOnScreen } from './frameOnScreen.ts';
import type { ScreenStage } from './screenStage.ts';
import { getColumns, getRows, type StageOptions, type StageTarget } from './stageTarget.ts';
import {
  BEGIN_SYNCHRONIZED,
  END_SYNCHRONIZED,
  terminalSupportsSynchronizedOutput,
} from './synchronizedOutput.ts';
import { readFrameLines, TOOLKIT_ERASE, toLines } from './toolkitFrames.ts';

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
  private readonly frame: FrameOnScreen;
  private layoutColumns = 0;
  private wantedCursor: PhysicalCursorPosition | undefined;
  /** Since everything was drawn anew. */
  private resizeCount = 0;
  private hasWritten = false;
  /** Every line printed so far, as long as all of them surely stand on the screen. */
  private ownLines: readonly string[] | undefined = [];
  private readonly cover: DialogCover;
  /** While the screen is drawn anew: the rows that no printed entry stood on before. */
  private redrawnFrameHeight: number | undefined;

  constructor(
    target: StageTarget,
    writeRaw: (text: string) => void,
    { synchronizes = terminalSupportsSynchronizedOutput(), isPlain = false }: StageOptions = {},
  ) {
    super({ decodeStrings: false });
    this.target = target;
    this.frame = new FrameOnScreen(target);
    this.writeRaw = writeRaw;
    this.cover = new DialogCover(writeRaw);
    this.synchronizes = synchronizes;
    this.isPlain = isPlain;
    if (isPlain) this.ownLines = undefined;
    target.on('resize', this.passResize);
  }

  /** What the toolkit lays out for. */
  get columns(): number {
    this.layoutColumns = getColumns(this.target);
    return this.layoutColumns;
  }

  readonly setCursor = (position: PhysicalCursorPosition | undefined): void => {
    this.wantedCursor = position;
    if (this.cover.isOpen) {
      if (position) this.send(this.cover.placeCursor(position));
      return;
    }
    if (!this.block) this.send(this.frame.moveCursor(position));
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
    const { frame } = this;
    const doubt = this.resizeCount > 1 || frame.isRewrapped ? DOUBTFUL_ROWS : 0;
    this.resizeCount = 0;
    frame.isRewrapped = false;
    this.cover.forgetPrinted();
    if (this.ownLines) {
      const up = frame.countRowsAboveCursor(this.ownLines);
      this.send(up > 0 ? `${goUp(up)}\r${ERASE_FROM_HERE}` : '\r\x1b[J');
      frame.forget();
      this.ownLines = [];
      return true;
    }
    this.redrawnFrameHeight ??= Math.max(0, frame.countRowsBelowPrinted() - doubt);
    frame.forget(getRows(this.target) - 1);
    this.send(`\x1b[H${ERASE_FROM_HERE}`);
    return false;
  }

  /** Moves up what stands above the frame, so that a redraw does not take it away. */
  keepScreen(): void {
    this.eraseNow();
    this.send('\n'.repeat(getRows(this.target) - 1));
  }

  endRedraw(): void {
    this.redrawnFrameHeight = undefined;
  }

  setCovered(by: string, isOpen: boolean): void {
    if (!this.isPlain) this.cover.setWanted(by, isOpen);
  }

  private uncover(): void {
    this.cover.close();
    const held = this.cover.takeHeld();
    this.send(held.map(piece => this.drawOutsideOfFrames(piece)).join(''));
  }

  /** Takes the frame off the screen for somebody else who draws there. */
  eraseNow(): void {
    this.uncover();
    this.send(this.frame.erase());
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
    this.resizeCount++;
    this.cover.forgetShown();
    this.frame.noteResize();
    // Not at once: a frame may be on its way.
    setImmediate(() => this.emit('resize'));
  };

  private take(text: string): void {
    if (this.isPlain) this.send(this.synchronizes ? text : withoutMarks(text));
    else if (text === BEGIN_SYNCHRONIZED) this.block ??= [];
    else if (text === END_SYNCHRONIZED) this.flushBlock();
    else if (this.block) this.block.push(text);
    else if (this.cover.isOpen && text.includes('\n')) this.cover.hold(text);
    else this.send(this.drawOutsideOfFrames(text));
  }

  private flushBlock(): void {
    const pieces = this.block ?? [];
    this.block = undefined;
    const frame = pieces.pop();
    if (frame === undefined) return;
    if (!this.cover.isWanted) this.uncover();
    if (this.cover.isOpen) {
      this.cover.hold(...pieces);
      this.sendTogether(this.drawCovered(frame));
      return;
    }
    const before = pieces.map(piece => this.drawOutsideOfFrames(piece)).join('');
    if (this.cover.isWanted && readFrameLines(frame).length > this.frame.countRowsBelowPrinted()) {
      this.send(before);
      this.sendTogether(this.drawCovered(frame));
      return;
    }
    const output = before + this.drawFrame(frame) + this.frame.placeCursor(this.wantedCursor);
    this.sendTogether(optimizeMultilineEraseLinesWithCount(output).output);
  }

  private sendTogether(output: string): void {
    if (output === '') return;
    this.send(this.synchronizes ? BEGIN_SYNCHRONIZED + output + END_SYNCHRONIZED : output);
  }

  private drawCovered(frame: string): string {
    const { cover, wantedCursor, target } = this;
    const output = cover.draw(frame, { rows: getRows(target), columns: getColumns(target) });
    return output && wantedCursor ? output + cover.placeCursor(wantedCursor) : output;
  }

  private drawFrame(text: string): string {
    const output = this.frame.draw(text, this.layoutColumns);
    const { lineCount } = this.frame;
    const isFull = this.ownLines && this.ownLines.length + lineCount >= getRows(this.target);
    if (lineCount > 0 && isFull) this.ownLines = undefined;
    return output;
  }

  /** Entries that stay, and switches of the terminal. */
  private drawOutsideOfFrames(text: string): string {
    const rest = text.replace(TOOLKIT_ERASE, '');
    const erase = rest === text ? '' : this.frame.erase();
    const printed = this.cutToScreen(rest);
    const lines = toLines(printed);
    this.cover.notePrinted(toLines(rest));
    this.frame.takeRows(lines.length);
    this.ownLines = this.ownLines && [...this.ownLines, ...lines];
    return erase + printed;
  }

  private cutToScreen(printed: string): string {
    if (this.redrawnFrameHeight === undefined || this.isPlain) return printed;
    const lines = printed.split('\n');
    // The last line feed leaves a row for the cursor.
    const room = Math.max(1, getRows(this.target) - this.redrawnFrameHeight);
    return lines.slice(-room).join('\n');
  }

  private send(text: string): void {
    if (text === '') return;
    this.writeRaw(this.hasWritten || this.isPlain ? text : EMPTY_LINE + text);
    this.hasWritten = true;
  }
}

/**
 * Terminals wrap lines anew in their own ways, and while an edge is dragged they may be a step ahead of
 * what is written for them. Better some rows twice than one that is lost.
 */
const DOUBTFUL_ROWS = 4;

/** In two steps: some terminals keep a copy of a screen that is erased from its very first cell on. */
const ERASE_FROM_HERE = '\x1b[2K\x1b[1B\x1b[J\x1b[1A';

/** Until the first frame the terminal itself shows what is typed, which belongs to the prompt. */
const EMPTY_LINE = `\r${ERASE_END_OF_LINE}`;

function withoutMarks(text: string): string {
  return text.replaceAll(BEGIN_SYNCHRONIZED, '').replaceAll(END_SYNCHRONIZED, '');
}
