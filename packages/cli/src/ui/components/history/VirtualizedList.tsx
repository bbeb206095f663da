import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  type ReactNode,
  type Ref,
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useAnimatedScrollbar } from '../../hooks/scroll/useAnimatedScrollbar.ts';
import { useBatchedScroll } from '../../hooks/scroll/useBatchedScroll.ts';
import { useFrameCoalescedFlush } from '../../hooks/scroll/useFrameCoalescedFlush.ts';
import { Box, type DOMElement, measureElement, Text } from '../../renderer/elements.ts';
import { measureElementPosition } from '../../renderer/measureElement.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { theme } from '../../themes/semanticColors.ts';
import { HeightTable } from './heightTable.ts';
import {
  AT_END,
  chooseFirstPosition,
  chooseRenderRange,
  type FirstPosition,
  goToRow,
  type ListPosition,
  SCROLL_TO_ITEM_END,
} from './listPosition.ts';
import { VirtualizedListItem } from './VirtualizedListItem.tsx';

export interface VirtualizedListHandle {
  /** Down, or up when it is negative. */
  scrollBy: (rows: number) => void;
  scrollToStart: () => void;
  scrollToEnd: () => void;
  /** In rows, and nothing of it twice but two. */
  getPageHeight: () => number;
  /** The entry in a row of the screen. */
  findItemAt: (row: number) => number | undefined;
  /** Keeps what is shown in its place while the user points at it, until the result is called. */
  hold: () => () => void;
}

interface VirtualizedListProps<Item> extends FirstPosition {
  ref?: Ref<VirtualizedListHandle>;
  data: { length: number; at: (index: number) => Item | undefined };
  /** `firstRow` of the entry is the first one in view; `Infinity` while the end of the list is followed. */
  renderItem: (entry: { item: Item; index: number; firstRow: number }) => ReactNode;
  keyExtractor: (item: Item, index: number) => string;
  /** A lower bound for an entry that was never drawn. */
  estimateHeight: (item: Item) => number;
  /** Goes there instead of to the initial position. */
  targetScrollIndex?: number;
  /** Draws what is out of view only once. */
  renderStatic?: boolean;
  isStaticItem?: (item: Item, index: number) => boolean;
  width: number;
  hidesScrollbar?: boolean;
  /** After each drawing. */
  onPositionChange?: (position: { height: number; newRows: number }) => void;
}

/**
 * A list of any length, of which only the part around the viewport is drawn. While its end is in view
 * it follows the end; otherwise the row at the top stays where it is, whatever changes above and below.
 */
