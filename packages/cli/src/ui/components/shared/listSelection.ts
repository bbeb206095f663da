// How keys move through a list. Both interfaces use these functions.

/** The next row that can be chosen. It goes on at the other end; without any, it stays. */
export function findNextEnabledIndex(
  items: ReadonlyArray<{ disabled?: boolean }>,
  from: number,
  direction: 'up' | 'down',
): number {
  const { length } = items;
  const step = direction === 'down' ? 1 : -1;
  for (let distance = 1; distance <= length; distance++) {
    const index = (((from + step * distance) % length) + length) % length;
    if (!items[index]?.disabled) return index;
  }
  return from;
}

export interface NumberSelectStep {
  /** The digits typed so far. */
  buffer: string;
  activeIndex?: number;
  /** No longer number could be meant. */
  selectNow: boolean;
  /** A further digit may follow. */
  pendingSelect: boolean;
}

export function applyNumberSelectKey(
  { buffer: typed }: { buffer: string },
  digit: string,
  itemCount: number,
): NumberSelectStep {
  const buffer = typed + digit;
  const number = Number(buffer);
  if (number < 1 || number > itemCount) {
    return { buffer: '', selectNow: false, pendingSelect: false };
  }
  const selectNow = number * 10 > itemCount;
  return { buffer, activeIndex: number - 1, selectNow, pendingSelect: !selectNow };
}

/** The first row to show, so that the active one is in sight and no more moves than must. */
export function followActiveRow(
  offset: number,
  activeIndex: number,
  rowCount: number,
  visibleRows: number,
): number {
  const last = Math.max(0, rowCount - visibleRows);
  const lowest = Math.max(0, activeIndex - visibleRows + 1);
  return Math.min(last, Math.max(lowest, Math.min(offset, activeIndex)));
}
