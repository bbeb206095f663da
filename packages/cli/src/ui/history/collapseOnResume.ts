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
  const text = t('{{count}} earlier entries are hidden.', { count: String(boundary) });
  const id = (items.at(-1)?.id ?? 0) + 1;
  return [...items.slice(boundary), { type: 'info', text, id }];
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
