import { type RefObject, useState } from 'react';
import type { TerminalMouseEvent } from '../../input/mouseReports.ts';
import { useMouseEvents } from '../../input/useMouseEvents.ts';
import type { DOMElement } from '../../renderer/elements.ts';
import { findElementAtMouseEvent } from '../../renderer/measureElement.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';

interface RowMouseControllerProps {
  containerRef: RefObject<DOMElement | null>;
  /** The rows that can be seen, in their order. */
  itemRefs: RefObject<ReadonlyArray<DOMElement | null>>;
  /** How many items stand above the first of them. */
  scrollOffset: number;
  isDisabled?: (index: number) => boolean;
  onHoverIndex: (index: number) => void;
  onSelectIndex: (index: number) => void;
}

/** Lets the highlight of a list follow the pointer, and a click choose. Draws nothing. */
export function RowMouseController({
  containerRef,
  itemRefs,
  scrollOffset,
  isDisabled,
  onHoverIndex,
  onSelectIndex,
}: RowMouseControllerProps): null {
  const { rows } = useTerminalSize();
  const [shownSince] = useState(() => performance.now());
  const handleMouse = (event: TerminalMouseEvent) => {
    if (event.name !== 'move' && event.name !== 'left-press') return;
    // A double click belongs to what its first press has hit: not to the question that came after it.
    if (event.seriesStart !== undefined && event.seriesStart < shownSince) return;
    const index = findElementAtMouseEvent(
      containerRef.current,
      itemRefs.current,
      event,
      rows,
      'row',
      scrollOffset,
    );
    if (index === undefined || isDisabled?.(index)) return;
    if (event.name === 'move') onHoverIndex(index);
    else onSelectIndex(index);
  };
  useMouseEvents(handleMouse, { isActive: true, tracking: 'any' });
  return null;
}
