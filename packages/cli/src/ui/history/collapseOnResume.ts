import { t } from '../../i18n/translate.ts';
import type { HistoryItem } from './historyItem.ts';

/**
 * Hides the old part of a resumed conversation. `previewCount` is the number of prompts from which on
 * everything stays; -1 hides nothing.
 */
export function applyCollapsePolicyAndSummary(
  items: readonly HistoryItem[],
  collapses: boolean,
  previewCount = 0,
): readonly HistoryItem[] {
  if (!collapses || previewCount === -1) return items;
  const boundary = findBoundary(items, previewCount);
  if (boundary === 0) return items;
  // One line for each of them would still be thousands.
  return [...items.slice(boundary), describeHidden(boundary, (items.at(-1)?.id ?? 0) + 1)];
}

/**
 * Of a very long conversation only the end. It takes minutes to print thousands of entries, the last
 * answer comes at the very end, and the terminal has forgotten the first ones by then.
 */
export function keepNewestItems(items: readonly HistoryItem[]): readonly HistoryItem[] {
  const hidden = items.length - MAX_RESUMED_ITEMS;
  if (hidden <= 0) return items;
  return [describeHidden(hidden, items[hidden - 1]?.id ?? 0), ...items.slice(hidden)];
}

export function findHiddenItems(
  all: readonly HistoryItem[],
  shown: readonly HistoryItem[],
): readonly HistoryItem[] {
  const visible = new Set(shown);
  return all.filter(item => !visible.has(item));
}

const MAX_RESUMED_ITEMS = 200;

function describeHidden(count: number, id: number): HistoryItem {
  return {
    type: 'info',
    text:
      count === 1
        ? t('1 earlier entry is hidden.')
        : t('{{count}} earlier entries are hidden.', { count: String(count) }),
    id,
  };
}

function findBoundary(items: readonly HistoryItem[], previewCount: number): number {
  if (previewCount <= 0) return items.length;
  let prompts = 0;
  return Math.max(
    0,
    items.findLastIndex(item => {
      if (item.type === 'user' && item.sentToModel !== false) prompts++;
      return prompts === previewCount;
    }),
  );
}
