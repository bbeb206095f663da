/*
 * Turns a left press into the index of the category tab under it and hands that index to
 * onSelectCategory. Both refs are read when the press arrives, so the hit test works on the
 * elements mounted at that moment.
 */
import type { RefObject } from 'react';
import type { SuggestionCategory } from '../../../mentions/suggestion.ts';
import { useMouseEvents } from '../../input/useMouseEvents.ts';
import type { DOMElement } from '../../renderer/elements.ts';
import { findElementAtMouseEvent } from '../../renderer/measureElement.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';

interface CompletionCategoryMouseControllerProps {
  containerRef: RefObject<DOMElement | null>;
  /** The tabs, in the order of the categories. */
  categoryRefs: RefObject<Array<DOMElement | null>>;
  categories: readonly SuggestionCategory[];
  onSelectCategory: (index: number) => void;
}

/** A click on a tab shows only its rows. Draws nothing. */
export function CompletionCategoryMouseController({
  containerRef,
  categoryRefs,
  categories,
  onSelectCategory,
}: CompletionCategoryMouseControllerProps): null {
  const { rows } = useTerminalSize();
  useMouseEvents(
    event => {
      if (event.name !== 'left-press') return;
      const tabs = categoryRefs.current;
      const index = findElementAtMouseEvent(containerRef.current, tabs, event, rows, 'rect');
      // A press that hits no tab gives undefined. The array of refs can be longer than the
      // categories: with 3 categories, an index of 3 or more is dropped.
      if (index !== undefined && index < categories.length) onSelectCategory(index);
    },
    { isActive: true, tracking: 'button' },
  );
  return null;
}