export function VirtualizedList<Item>(props: VirtualizedListProps<Item>): ReactNode {
  const { ref, data, renderItem, keyExtractor, estimateHeight, targetScrollIndex, width } = props;
  const { renderStatic = false, isStaticItem, onPositionChange } = props;
  const { rows: screenRows } = useTerminalSize();
  const heights = useHeights(data, keyExtractor, estimateHeight, width);
  const viewport = useRef<DOMElement>(null);
  const elements = useRef(new Map<string, DOMElement>());

  const [chosen, setPosition] = useState<ListPosition | undefined>(() =>
    props.initialScrollIndex === SCROLL_TO_ITEM_END ? AT_END : undefined,
  );
  const position = chosen ?? { anchor: { index: 0, offset: 0 }, isSticking: false };
  const { anchor, isSticking } = position;
  const range = chooseRenderRange(position, heights, screenRows);
  const getHeight = () => (viewport.current ? measureElement(viewport.current).height : screenRows);
  const getDrawnScrollTop = () =>
    isSticking
      ? Math.max(0, heights.totalHeight - getHeight())
      : heights.getOffset(anchor.index) + anchor.offset;
  const scrollTop = getDrawnScrollTop();

  const setHeight = useCallback(
    (key: string, height: number) => heights.setHeight(key, height),
    [heights],
  );
  const setElement = useCallback((key: string, element: DOMElement | null) => {
    if (element) elements.current.set(key, element);
    else elements.current.delete(key);
  }, []);
  /** A picture may have come into an entry since it was measured. */
  const measureAgain = () => {
    for (const [key, { yogaNode }] of elements.current) {
      if (yogaNode) heights.setHeight(key, yogaNode.getComputedHeight());
    }
  };

  const isHeld = useRef(false);
  const { isVisible: hasScrollbar, flashScrollbar } = useAnimatedScrollbar();
  const { getScrollTop, setPendingScrollTop } = useBatchedScroll(getDrawnScrollTop);
  const { schedule, cancel } = useFrameCoalescedFlush(() => {
    setPosition(goToRow(getScrollTop(), heights, getHeight()));
    setPendingScrollTop(undefined);
    flashScrollbar();
  });
  const scrollTo = (row: number) => {
    const last = Math.max(0, heights.totalHeight - getHeight());
    setPendingScrollTop(Math.min(Math.max(0, row), last));
    schedule();
  };
  useImperativeHandle(ref, () => ({
    scrollBy: rows => {
      measureAgain();
      scrollTo(getScrollTop() + rows);
    },
    scrollToStart: () => scrollTo(0),
    scrollToEnd: () => {
      cancel();
      setPendingScrollTop(undefined);
      setPosition(AT_END);
    },
    getPageHeight: () => Math.max(1, getHeight() - 2),
    findItemAt: row => {
      // Entries go on below the viewport, behind what is drawn there.
      const seen = viewport.current && measureElementPosition(viewport.current);
      if (!seen || row >= seen.y + seen.height) return undefined;
      for (let index = range.start; index <= range.end; index++) {
        const item = data.at(index);
        const element = item && elements.current.get(keyExtractor(item, index));
        if (!element) continue;
        const { y, height } = measureElementPosition(element);
        if (row >= y && row < y + height) return index;
      }
      return undefined;
    },
    hold: () => {
      measureAgain();
      if (!isSticking) return () => {};
      // Less than fills the viewport stands at its bottom, which is a row above the first.
      const top = heights.totalHeight - getHeight();
      const { index, offset } = heights.findRow(top);
      setPosition({ anchor: { index, offset: top < 0 ? top : offset }, isSticking: false });
      isHeld.current = true;
      return () => {
        isHeld.current = false;
        setPosition(AT_END);
      };
    },
  }));

  /** The position in which the whole list was in view. */
  const whole = useRef<ListPosition['anchor']>(undefined);
  /** The last entry while the end was in view, and how tall it was. */
  const seenEnd = useRef({ index: 0, height: 0 });
  useLayoutEffect(() => {
    const height = getHeight();
    if (chosen === undefined) {
      const target =
        targetScrollIndex === undefined ? props : { initialScrollIndex: targetScrollIndex };
      const first = chooseFirstPosition(target, heights, height);
      if (first) setPosition(first);
      return;
    }
    // Some entries were shorter than they had seemed.
    const next = chooseRenderRange(position, heights, screenRows);
    if (next.start < range.start || next.end > range.end) setPosition({ ...position });
    const isEndInView = getDrawnScrollTop() + height >= heights.totalHeight;
    if (!isSticking && !isHeld.current) {
      const wasWhole = whole.current === anchor;
      whole.current = heights.totalHeight <= height ? anchor : undefined;
      // The viewport has become taller than what is left below its top, or the list than the viewport.
      if (isEndInView ? !whole.current : wasWhole) setPosition(AT_END);
    }
    const last = heights.length - 1;
    if (isEndInView) seenEnd.current = { index: last, height: heights.getHeight(last) };
    const { index: seen, height: seenHeight } = seenEnd.current;
    const newRows = heights.totalHeight - heights.getOffset(seen) - seenHeight;
    onPositionChange?.({ height, newRows: Math.max(0, newRows) });
  });

  const shift = isSticking ? 0 : anchor.offset;
  const drawItems = (from: number, to: number) => {
    const drawn: ReactNode[] = [];
    for (let index = from; index <= to; index++) {
      const item = data.at(index);
      if (item === undefined) continue;
      const key = keyExtractor(item, index);
      const top = heights.getOffset(index);
      const isOutside =
        top + heights.getHeight(index) <= scrollTop || top >= scrollTop + getHeight();
      const firstRow = isSticking ? Number.POSITIVE_INFINITY : Math.max(0, scrollTop - top);
      drawn.push(
        <VirtualizedListItem
          key={key}
          itemKey={key}
          isStatic={(renderStatic && isOutside) || isStaticItem?.(item, index) === true}
          width={width}
          onHeightChange={setHeight}
          onElement={setElement}
        >
          {drawSafely(() => renderItem({ item, index, firstRow }), index)}
        </VirtualizedListItem>,
      );
    }
    return drawn;
  };

  return (
    // What opens below takes rows from it, which the scrollbar notices a frame later.
    <Box flexDirection="column" flexGrow={1} flexShrink={1} width={width} overflow="hidden">
      <Box
        ref={viewport}
        flexDirection="column"
        flexGrow={1}
        flexShrink={1}
        overflow="hidden"
        justifyContent={isSticking ? 'flex-end' : 'flex-start'}
      >
        {/* In the flow of the layout, what is taller than the viewport would be squeezed into it. */}
        <Box position="absolute" width={width} flexDirection="column" marginTop={-shift}>
          {drawItems(range.first, range.end)}
        </Box>
        {/* Without a height of its own, so that theirs moves nothing. */}
        <Box
          height={0}
          flexShrink={0}
          marginTop={-shift}
          justifyContent="flex-end"
          flexDirection="column"
        >
          <Box position="absolute" width={width} flexDirection="column">
            {drawItems(range.start, range.first - 1)}
          </Box>
        </Box>
      </Box>
      {hasScrollbar && !props.hidesScrollbar && (
        <Scrollbar
          column={width - 1}
          height={getHeight()}
          scrollTop={scrollTop}
          totalHeight={heights.totalHeight}
        />
      )}
    </Box>
  );
}

