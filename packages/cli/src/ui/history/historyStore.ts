import { compactToolResultDisplayForHistory } from '@tarn-code/core/sessions/recording/compactDisplay';
import { StateStore } from '../../utils/stateStore.ts';
import {
  coalesceFindingsHistoryItems,
  recoalesceFindingsHistoryItems,
} from '../components/toolGroups/findingsCoalescing.ts';
import type { HistoryItem, HistoryItemContent } from './historyItem.ts';

/** The conversation on the screen. Every function may be called from anywhere at any time. */
export interface HistoryManager {
  /** In the order of the screen; a new list after each change. */
  history: readonly HistoryItem[];
  /** Gives the id of the new entry. The time is that in milliseconds, now if not given. */
  addItem: (item: HistoryItemContent, timestamp?: number) => number;
  clearItems: () => void;
  /** Takes the place of everything shown so far. */
  loadHistory: (items: readonly HistoryItem[], hidden?: readonly HistoryItem[]) => void;
}

/** What a tool has shown can be megabytes, and nobody scrolls through them. */
function shortenResults(item: HistoryItemContent): HistoryItemContent {
  if (item.type !== 'tool_group') return item;
  const tools = item.tools.map(call => {
    const { resultDisplay } = call;
    const shortened = compactToolResultDisplayForHistory(resultDisplay);
    return shortened === resultDisplay || !shortened ? call : { ...call, resultDisplay: shortened };
  });
  return { ...item, tools };
}

export class HistoryStore implements Omit<HistoryManager, 'history'> {
  readonly items: StateStore<readonly HistoryItem[]>;
  /** What of a resumed conversation is too old to be shown. It can still go back to there. */
  hidden: readonly HistoryItem[] = [];
  /** Whatever stands below the history and is older than a new entry takes its place before it. */
  beforeAdding: () => void = () => {};

  constructor(initial: readonly HistoryItem[] = []) {
    this.items = new StateStore(initial);
  }

  readonly addItem = (given: HistoryItemContent, timestamp = Date.now()): number => {
    this.beforeAdding();
    const item = shortenResults(given);
    const items = this.items.get();
    // Ids rise along the list, so the last one is the highest.
    const id = (items.at(-1)?.id ?? 0) + 1;
    const longer = [...items, { ...item, timestamp: new Date(timestamp), id }];
    // Only calls have findings, and looking for older ones goes through the whole list.
    this.items.set(item.type === 'tool_group' ? coalesceFindingsHistoryItems(longer) : longer);
    return id;
  };

  /** A command that the user has typed, such as a skill, has opened a turn: `/rewind` and `/diff` name it. */
  readonly markCommandAsPrompt = (command: string, promptId: string): void => {
    const items = this.items.get();
    const index = items.findLastIndex(({ type }) => type === 'user');
    const item = items[index];
    if (item?.type !== 'user' || item.promptId || item.text !== command.trim()) return;
    const { sentToModel: _, ...prompt } = item;
    this.items.set(items.with(index, { ...prompt, promptId }));
  };

  readonly clearItems = (): void => this.loadHistory([]);

  readonly loadHistory = (
    items: readonly HistoryItem[],
    hidden: readonly HistoryItem[] = [],
  ): void => {
    this.hidden = hidden;
    // Some entries may be gone, and with them the newest findings.
    this.items.set(recoalesceFindingsHistoryItems(items));
  };
}
