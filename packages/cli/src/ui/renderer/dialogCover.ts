/**
 * A dialog that needs more rows than are free would push the conversation off the screen and leave a
 * hole behind. It is drawn on the terminal's second screen instead, below a copy of what stands on the
 * first, and that one comes back as it was.
 */
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import {
  disableKittyProtocol,
  isKittyProtocolEnabled,
  pushKittyProtocolFlags,
} from '../terminal/kittyProtocol.ts';
import { drawChangedRows } from './changedRows.ts';

export class DialogCover {
  private readonly write: (text: string) => void;
  private shown: readonly string[] | undefined;
  private forgetCleanup: (() => void) | undefined;

  constructor(write: (text: string) => void) {
    this.write = write;
  }

  get isOpen(): boolean {
    return this.forgetCleanup !== undefined;
  }

  /** All that the terminal shows from now on. */
  draw(rows: readonly string[], columns: number): string {
    if (!this.isOpen) {
      // Whatever ends the program, the user wants his own screen back.
      this.forgetCleanup = registerSyncCleanup(() => this.close());
      this.switchScreen('\x1b[?1049h');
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
    this.switchScreen('\x1b[?1049l');
  }

  /** Each screen has its own flags for the keyboard. */
  private switchScreen(sequence: string): void {
    const hasFlags = isKittyProtocolEnabled();
    disableKittyProtocol();
    this.write(sequence);
    if (hasFlags) pushKittyProtocolFlags();
  }
}

/** The console of Linux has none, and GNU screen only when its user has asked for it. */
export function hasSecondScreen({ TERM, STY } = process.env): boolean {
  return TERM !== 'linux' && TERM !== 'dumb' && !STY;
}
