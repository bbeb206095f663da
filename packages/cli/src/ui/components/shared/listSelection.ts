// How keys move through a list. Both interfaces use these functions.
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';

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

/** Where a page up or down leads, or the way to an end: never round, and not to a disabled row. */
export function findEnabledIndexNear(
  items: ReadonlyArray<{ disabled?: boolean }>,
  from: number,
  wanted: number,
): number {
  const target = Math.max(0, Math.min(wanted, items.length - 1));
  const back = target > from ? -1 : 1;
  for (let index = target; index !== from; index += back) {
    if (!items[index]?.disabled) return index;
  }
  return from;
}

export interface RowWindow {
  first: number;
  /** Behind the last one that is shown. */
  end: number;
}

/**
 * Which items of a list are shown: those around the active one that fit, and as few others as before as
 * possible. A neighbour on each side stays in sight where there is room, so that the list is seen to go on.
 */
export function fitItems(
  before: number,
  activeIndex: number,
  count: number,
  room: { items: number; rows: number },
  getSize: (index: number) => number = () => 1,
): RowWindow {
  if (count === 0) return { first: 0, end: 0 };
  let first = activeIndex;
  let end = activeIndex + 1;
  let left = room.rows - getSize(activeIndex);
  const take = (index: number): boolean => {
    if (index < 0 || index >= count || end - first >= room.items) return false;
    const size = getSize(index);
    if (size > left) return false;
    left -= size;
    if (index < first) first = index;
    else end = index + 1;
    return true;
  };
  take(end);
  take(first - 1);
  // Back to where the window stood, then down, and up again where the list is at its end.
  while (first > before && take(first - 1));
  while (take(end));
  while (take(first - 1));
  return { first, end };
}

/** Where a key leads in a list; nothing for a key that does not move. */
export function findMoveTarget(
  key: KeypressEvent,
  items: ReadonlyArray<{ disabled?: boolean }>,
  from: number,
  { first, end }: RowWindow,
): number | undefined {
  if (keyMatchers.selectionUp(key)) return findNextEnabledIndex(items, from, 'up');
  if (keyMatchers.selectionDown(key)) return findNextEnabledIndex(items, from, 'down');
  // One row of the last page stays in sight.
  const page = Math.max(1, end - first - 1);
  const wanted = { home: 0, end: items.length - 1, pageup: from - page, pagedown: from + page };
  return isPageKey(key) ? findEnabledIndexNear(items, from, wanted[key.name]) : undefined;
}

export function isPageKey(
  key: KeypressEvent,
): key is KeypressEvent & { name: 'home' | 'end' | 'pageup' | 'pagedown' } {
  return !key.ctrl && !key.meta && ['home', 'end', 'pageup', 'pagedown'].includes(key.name);
}
