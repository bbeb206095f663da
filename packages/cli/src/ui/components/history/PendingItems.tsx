import type { ReactNode } from 'react';
import { stringWidth, takeWidth } from '../../../text/textWidth.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import { Box } from '../../renderer/elements.ts';
import { estimateCompactToolGroupHeight, isQuietGroup } from '../toolGroups/toolGroupStatus.ts';
import { HistoryItemDisplay, type HistoryItemView } from './HistoryItemDisplay.tsx';
import { getHistoryItemMarginTop } from './historySpacing.ts';

interface PendingItemsProps
  extends Pick<HistoryItemView, 'width' | 'config' | 'sourceCopyIndexOffsets'> {
  items: readonly HistoryItemContent[];
  /** All of them together take no more rows than this. */
  availableTerminalHeight: number;
  /** Nothing else was said yet. */
  isFirst?: boolean;
}

/** The part of the conversation that is drawn again and again, and so must never fill the screen. */
export function PendingItems({
  items,
  availableTerminalHeight,
  width,
  isFirst = false,
  ...view
}: PendingItemsProps): ReactNode {
  const { shown, growingHeight } = planPendingItems(items, availableTerminalHeight, width);
  return (
    <Box flexDirection="column">
      {shown.map((item, index) => (
        <HistoryItemDisplay
          // biome-ignore lint/suspicious/noArrayIndexKey: an entry in progress has no id yet.
          key={`${item.type}-${index}`}
          {...view}
          item={item}
          width={width}
          isPending
          isFirst={isFirst && index === 0}
          availableTerminalHeight={growingHeight}
        />
      ))}
    </Box>
  );
}

/** Cuts plain texts to a few rows, and leaves the rest to the answer or the calls. */
export function planPendingItems(
  items: readonly HistoryItemContent[],
  height: number,
  width: number,
): { shown: readonly HistoryItemContent[]; growingHeight: number } {
  const newestReply = items.findLast(({ type, ...item }) => type === 'btw' && 'answer' in item);
  const textCount = items.filter(item => hasPlainText(item) || item === newestReply).length;
  const share = Math.max(1, Math.floor(height / 2 / Math.max(1, textCount)));
  let rows = 0;
  const shown = items.map((item): HistoryItemContent => {
    if (item.type === 'btw') {
      // An empty row and the question stand above the answer.
      rows += 2;
      if (item.answer === undefined) return item;
      const room = item === newestReply ? Math.max(1, share - 2) : 1;
      const { text, rowCount } = cutRows(item.answer, room, width - SIGN_COLUMNS);
      rows += rowCount;
      return { ...item, answer: text };
    }
    if (!hasPlainText(item)) {
      rows += getHistoryItemMarginTop(item.type);
      // It does not grow, and an answer above it must leave it its room.
      if (item.type === 'tool_group' && isQuietGroup(item.tools)) {
        rows += estimateCompactToolGroupHeight(item.tools, width);
      }
      return item;
    }
    const hint = item.type === 'error' && share > 1 ? item.hint : undefined;
    const room = hint ? share - 1 : share;
    const { text, rowCount } = cutRows(item.text, room, width - SIGN_COLUMNS);
    // An empty row stands above a prompt.
    rows += rowCount + (hint || item.type === 'user' ? 1 : 0);
    return item.type === 'error'
      ? { type: 'error', text, ...(hint && { hint }) }
      : { ...item, text };
  });
  return { shown, growingHeight: Math.max(1, height - rows) };
}

const SIGN_COLUMNS = 2;

const PLAIN_TYPES = [
  ...(['user', 'info', 'success', 'warning'] as const),
  ...(['error', 'retry_countdown', 'notification'] as const),
];

type PlainItem = Extract<HistoryItemContent, { type: (typeof PLAIN_TYPES)[number] }>;

function hasPlainText(item: HistoryItemContent): item is PlainItem {
  return PLAIN_TYPES.some(type => type === item.type);
}

function cutRows(text: string, max: number, width: number): { text: string; rowCount: number } {
  const lines = text.split('\n');
  let rowCount = 0;
  for (const [index, line] of lines.entries()) {
    // Wrapping between words can take a row more than the cells alone.
    const cells = stringWidth(line);
    const rows = cells <= width ? 1 : Math.ceil(cells / Math.max(1, width)) + 1;
    if (rowCount + rows > max) {
      if (index > 0) return { text: `${lines.slice(0, index).join('\n')}…`, rowCount };
      // Of a first line that is too long, as much as surely fits.
      const fullRows = Math.max(1, max - 1);
      const start = takeWidth(line, Math.max(1, fullRows * width - 1));
      return { text: `${start}…`, rowCount: fullRows === 1 ? 1 : max };
    }
    rowCount += rows;
  }
  return { text, rowCount };
}
