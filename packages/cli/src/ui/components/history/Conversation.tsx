import type { ReactNode } from 'react';
import type { HistoryItem, HistoryItemContent } from '../../history/historyItem.ts';
import type { HistoryItemView } from './HistoryItemDisplay.tsx';
import { HistoryList, useSourceCopyOffsets } from './HistoryList.tsx';
import { PendingItems } from './PendingItems.tsx';

interface ConversationProps extends Pick<HistoryItemView, 'width' | 'config' | 'showToolCallArgs'> {
  items: readonly HistoryItem[];
  /** What may still change, in this order below the others. */
  pendingItems: readonly HistoryItemContent[];
  /** For the pending part. */
  availableTerminalHeight: number;
  /** Another one prints the list anew, from the entry at `firstIndex` on. */
  printKey: number;
  firstIndex: number;
  header: ReactNode;
}

/** Everything that was said, with the part that is being said. */
export function Conversation({
  items,
  pendingItems,
  availableTerminalHeight,
  printKey,
  firstIndex,
  header,
  ...view
}: ConversationProps): ReactNode {
  const getOffsets = useSourceCopyOffsets(items);
  return (
    <>
      <HistoryList
        key={printKey}
        {...view}
        items={items}
        firstIndex={firstIndex}
        header={firstIndex === 0 && header}
      />
      <PendingItems
        {...view}
        items={pendingItems}
        isFirst={items.length === 0}
        availableTerminalHeight={availableTerminalHeight}
        sourceCopyIndexOffsets={getOffsets()}
      />
    </>
  );
}
