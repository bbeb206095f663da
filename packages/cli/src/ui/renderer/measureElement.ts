/** Which component lies under the mouse. */

import type { TerminalMouseEvent } from '../input/mouseReports.ts';
import type { DOMElement } from './elements.ts';

/** In cells, from the upper left corner of the layout. */
export interface ElementRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface RowRect {
  index: number;
  top: number;
  height: number;
}

type Point = Pick<ElementRect, 'x' | 'y'>;

export function measureElementPosition(element: DOMElement): ElementRect {
  const { yogaNode } = element;
  if (!yogaNode) return { x: 0, y: 0, width: 0, height: 0 };
  let x = 0;
  let y = 0;
  for (let node: DOMElement | undefined = element; node; node = node.parentNode) {
    x += node.yogaNode?.getComputedLeft() ?? 0;
    y += node.yogaNode?.getComputedTop() ?? 0;
  }
  return { x, y, width: yogaNode.getComputedWidth(), height: yogaNode.getComputedHeight() };
}

/**
 * The row of the layout under a row of the terminal. A layout that is taller than the terminal shows
 * its end.
 */
export function layoutRowForEvent(
  element: DOMElement,
  eventRow: number,
  terminalHeight: number,
): number {
  let root = element;
  while (root.parentNode) root = root.parentNode;
  const layoutHeight = root.yogaNode?.getComputedHeight() ?? 0;
  return eventRow - 1 + Math.max(0, layoutHeight - terminalHeight);
}

/**
 * The item that a mouse event belongs to. With "row" only the height on the screen decides, so that
 * the blank space beside a short item counts too; `indexOffset` is the number of items scrolled away.
 */
export function findElementAtMouseEvent(
  container: DOMElement | null | undefined,
  items: ReadonlyArray<DOMElement | null | undefined>,
  event: Pick<TerminalMouseEvent, 'col' | 'row'>,
  terminalHeight: number,
  mode: 'row' | 'rect',
  indexOffset = 0,
): number | undefined {
  if (!container) return undefined;
  const point = { x: event.col - 1, y: layoutRowForEvent(container, event.row, terminalHeight) };
  const { x, width } = measureElementPosition(container);
  if (width > 0 && (point.x < x || point.x >= x + width)) return undefined;

  const rects = items.flatMap((item, index) =>
    item ? [{ index, rect: measureElementPosition(item) }] : [],
  );
  if (mode === 'rect') return rects.find(({ rect }) => containsPoint(rect, point))?.index;
  const rows = rects
    .filter(({ rect }) => rect.height > 0)
    .map(({ index, rect }) => ({
      index: index + indexOffset,
      top: rect.y,
      height: rect.height,
    }));
  return findItemAtLayoutRow(rows, point.y);
}

export function findItemAtLayoutRow(rows: readonly RowRect[], row: number): number | undefined {
  return rows.find(({ top, height }) => row >= top && row < top + height)?.index;
}

function containsPoint({ x, y, width, height }: ElementRect, point: Point): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
}
