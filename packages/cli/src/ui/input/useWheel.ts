/*
 * Turns the wheel events of the whole terminal into calls for one element. Its position is
 * measured at each event, so a changed layout needs no bookkeeping here. Sideways scrolling and
 * events outside its rows are dropped.
 */
import { type RefObject, useContext } from 'react';
import { MouseAvailability } from '../components/shared/mouseAvailability.ts';
import type { DOMElement } from '../renderer/elements.ts';
import { layoutRowForEvent, measureElementPosition } from '../renderer/measureElement.ts';
import { useTerminalSize } from '../terminal/terminalSize.ts';
import { useMouseEvents } from './useMouseEvents.ts';

/** Hears the wheel while the pointer is in the rows of an element. */
export function useWheel(
  element: RefObject<DOMElement | null>,
  onWheel: (direction: 'up' | 'down') => void,
  { isActive }: { isActive: boolean },
): void {
  const hasMouse = useContext(MouseAvailability);
  const { rows } = useTerminalSize();
  useMouseEvents(
    event => {
      if (event.name !== 'scroll-up' && event.name !== 'scroll-down') return;
      if (!element.current) return;
      const { y, height } = measureElementPosition(element.current);
      const row = layoutRowForEvent(element.current, event.row, rows);
      // The end is exclusive: with `y` 5 and `height` 3 the rows 5 to 7 count. The column plays no
      // part.
      if (row >= y && row < y + height) onWheel(event.name === 'scroll-up' ? 'up' : 'down');
    },
    { isActive: hasMouse && isActive },
  );
}
