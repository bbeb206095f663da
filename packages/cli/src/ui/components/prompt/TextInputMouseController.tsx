/*
 * Turns a left press into a cursor position in the text buffer. The position of the click on the
 * screen becomes a row and column within the drawn lines, then a row of the whole wrapped text,
 * then an offset.
 */
import type { RefObject } from 'react';
import { useMouseEvents } from '../../input/useMouseEvents.ts';
import { visualClickToOffset } from '../../prompt/cursorPosition.ts';
import type { DOMElement } from '../../renderer/elements.ts';
import { layoutRowForEvent, measureElementPosition } from '../../renderer/measureElement.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';

interface TextInputMouseControllerProps {
  /** The element that holds the rows of the text and nothing else. */
  linesRef: RefObject<DOMElement | null>;
  buffer: TextBuffer;
  visibleLineCount: number;
}

/** Moves the cursor to where the user clicks. Draws nothing. */
export function TextInputMouseController({
  linesRef,
  buffer,
  visibleLineCount,
}: TextInputMouseControllerProps): null {
  const { rows } = useTerminalSize();
  useMouseEvents(
    event => {
      if (event.name !== 'left-press' || !linesRef.current) return;
      const { x, y, height } = measureElementPosition(linesRef.current);
      if (height === 0) return;
      const row = layoutRowForEvent(linesRef.current, event.row, rows) - y;
      // A press above or below the visible lines leaves the cursor alone.
      if (row < 0 || row >= visibleLineCount) return;
      // Mouse columns begin at 1: column 10 over a text that starts at x 3 gives 6. Left of the
      // text counts as its first column.
      const column = Math.max(0, event.col - 1 - x);
      // With 5 rows scrolled away, the third visible line is row 7 of the wrapped text.
      const offset = visualClickToOffset(buffer, row + buffer.visualScrollRow, column);
      if (offset !== undefined) buffer.moveToOffset(offset);
    },
    { isActive: true, tracking: 'button' },
  );
  return null;
}
