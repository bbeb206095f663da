/*
 * Keeps one list of findings visible in the history and puts a notice in place of the older ones,
 * whose content stays with the call so that it can come back. Both entry points go through
 * `changeCalls`, which reuses each item whose calls are unchanged.
 */
import type { ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import type { HistoryItemContent, ToolCallDisplay } from '../../history/historyItem.ts';

/** Stands where an older list was. */
export const SUPERSEDED_FINDINGS_NOTICE = 'A newer list of findings follows below.';

/** Shows only the newest list of findings. Without a change the very same list comes back. */
export function coalesceFindingsHistoryItems<Item extends HistoryItemContent>(
  items: readonly Item[],
): readonly Item[] {
  const newest = findNewestFindings(items);
  if (!newest) return items;
  return changeCalls(items, call => {
    // An already kept list wins over the current display, which is only the default.
    const { resultDisplay, supersededFindingsDisplay = resultDisplay } = call;
    // The newest call is recognised by identity, so it must come from these same items.
    if (call === newest || !isFindingsDisplay(resultDisplay)) return call;
    return {
      ...call,
      resultDisplay: SUPERSEDED_FINDINGS_NOTICE,
      ...(supersededFindingsDisplay && { supersededFindingsDisplay }),
    };
  });
}

/** For a history that lost entries: the newest list that is left is shown again. */
export function recoalesceFindingsHistoryItems<Item extends HistoryItemContent>(
  items: readonly Item[],
): readonly Item[] {
  // Everything kept is put back first; only then can the search see which remaining list is the
  // newest.
  const restored = changeCalls(items, call => {
    const { supersededFindingsDisplay: kept, ...rest } = call;
    const isSuperseded = call.resultDisplay === SUPERSEDED_FINDINGS_NOTICE;
    return isSuperseded && kept !== undefined ? { ...rest, resultDisplay: kept } : call;
  });
  return coalesceFindingsHistoryItems(restored);
}

function findNewestFindings(items: readonly HistoryItemContent[]): ToolCallDisplay | undefined {
  // From the end backwards, in the items as well as in the calls of a group, so the first hit is
  // the newest.
  for (const item of items.toReversed()) {
    if (item.type !== 'tool_group') continue;
    const call = item.tools.findLast(({ resultDisplay }) => isFindingsDisplay(resultDisplay));
    if (call) return call;
  }
  return undefined;
}

function isFindingsDisplay(display: ToolResultDisplay | undefined): boolean {
  return typeof display === 'object' && 'findings' in display && Array.isArray(display.findings);
}

function changeCalls<Item extends HistoryItemContent>(
  items: readonly Item[],
  change: (call: ToolCallDisplay) => ToolCallDisplay,
): readonly Item[] {
  const changed = items.map(item => {
    if (item.type !== 'tool_group') return item;
    const tools = item.tools.map(change);
    // Comparing by identity means `change` must return the same call when it alters nothing.
    return tools.some((call, index) => call !== item.tools[index]) ? { ...item, tools } : item;
  });
  return changed.some((item, index) => item !== items[index]) ? changed : items;
}
