/**
 * A dialog that needs more rows than are free would push the conversation off the screen and leave a
 * hole behind. It is drawn on the terminal's second screen instead, below a copy of what stands on the
 * first, and that one comes back as it was.
 */
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';
import { keepFlagsOnScreenChange } from '../terminal/kittyProtocol.ts';
import { drawChangedRows, goTo } from './changedRows.ts';
import { readFrameLines, TOOLKIT_ERASE, toLines } from './toolkitFrames.ts';

export class DialogCover {
  private readonly write: (text: string) => void;
  /** Who wants it at the moment. */
  private readonly openers = new Set<string>();
  private shown: readonly string[] | undefined;
  /** The newest lines above the frame, as many as any screen may show. */
  private printed: readonly string[] = [];
  /** What was printed while the cover hid the place for it. */
  private held: string[] = [];
  /** In which row the frame begins. */
  private frameTop = 0;
  private forgetCleanup: (() => void) | undefined;

  constructor(write: (text: string) => void) {
    this.write = write;
  }

  get isOpen(): boolean {
    return this.forgetCleanup !== undefined;
  }

  get isWanted(): boolean {
    return this.openers.size > 0;
  }

  setWanted(by: string, isOpen: boolean): void {
    if (isOpen && hasSecondScreen()) this.openers.add(by);
    else this.openers.delete(by);
  }

  /** Lines that stand on the first screen now. */
  notePrinted(lines: readonly string[]): void {
    this.printed = [...this.printed, ...lines].slice(-MAX_KEPT_LINES);
  }

  forgetPrinted(): void {
    this.printed = [];
  }

  hold(...pieces: string[]): void {
    this.held.push(...pieces);
  }

  /** What is still to be printed on the first screen. */
  takeHeld(): string[] {
    return this.held.splice(0);
  }

  /** Gives all that the terminal shows from now on. */
  draw(frame: string, size: { rows: number; columns: number }): string {
    const held = this.held.flatMap(piece => toLines(piece.replace(TOOLKIT_ERASE, '')));
    const frameLines = readFrameLines(frame);
    const rows = [...this.printed, ...held, ...frameLines].slice(-size.rows);
    this.frameTop = rows.length - frameLines.length;
    return this.drawRows(rows, size.columns);
  }

  placeCursor({ x, y }: PhysicalCursorPosition): string {
    return goTo(Math.max(0, this.frameTop + Math.round(y)), Math.round(x));
  }

  private drawRows(rows: readonly string[], columns: number): string {
    if (!this.isOpen) {
      // Whatever ends the program, the user wants his own screen back.
      this.forgetCleanup = registerSyncCleanup(() => this.close());
      keepFlagsOnScreenChange(() => this.write('\x1b[?1049h'));
    }
    const output = drawChangedRows(rows, this.shown, columns);
    this.shown = rows;
    return output;
  }

  /** The terminal has wrapped or cut what stood there. */
  forgetShown(): void {
    this.shown = undefined;
  }

  close(): void {
    if (!this.isOpen) return;
    this.forgetCleanup?.();
    this.forgetCleanup = undefined;
    this.shown = undefined;
    keepFlagsOnScreenChange(() => this.write('\x1b[?1049l'));
  }
}

/** The console of Linux has none, and GNU screen only when its user has asked for it. */
function hasSecondScreen({ TERM, STY } = process.env): boolean {
  return TERM !== 'linux' && TERM !== 'dumb' && !STY;
}

const MAX_KEPT_LINES = 200;
