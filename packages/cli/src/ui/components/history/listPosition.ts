import type { HeightTable } from './heightTable.ts';

/** Stands for the end of an entry, however tall it is. */
export const SCROLL_TO_ITEM_END = Number.MAX_SAFE_INTEGER;

/** The row at the top of the viewport. */
export interface ScrollAnchor {
  index: number;
  /** Rows into the entry. */
  offset: number;
}

export interface ListPosition {
  anchor: ScrollAnchor;
  /** The end of the list stays in view when it grows. */
  isSticking: boolean;
}

export interface FirstPosition {
  initialScrollIndex?: number;
  /** In rows; the top of the entry if not given. */
  initialScrollOffsetInIndex?: number;
}

export const AT_END: ListPosition = {
  anchor: { index: SCROLL_TO_ITEM_END, offset: SCROLL_TO_ITEM_END },
  isSticking: true,
};

/** Where a list begins; nothing as long as that can't be said. */
export function chooseFirstPosition(
  { initialScrollIndex, initialScrollOffsetInIndex = 0 }: FirstPosition,
  heights: Pick<HeightTable, 'length' | 'totalHeight' | 'getOffset' | 'findRow'>,
  viewportHeight: number,
): ListPosition | undefined {
  if (initialScrollIndex === undefined || heights.totalHeight <= 0 || viewportHeight <= 0) {
    return undefined;
  }
  const isLast = initialScrollIndex >= heights.length - 1;
  if (
    initialScrollIndex === SCROLL_TO_ITEM_END ||
    (isLast && initialScrollOffsetInIndex === SCROLL_TO_ITEM_END)
  ) {
    return AT_END;
  }
  const index = Math.min(Math.max(0, initialScrollIndex), heights.length - 1);
  return goToRow(heights.getOffset(index) + initialScrollOffsetInIndex, heights, viewportHeight);
}

/** The position that shows a row at the top; at the end of the list it sticks there. */
export function goToRow(
  row: number,
  heights: Pick<HeightTable, 'totalHeight' | 'findRow'>,
  viewportHeight: number,
): ListPosition {
  const last = Math.max(0, heights.totalHeight - viewportHeight);
  if (row >= last && last > 0) return AT_END;
  return { anchor: heights.findRow(Math.min(Math.max(0, row), last)), isSticking: false };
}

/** The entries that are drawn: those in view, and about a screen on each side. */
export function chooseRenderRange(
  { anchor, isSticking }: ListPosition,
  heights: Pick<HeightTable, 'length' | 'getHeight'>,
  screenRows: number,
): { start: number; first: number; end: number } {
  const count = heights.length;
  /** How far one has to go from an entry to pass that many rows. */
  const walk = (from: number, step: 1 | -1, rows: number) => {
    let index = from;
    for (let passed = 0; passed < rows && index + step >= 0 && index + step < count; ) {
      index += step;
      passed += heights.getHeight(index);
    }
    return index;
  };
  if (isSticking) {
    const start = walk(count, -1, 2 * screenRows);
    return { start, first: start, end: count - 1 };
  }
  const first = Math.min(anchor.index, count - 1);
  const rest = heights.getHeight(first) - anchor.offset;
  return {
    start: walk(first, -1, screenRows),
    first,
    end: walk(first, 1, 2 * screenRows - rest),
  };
}
