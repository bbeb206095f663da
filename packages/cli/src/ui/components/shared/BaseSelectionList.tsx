import { type ReactNode, useEffect, useRef, useState } from 'react';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import {
  applyNumberSelectKey,
  findMoveTarget,
  findNextEnabledIndex,
  isPageKey,
  type RowWindow,
} from './listSelection.ts';
import { SelectionRows, type SelectionRowsProps } from './SelectionRows.tsx';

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
  /** How many rows of the screen the list may take. */
  maxRows?: number;
  showNumbers?: boolean;
  /** Set where Page Up, Page Down, Home and End move a text beside the list. */
  leavesPageKeys?: boolean;
}

type BaseSelectionListProps<Value, Item extends SelectionItem<Value>> = SelectionListProps<
  Value,
  Item
> &
  Pick<SelectionRowsProps<Item>, 'getRowCount' | 'renderItem'>;

/** Long enough to type the second digit of a number. */
const SECOND_DIGIT_MS = 1000;

/** Many say "y" and Enter to what is marked. */
const OTHER_LETTER = /^(?!y)\p{L}$/iu;

/** One choice out of many, made with arrows, numbers or the mouse. */
export function BaseSelectionList<Value, Item extends SelectionItem<Value>>({
  items,
  initialIndex = 0,
  onSelect,
  onHighlight,
  isFocused = true,
  showScrollArrows = false,
  maxItemsToShow = 10,
  maxRows,
  showNumbers = true,
  leavesPageKeys = false,
  getRowCount,
  renderItem,
}: BaseSelectionListProps<Value, Item>): ReactNode {
  const [chosen, setChosen] = useState(() => {
    const index = getFirstIndex(items, initialIndex);
    return { key: items[index]?.key, index };
  });
  const activeIndex = findChosen(items, chosen);
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(activeIndex);
  current.current = activeIndex;
  const shown = useRef<RowWindow>({ first: 0, end: 0 });
  const digits = useRef<{ buffer: string; timer?: NodeJS.Timeout }>({ buffer: '' });
  useEffect(() => () => clearTimeout(digits.current.timer), []);
  /** "n" and Enter, or a number that no item has: the Enter does not stand for the item that is marked. */
  const hasLostChoice = useRef(false);

  const highlight = (index: number) => {
    const item = items[index];
    if (!item || index === current.current) return;
    current.current = index;
    setChosen({ key: item.key, index });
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
    hasLostChoice.current = index === undefined;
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
    const isLost = hasLostChoice.current;
    if (keyMatchers.submit(key)) {
      hasLostChoice.current = false;
      return isLost ? undefined : select(current.current);
    }
    if (!key.ctrl && !key.meta && OTHER_LETTER.test(key.sequence)) hasLostChoice.current = true;
    if (leavesPageKeys && isPageKey(key)) return;
    const target = findMoveTarget(key, items, current.current, shown.current);
    if (target === undefined) return;
    hasLostChoice.current = false;
    highlight(target);
  };
  useKeypress(handleKey, { isActive: isFocused && items.length > 0 });

  return (
    <SelectionRows
      {...{
        items,
        activeIndex,
        shown,
        isFocused,
        showNumbers,
        showScrollArrows,
        maxItemsToShow,
        maxRows,
      }}
      {...(getRowCount && { getRowCount })}
      renderItem={renderItem}
      onHover={highlight}
      onSelect={select}
    />
  );
}

function getFirstIndex(items: ReadonlyArray<{ disabled?: boolean }>, initialIndex: number): number {
  const index = Math.max(0, Math.min(initialIndex, items.length - 1));
  return items[index]?.disabled ? findNextEnabledIndex(items, index, 'down') : index;
}

/** Where the chosen item is by now: the list may have changed around it, or lost it. */
function findChosen(
  items: ReadonlyArray<{ key: string }>,
  { key, index }: { key: string | undefined; index: number },
): number {
  const found = items[index]?.key === key ? index : items.findIndex(item => item.key === key);
  return found >= 0 ? found : Math.max(0, Math.min(index, items.length - 1));
}
