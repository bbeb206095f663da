import { type ReactNode, useCallback, useMemo, useState } from 'react';
import type { HistoryItem, HistoryItemContent } from '../../history/historyItem.ts';
import type { ScrollControl } from '../../hooks/scroll/scrollControl.ts';
import type { WholeScreenStage } from '../../renderer/screenStage.ts';
import {
  type DisplayTable,
  HistoryItemDisplay,
  type HistoryItemView,
} from './HistoryItemDisplay.tsx';
import { useSourceCopyOffsets } from './HistoryList.tsx';
import {
  buildHistorySequence,
  buildThoughtHeadIdMap,
  type SequenceItem,
} from './historySequence.ts';
import { SCROLL_TO_ITEM_END } from './listPosition.ts';
import { ScreenMouse } from './ScreenMouse.tsx';
import { VirtualizedList } from './VirtualizedList.tsx';

export interface ScrollingHistoryProps
  extends Pick<HistoryItemView, 'width' | 'config' | 'showToolCallArgs'> {
  items: readonly HistoryItem[];
  pendingItems: readonly HistoryItemContent[];
  /** Another one draws every entry anew. */
  printKey: number;
  header: ReactNode;
  /** Of the terminal, in rows. */
  screenHeight: number;
  buffer: WholeScreenStage;
  scroll: ScrollControl;
  hasDialog: boolean;
  /** What stands on the screen now is left behind. */
  isLast: boolean;
  /** Kinds of entries that are drawn in another way. */
  displays?: Partial<DisplayTable>;
}

/** The conversation on a screen of its own, where the interface scrolls and selects by itself. */
export function ScrollingHistory({
  items,
  pendingItems,
  printKey,
  header,
  screenHeight,
  buffer,
  scroll,
  hasDialog,
  isLast,
  displays,
  ...view
}: ScrollingHistoryProps): ReactNode {
  const sequence = useMemo(() => buildHistorySequence(items, pendingItems), [items, pendingItems]);
  const getOffsets = useSourceCopyOffsets(items);
  const [unfolded, setUnfolded] = useState<ReadonlySet<number>>(new Set());
  const keepList = useCallback(
    (list: ScrollControl['list']) => {
      scroll.list = list;
    },
    [scroll],
  );
  /** Of a long thought only the start is shown. */
  const unfoldThought = (row: number) => {
    const item = sequence.at(scroll.list?.findItemAt(row) ?? 0);
    if (!item || item.type === 'banner') return;
    const heads = buildThoughtHeadIdMap(items);
    const head = heads.get(item);
    if (head === undefined) return;
    const group = [...heads].flatMap(([{ id }, headId]) => (headId === head ? [id] : []));
    setUnfolded(before => {
      const next = new Set(before);
      for (const id of group) if (!next.delete(id)) next.add(id);
      return next;
    });
  };

  const drawItem = ({ item, firstRow }: { item: SequenceItem; firstRow: number }) =>
    item.type === 'banner' ? (
      header
    ) : (
      <HistoryItemDisplay
        {...view}
        {...(displays && { displays })}
        item={item}
        isFirst={item === sequence.at(1)}
        sourceCopyIndexOffsets={item.id > 0 ? getOffsets(item) : getOffsets()}
        isUnfolded={unfolded.has(item.id)}
        {...(item.id < 0 && {
          isPending: true,
          // Drawing more of a long one again and again would cost more than anybody reads of it.
          availableTerminalHeight: PENDING_SCREENS * screenHeight,
          // In steps, so that it is not drawn anew for each row that it is scrolled.
          firstShownRow: (Math.floor(firstRow / screenHeight) - 1) * screenHeight,
        })}
      />
    );
  return (
    <>
      <VirtualizedList
        ref={keepList}
        data={sequence}
        renderItem={drawItem}
        keyExtractor={({ id }) => `${printKey}/${id}`}
        estimateHeight={item => estimateHeight(item, view.width)}
        initialScrollIndex={SCROLL_TO_ITEM_END}
        width={view.width}
        hidesScrollbar={isLast}
        onPositionChange={({ height, newRows }) => {
          buffer.setConversationHeight(height);
          scroll.setNewRows(newRows);
        }}
      />
      <ScreenMouse buffer={buffer} scroll={scroll} hasDialog={hasDialog} onClick={unfoldThought} />
    </>
  );
}

const PENDING_SCREENS = 4;

/** Rather too little: the list draws as many entries as could fill the screen. */
function estimateHeight(item: SequenceItem, width: number): number {
  if (item.type === 'banner') return 1;
  if (item.type === 'tool_group') return item.tools.length;
  return 'text' in item ? Math.max(1, Math.floor(item.text.length / (2 * width))) : 1;
}
