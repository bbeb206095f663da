import { type ReactNode, type RefObject, useContext, useRef } from 'react';
import { useWheel } from '../../input/useWheel.ts';
import { Box, type DOMElement, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { findNextEnabledIndex, fitItems, type RowWindow } from './listSelection.ts';
import { MouseAvailability } from './mouseAvailability.ts';
import { RowMouseController } from './RowMouseController.tsx';

interface SelectionRow {
  key: string;
  disabled?: boolean;
  /** Stands above the row, and belongs to those that follow too. */
  heading?: string | undefined;
}

export interface RowLook {
  isActive: boolean;
  /** Not everything fits, and only the active row may take more than it must. */
  isShort: boolean;
  titleColor: string | undefined;
}

export interface SelectionRowsProps<Item> {
  items: readonly Item[];
  activeIndex: number;
  /** What was shown last. Whoever handles the keys reads the length of a page from it. */
  shown: RefObject<RowWindow>;
  isFocused: boolean;
  showNumbers?: boolean;
  showScrollArrows?: boolean;
  maxItemsToShow?: number;
  /** How many rows of the screen the list may take, whatever its items need. */
  maxRows?: number | undefined;
  /** Rows of the screen that an item takes; 1 if not given. */
  getRowCount?: (item: Item, look: Pick<RowLook, 'isActive' | 'isShort'>) => number;
  renderItem: (item: Item, look: RowLook) => ReactNode;
  onHover: (index: number) => void;
  onSelect: (index: number) => void;
}

/** Draws as much of a list as there is room for, always with its active row. */
export function SelectionRows<Item extends SelectionRow>({
  items,
  activeIndex,
  shown,
  isFocused,
  showNumbers = false,
  showScrollArrows = false,
  maxItemsToShow = Number.POSITIVE_INFINITY,
  maxRows = Number.POSITIVE_INFINITY,
  getRowCount = () => 1,
  renderItem,
  onHover,
  onSelect,
}: SelectionRowsProps<Item>): ReactNode {
  const hasMouse = useContext(MouseAvailability);
  const container = useRef<DOMElement>(null);
  const elements = useRef<Array<DOMElement | null>>([]);
  // Several turns of the wheel may come before the next drawing.
  const wheeled = useRef(activeIndex);
  wheeled.current = activeIndex;
  useWheel(
    container,
    direction => {
      const next = findNextEnabledIndex(items, wheeled.current, direction);
      // Never round to the other end.
      if (direction === 'up' ? next >= wheeled.current : next <= wheeled.current) return;
      wheeled.current = next;
      onHover(next);
    },
    { isActive: isFocused },
  );
  const hasHeadings = maxRows >= ROWS_FOR_HEADINGS;
  const sizeOf = (index: number, isShort: boolean) => {
    const item = items[index];
    if (!item) return 0;
    const rows = getRowCount(item, { isActive: index === activeIndex, isShort });
    return rows + (item.heading && hasHeadings ? 1 : 0);
  };
  const isShort = !fitsWhole(Math.min(items.length, maxItemsToShow), maxRows, index =>
    sizeOf(index, false),
  );
  const { first, end } = fitItems(
    shown.current.first,
    activeIndex,
    items.length,
    { items: maxItemsToShow, rows: maxRows },
    index => sizeOf(index, isShort),
  );
  shown.current = { first, end };
  const visible = items.slice(first, end);
  const numberWidth = String(items.length).length;
  const hasArrows = showScrollArrows || isShort;
  elements.current.length = visible.length;
  return (
    <Box
      ref={container}
      flexDirection="column"
      flexShrink={0}
      // Of an active row that is taller than all the room, the beginning is shown.
      {...(sizeOf(activeIndex, isShort) > maxRows && { height: maxRows, overflow: 'hidden' })}
    >
      {hasMouse && isFocused && (
        <RowMouseController
          containerRef={container}
          itemRefs={elements}
          scrollOffset={first}
          isDisabled={index => items[index]?.disabled === true}
          onHoverIndex={onHover}
          onSelectIndex={onSelect}
        />
      )}
      {visible.map((item, row) => {
        const index = first + row;
        const isActive = index === activeIndex;
        const titleColor = getTitleColor(isActive, item.disabled);
        const isAbove = hasArrows && row === 0 && first > 0;
        const isBelow = hasArrows && index === end - 1 && end < items.length;
        return (
          <Box key={item.key} flexDirection="column" flexShrink={0}>
            {hasHeadings && item.heading && (
              <Text bold color={theme.text.secondary} wrap="truncate">
                {item.heading}
              </Text>
            )}
            <Box
              ref={element => {
                elements.current[row] = element;
              }}
            >
              <Box flexShrink={0}>
                <Text color={titleColor}>
                  {isActive ? '❯ ' : isAbove ? '▲ ' : isBelow ? '▼ ' : '  '}
                </Text>
                {showNumbers && (
                  <Text color={isActive ? titleColor : theme.text.secondary}>
                    {`${String(index + 1).padStart(numberWidth)}. `}
                  </Text>
                )}
              </Box>
              <Box flexGrow={1}>{renderItem(item, { isActive, isShort, titleColor })}</Box>
            </Box>
          </Box>
        );
      })}
    </Box>
  );
}

const ROWS_FOR_HEADINGS = 5;

/** Stops counting where the room ends, however long the list is. */
function fitsWhole(count: number, room: number, getSize: (index: number) => number): boolean {
  if (room === Number.POSITIVE_INFINITY) return true;
  let rows = 0;
  for (let index = 0; index < count && rows <= room; index++) rows += getSize(index);
  return rows <= room;
}

function getTitleColor(isActive: boolean, isDisabled = false): string | undefined {
  if (isDisabled) return theme.text.secondary;
  return isActive ? theme.text.accent : theme.text.primary;
}
