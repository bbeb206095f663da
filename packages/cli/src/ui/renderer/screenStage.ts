import type { Writable } from 'node:stream';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';

/** What the toolkit draws on, and what the rest of the interface may ask of it. */
export interface ScreenStage extends Writable {
  /** Where the terminal's own cursor belongs: input methods open their windows there. */
  readonly setCursor: (position: PhysicalCursorPosition | undefined) => void;
  /** Draws everything anew. True when every entry has to be printed for it. */
  startRedraw(): boolean;
  endRedraw(): void;
  /** For a list or a dialog that the user has opened: what it pushes away comes back behind it. */
  setCovered(by: 'list' | 'dialog', isOpen: boolean): void;
  /** Saves what others have written on the screen from a redraw. */
  keepScreen(): void;
  /** Takes the frame off the screen for a program that draws there. */
  eraseNow(): void;
  /** The toolkit must be gone by now. */
  close(): void;
}
