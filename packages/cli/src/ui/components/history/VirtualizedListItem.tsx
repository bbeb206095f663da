/*
 * Draws one entry in a box that is not squeezed, hands that box to the list under the entry's key,
 * and reports its computed height after each render.
 */
import { type ReactNode, useCallback, useLayoutEffect, useRef } from 'react';
import { Box, type DOMElement } from '../../renderer/elements.ts';
import { StaticRender } from '../shared/StaticRender.tsx';

interface VirtualizedListItemProps {
  itemKey: string;
  isStatic: boolean;
  /** In columns. */
  width: number;
  onHeightChange: (key: string, height: number) => void;
  /** For whoever has to know where the item stands. */
  onElement: (key: string, element: DOMElement | null) => void;
  children: ReactNode;
}

/** One entry of the list, which tells how tall it has become. */
export function VirtualizedListItem({
  itemKey,
  isStatic,
  width,
  onHeightChange,
  onElement,
  children,
}: VirtualizedListItemProps): ReactNode {
  const element = useRef<DOMElement>(null);
  // Keeps its identity while key and callback stay the same; a new function at each render would
  // make React detach and attach the ref again, and the list would drop and re-add the element.
  const keep = useCallback(
    (box: DOMElement | null) => {
      element.current = box;
      onElement(itemKey, box);
    },
    [itemKey, onElement],
  );
  // Has no dependency list on purpose: new children can change the height without any other prop
  // changing.
  useLayoutEffect(() => {
    const node = element.current?.yogaNode;
    if (node) onHeightChange(itemKey, node.getComputedHeight());
  });
  return (
    <Box ref={keep} flexDirection="column" flexShrink={0} width="100%">
      {isStatic ? (
        <StaticRender key={`${itemKey}-static-${width}`} width={width}>
          {children}
        </StaticRender>
      ) : (
        children
      )}
    </Box>
  );
}
