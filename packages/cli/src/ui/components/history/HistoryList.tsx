import { Fragment, type ReactNode, useEffect, useReducer, useRef } from 'react';
import type { HistoryItem, HistoryItemContent } from '../../history/historyItem.ts';
import {
  addSourceBlockCounts,
  countMarkdownSourceBlocks,
  NO_SOURCE_BLOCKS,
  type SourceBlockCounts,
} from '../../markdown/sourceBlocks.ts';
import { Static } from '../../renderer/elements.ts';
import { PrintedOverflow } from '../../renderer/OverflowProvider.tsx';
import { HistoryItemDisplay, type HistoryItemView } from './HistoryItemDisplay.tsx';

interface HistoryListProps extends Pick<HistoryItemView, 'width' | 'config' | 'showToolCallArgs'> {
  items: readonly HistoryItem[];
  /** Printed before the first entry. */
  header?: ReactNode;
  /** Of the entries only those from here on are printed, for a screen that is drawn anew. */
  firstIndex?: number;
}

/**
 * Prints each entry once, for good. Whoever changes or removes entries clears the screen and gives
 * the list another `key`.
 */
export function HistoryList({
  items,
  header,
  firstIndex = 0,
  ...view
}: HistoryListProps): ReactNode {
  const getOffsets = useSourceCopyOffsets(items);
  // A screen that is drawn anew needs its entries at once, to know which of them it has room for.
  const printedCount = usePrintedCount(items.length, firstIndex > 0);
  const rows: Array<HistoryItem | 'header'> = ['header', ...items.slice(firstIndex, printedCount)];
  return (
    <PrintedOverflow turn={items.findLast(({ type }) => type === 'user')}>
      <Static items={rows}>
        {row =>
          row === 'header' ? (
            <Fragment key="header">{header}</Fragment>
          ) : (
            <HistoryItemDisplay
              key={row.id}
              {...view}
              item={row}
              isFirst={row === items[0]}
              sourceCopyIndexOffsets={getOffsets(row)}
            />
          )
        }
      </Static>
    </PrintedOverflow>
  );
}

/** Hundreds of entries come with a resumed session, and keys want an answer meanwhile. */
function usePrintedCount(count: number, isAtOnce: boolean): number {
  const printed = useRef(0);
  const [, goOn] = useReducer((step: number) => step + 1, 0);
  const next = isAtOnce ? count : Math.min(count, printed.current + ENTRIES_AT_ONCE);
  useEffect(() => {
    printed.current = next;
    if (next === count) return undefined;
    const timer = setImmediate(goOn);
    return () => clearImmediate(timer);
  }, [next, count]);
  return next;
}

const ENTRIES_AT_ONCE = 25;

/**
 * For each entry, what the earlier parts of its answer hold; without an entry, what those of the newest
 * hold: that is where an answer in progress goes on counting. The numbers are those of `/copy`.
 */
export function useSourceCopyOffsets(
  items: readonly HistoryItem[],
): (item?: HistoryItem) => SourceBlockCounts {
  const counted = useRef<Counted>({ items: [], before: new Map(), total: NO_SOURCE_BLOCKS });
  counted.current = countOn(counted.current, items);
  const { before, total } = counted.current;
  return item => (item ? (before.get(item.id) ?? NO_SOURCE_BLOCKS) : total);
}

interface Counted {
  items: readonly HistoryItem[];
  /** By the id of an entry. */
  before: Map<number, SourceBlockCounts>;
  total: SourceBlockCounts;
}

/** Most changes only add entries, and then the others need not be read again. */
function countOn(known: Counted, items: readonly HistoryItem[]): Counted {
  if (known.items === items) return known;
  const last = known.items.at(-1);
  const isLonger = !last || items[known.items.length - 1]?.id === last.id;
  const before = isLonger ? known.before : new Map<number, SourceBlockCounts>();
  let total = isLonger ? known.total : NO_SOURCE_BLOCKS;
  for (const item of isLonger ? items.slice(known.items.length) : items) {
    before.set(item.id, total);
    // Whatever stands between two answers, the next one counts anew.
    if (item.type === 'vururi') total = NO_SOURCE_BLOCKS;
    if (isAnswer(item)) total = addSourceBlockCounts(total, countMarkdownSourceBlocks(item.text));
  }
  return { items, before, total };
}

function isAnswer(
  item: HistoryItemContent,
): item is Extract<HistoryItemContent, { type: 'vururi' | 'vururi_content' }> {
  return item.type === 'vururi' || item.type === 'vururi_content';
}
