import type { HistoryItem, HistoryItemContent } from '../../history/historyItem.ts';

/** Stands for the banner above the first entry. */
export const VP_BANNER_ITEM = { type: 'banner', id: 0 } as const;

export type SequenceItem = typeof VP_BANNER_ITEM | HistoryItem;

/** As much of an array as the list needs. The entries of a long session are not copied for it. */
export interface HistorySequence {
  length: number;
  at: (index: number) => SequenceItem | undefined;
}

/**
 * The banner, what is said, and what is being said, with the numbers -1, -2 and so on. Of a batch of
 * calls that still runs only the newest state is shown, also where a part of it was committed already.
 */
export function buildHistorySequence(
  committed: readonly HistoryItem[],
  pending: readonly HistoryItemContent[],
): HistorySequence {
  const liveItems = pending.map((item, index) => giveNumber(item, -1 - index));
  const newest = new Map<string, HistoryItem>();
  for (const item of liveItems) {
    const batchId = getBatchId(item);
    if (batchId) newest.set(batchId, item);
  }
  const shown = liveItems.filter(item => {
    const batchId = getBatchId(item);
    return !batchId || newest.get(batchId) === item;
  });
  const start = newest.size > 0 ? findFirstCommitted(committed, newest) : committed.length;
  const superseded = new Set(findNewestCommitted(committed.slice(start), newest));
  const tail = [...committed.slice(start).filter(item => !superseded.has(item)), ...shown];
  return {
    length: 1 + start + tail.length,
    at: index => {
      if (index === 0) return VP_BANNER_ITEM;
      return index <= start ? committed[index - 1] : tail[index - 1 - start];
    },
  };
}

/** The same one for the same entry: what has not changed is not drawn again. */
function giveNumber(item: HistoryItemContent, id: number): HistoryItem {
  const known = numbered.get(item);
  if (known?.id === id) return known;
  const result = { ...item, id };
  numbered.set(item, result);
  return result;
}

const numbered = new WeakMap<HistoryItemContent, HistoryItem>();

function getBatchId(item: HistoryItemContent): string | undefined {
  return item.type === 'tool_group' ? item.batchId : undefined;
}

/** A batch runs within one turn. */
function findFirstCommitted(
  committed: readonly HistoryItem[],
  batches: ReadonlyMap<string, unknown>,
): number {
  let first = committed.length;
  for (let index = committed.length - 1; index >= 0; index--) {
    const item = committed[index];
    if (!item || item.type === 'user') break;
    if (batches.has(getBatchId(item) ?? '')) first = index;
  }
  return first;
}

function findNewestCommitted(
  items: readonly HistoryItem[],
  batches: ReadonlyMap<string, unknown>,
): Iterable<HistoryItem> {
  const found = new Map<string, HistoryItem>();
  for (const item of items) {
    const batchId = getBatchId(item);
    if (batchId && batches.has(batchId)) found.set(batchId, item);
  }
  return found.values();
}

/** Which thought each entry goes on with: a thought and what follows it directly are one group. */
export function buildThoughtHeadIdMap(items: Iterable<HistoryItem>): Map<HistoryItem, number> {
  const heads = new Map<HistoryItem, number>();
  let head: number | undefined;
  for (const item of items) {
    if (item.type === 'vururi_thought') head = item.id;
    else if (item.type !== 'vururi_thought_content') head = undefined;
    if (head !== undefined) heads.set(item, head);
  }
  return heads;
}