function useHeights<Item>(
  data: VirtualizedListProps<Item>['data'],
  keyExtractor: VirtualizedListProps<Item>['keyExtractor'],
  estimateHeight: (item: Item) => number,
  width: number,
): HeightTable {
  const [heights] = useState(() => new HeightTable());
  const known = useRef<{ data: unknown; width: number }>(undefined);
  if (known.current?.width !== width) heights.clear();
  if (known.current?.data !== data || known.current.width !== width) {
    known.current = { data, width };
    const read = <Value,>(index: number, reader: (item: Item) => Value, otherwise: Value) => {
      const item = data.at(index);
      return item === undefined ? otherwise : reader(item);
    };
    heights.update(
      data.length,
      index => read(index, item => keyExtractor(item, index), ''),
      index => read(index, estimateHeight, 1),
    );
  }
  return heights;
}

function drawSafely(draw: () => ReactNode, index: number): ReactNode {
  try {
    return draw();
  } catch (error) {
    logger.debug(`renderItem threw at index ${index}`, error);
    return <Text color={theme.status.error}>[render error]</Text>;
  }
}

const logger = createDebugLogger('HISTORY_LIST');

interface ScrollbarProps {
  column: number;
  height: number;
  scrollTop: number;
  totalHeight: number;
}

/** Lies over the last column for the moment in which it is seen. */
function Scrollbar({ column, height, scrollTop, totalHeight }: ScrollbarProps): ReactNode {
  if (totalHeight <= height || height < 2) return null;
  const length = Math.max(1, Math.round((height * height) / totalHeight));
  const top = Math.round(((height - length) * scrollTop) / Math.max(1, totalHeight - height));
  return (
    <Box position="absolute" marginLeft={column} marginTop={Math.min(top, height - length)}>
      <Text color={theme.text.secondary}>{Array(length).fill('█').join('\n')}</Text>
    </Box>
  );
}
