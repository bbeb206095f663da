import type { Writable } from 'node:stream';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';
import type { ScreenSelection } from '../selection/selectionText.ts';
import type { DOMElement } from './elements.ts';
import type { FrameController, ScreenFrame } from './screenBuffer.ts';

/** What the toolkit draws on, and what the rest of the interface may ask of it. */
export interface ScreenStage extends Writable {
  /** Where the terminal's own cursor belongs: input methods open their windows there. */
  readonly setCursor: (position: PhysicalCursorPosition | undefined) => void;
  /** Draws everything anew. True when every entry has to be printed for it. */
  startRedraw(): boolean;
  endRedraw(): void;
  /** For a list or a dialog that the user has opened: what it pushes away comes back behind it. */
  setCovered(by: 'list' | 'dialog', isOpen: boolean): void;
  /** Saves from a redraw what others have written on the screen, or what belongs to an earlier session. */
  keepScreen(): void;
  /** Takes the frame off the screen for a program that draws there. */
  eraseNow(): void;
  /** The toolkit must be gone by now. */
  close(): void;
}

/** Shows a part of the conversation on a screen of its own, and knows what stands there. */
export interface WholeScreenStage
  extends ScreenStage,
    FrameController<ScreenSelection | undefined> {
  readonly frame: ScreenFrame;
  /** Any element of the layout. Which text a cell belongs to is found out from there. */
  readonly setLayout: (element: DOMElement | null) => void;
  /** How many rows at the top belong to the conversation. */
  setConversationHeight(rows: number): void;
}
