import { Box, type DOMElement, Text } from 'ink';
import { type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { theme } from '../../themes/semanticColors.ts';
import { applyNumberSelectKey, findNextEnabledIndex, followActiveRow } from './listSelection.ts';
import { MouseAvailability } from './mouseAvailability.ts';
import { RowMouseController } from './RowMouseController.tsx';

export interface SelectionItem<Value> {
  key: string;
  value: Value;
  disabled?: boolean;
}

export interface SelectionListProps<Value, Item extends SelectionItem<Value>> {
  items: readonly Item[];
  initialIndex?: number;
  onSelect: (value: Value) => void;
  onHighlight?: (value: Value) => void;
  /** Whether the list takes keys. */
  isFocused?: boolean;
  showScrollArrows?: boolean;
  maxItemsToShow?: number;
  showNumbers?: boolean;
}

interface BaseSelectionListProps<Value, Item extends SelectionItem<Value>>
  extends SelectionListProps<Value, Item> {
  renderItem: (
    item: Item,
    look: { isActive: boolean; titleColor: string | undefined },
  ) => ReactNode;
}

/** Long enough to type the second digit of a number. */
const SECOND_DIGIT_MS = 1000;

/** One choice out of many, made with arrows, numbers or the mouse. */
export function BaseSelectionList<Value, Item extends SelectionItem<Value>>({
  items,
  initialIndex = 0,
  onSelect,
  onHighlight,
  isFocused = true,
  showScrollArrows = false,
  maxItemsToShow = 10,
  showNumbers = true,
  renderItem,
}: BaseSelectionListProps<Value, Item>): ReactNode {
  const [chosenIndex, setActiveIndex] = useState(() => getFirstIndex(items, initialIndex));
  // The list may have become shorter since.
  const activeIndex = Math.max(0, Math.min(chosenIndex, items.length - 1));
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(activeIndex);
  current.current = activeIndex;
  const offset = useRef(0);
  offset.current = followActiveRow(offset.current, activeIndex, items.length, maxItemsToShow);
  const digits = useRef<{ buffer: string; timer?: NodeJS.Timeout }>({ buffer: '' });
  useEffect(() => () => clearTimeout(digits.current.timer), []);

  const highlight = (index: number) => {
    const item = items[index];
    if (!item || index === current.current) return;
    current.current = index;
    setActiveIndex(index);
    onHighlight?.(item.value);
  };
  const select = (index: number) => {
    const item = items[index];
    if (item && !item.disabled) onSelect(item.value);
  };
  const forgetDigits = () => {
    clearTimeout(digits.current.timer);
    digits.current = { buffer: '' };
  };
  const takeDigit = (digit: string) => {
    const { buffer } = digits.current;
    forgetDigits();
    const step = applyNumberSelectKey({ buffer }, digit, items.length);
    const { activeIndex: index, selectNow, pendingSelect } = step;
    if (index === undefined || (selectNow && items[index]?.disabled)) return;
    if (!items[index]?.disabled) highlight(index);
    if (selectNow) select(index);
    if (!pendingSelect) return;
    const timer = setTimeout(() => {
      forgetDigits();
      select(index);
    }, SECOND_DIGIT_MS);
    digits.current = { buffer: step.buffer, timer };
  };
  const handleKey = (key: KeypressEvent) => {
    if (key.paste) return;
    if (showNumbers && /^\d$/.test(key.sequence)) return takeDigit(key.sequence);
    forgetDigits();
    if (keyMatchers.selectionUp(key)) highlight(findNextEnabledIndex(items, current.current, 'up'));
    else if (keyMatchers.selectionDown(key)) {
      highlight(findNextEnabledIndex(items, current.current, 'down'));
    } else if (keyMatchers.submit(key)) select(current.current);
  };
  useKeypress(handleKey, { isActive: isFocused && items.length > 0 });

  const hasMouse = useContext(MouseAvailability);
  const container = useRef<DOMElement>(null);
  const rows = useRef<Array<DOMElement | null>>([]);
  const first = offset.current;
  const visible = items.slice(first, first + maxItemsToShow);
  const numberWidth = String(items.length).length;
  const hasArrows = showScrollArrows && items.length > maxItemsToShow;
  rows.current.length = visible.length;
  return (
    <Box ref={container} flexDirection="column">
      {hasMouse && isFocused && (
        <RowMouseController
          containerRef={container}
          itemRefs={rows}
          scrollOffset={first}
          isDisabled={index => items[index]?.disabled === true}
          onHoverIndex={highlight}
          onSelectIndex={select}
        />
      )}
      {hasArrows && <ScrollArrow sign="▲" isActive={first > 0} />}
      {visible.map((item, row) => {
        const index = first + row;
        const isActive = index === activeIndex;
        const titleColor = getTitleColor(isActive, item.disabled);
        return (
          <Box
            key={item.key}
            ref={element => {
              rows.current[row] = element;
            }}
          >
            <Box flexShrink={0}>
              <Text color={titleColor}>{isActive ? '❯ ' : '  '}</Text>
              {showNumbers && (
                <Text color={isActive ? titleColor : theme.text.secondary}>
                  {`${String(index + 1).padStart(numberWidth)}. `}
                </Text>
              )}
            </Box>
            <Box flexGrow={1}>{renderItem(item, { isActive, titleColor })}</Box>
          </Box>
        );
      })}
      {hasArrows && <ScrollArrow sign="▼" isActive={first + maxItemsToShow < items.length} />}
    </Box>
  );
}

function getFirstIndex(items: ReadonlyArray<{ disabled?: boolean }>, initialIndex: number): number {
  const index = Math.max(0, Math.min(initialIndex, items.length - 1));
  return items[index]?.disabled ? findNextEnabledIndex(items, index, 'down') : index;
}

function getTitleColor(isActive: boolean, isDisabled = false): string | undefined {
  if (isDisabled) return theme.text.secondary;
  return isActive ? theme.status.success : theme.text.primary;
}

function ScrollArrow({ sign, isActive }: { sign: string; isActive: boolean }): ReactNode {
  return <Text color={isActive ? theme.text.primary : theme.text.secondary}>{sign}</Text>;
}
