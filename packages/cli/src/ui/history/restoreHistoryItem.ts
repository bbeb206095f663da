import type { HistoryItemContent } from './historyItem.ts';

/** An entry that a record holds as it was shown; nothing for what is none. */
export function restoreHistoryItem(stored: unknown): HistoryItemContent | undefined {
  if (typeof stored !== 'object' || stored === null) return undefined;
  const item: { type?: unknown; timestamp?: unknown } = { ...stored };
  if (typeof item.timestamp === 'string' || typeof item.timestamp === 'number') {
    item.timestamp = new Date(item.timestamp);
  }
  return isStoredItem(item) ? item : undefined;
}

/** We have written it ourselves. A kind that only another version knows is drawn as unknown. */
function isStoredItem(item: object): item is HistoryItemContent {
  return 'type' in item && typeof item.type === 'string';
}

export function isHistoryItemVisibleAfterRestore({ display }: HistoryItemContent): boolean {
  return !display?.suppressOnRestore;
}
