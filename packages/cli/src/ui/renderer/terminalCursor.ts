// Input methods open their windows at the terminal's own cursor, so it has to follow the one that is drawn.

import { createContext, type RefObject, useContext, useEffect } from 'react';
import type { DOMElement } from './elements.ts';
import { measureElementPosition } from './measureElement.ts';
import type { ScreenStage } from './screenStage.ts';

/** Missing where nothing is drawn to a terminal. */
export const TerminalCursorContext = createContext<ScreenStage['setCursor'] | undefined>(undefined);

/** Puts it into the first row of an element, `column` cells from the left, or leaves it alone. */
export function useTerminalCursor(
  node: RefObject<DOMElement | null>,
  column: number | undefined,
): void {
  const setCursor = useContext(TerminalCursorContext);
  useEffect(() => {
    const element = node.current;
    if (!element || column === undefined) return;
    // Read when a frame is drawn: its layout comes later.
    setCursor?.({
      get x() {
        return measureElementPosition(element).x + column;
      },
      get y() {
        return measureElementPosition(element).y;
      },
    });
  });
  const isShown = column !== undefined;
  useEffect(() => (isShown ? () => setCursor?.(undefined) : undefined), [isShown, setCursor]);
}
