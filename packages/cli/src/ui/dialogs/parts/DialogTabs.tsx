import { type ReactNode, useRef } from 'react';
import { stringWidth } from '../../../text/textWidth.ts';
import { fitItems } from '../../components/shared/listSelection.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

export interface DialogTab<Id extends string> {
  id: Id;
  label: string;
}

interface DialogTabsProps<Id extends string> {
  tabs: ReadonlyArray<DialogTab<Id>>;
  active: Id;
  /** Of the row. */
  width: number;
  /** Before the tabs. */
  title?: string;
  /** Behind them. */
  hint?: string;
  isHintDimmed?: boolean;
  /** Whether the arrow keys, Tab and Shift+Tab turn the page. */
  isFocused?: boolean;
  /** Without it the tabs are only shown. */
  onChange?: (id: Id) => void;
}

/** One row of tabs. Where they don't fit, those around the active one are shown. */
export function DialogTabs<Id extends string>({
  tabs,
  active,
  width,
  title,
  hint,
  isHintDimmed = false,
  isFocused = true,
  onChange,
}: DialogTabsProps<Id>): ReactNode {
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(active);
  current.current = active;
  useKeypress(
    key => {
      const step = readTabStep(key);
      const next = tabs.at((findTab(tabs, current.current) + step) % tabs.length);
      if (step === 0 || !next) return;
      current.current = next.id;
      onChange?.(next.id);
    },
    { isActive: isFocused && onChange !== undefined },
  );

  const widthOf = (index: number) => stringWidth(tabs[index]?.label ?? '') + TAB_COLUMNS;
  const tabsWidth = tabs.reduce((sum, _tab, index) => sum + widthOf(index), 0) - TAB_GAP;
  const titleWidth = title ? stringWidth(title) + 1 : 0;
  const showsTitle = title !== undefined && tabsWidth + titleWidth <= width;
  const left = width - tabsWidth - (showsTitle ? titleWidth : 0);
  const { first, end } = fitItems(
    0,
    findTab(tabs, active),
    tabs.length,
    { items: tabs.length, rows: width + TAB_GAP },
    widthOf,
  );
  return (
    <Box flexShrink={0} gap={TAB_GAP}>
      <Box flexShrink={0}>
        {showsTitle && <Text bold color={theme.text.accent}>{`${title} `}</Text>}
        {tabs.slice(first, end).map(({ id, label }, index) => (
          <Box key={id} flexShrink={0} marginLeft={index > 0 ? TAB_GAP : 0}>
            <Text
              {...(id === active
                ? {
                    bold: true,
                    color: theme.background.primary,
                    backgroundColor: theme.text.accent,
                  }
                : { color: theme.text.secondary })}
            >{` ${label} `}</Text>
          </Box>
        ))}
      </Box>
      {hint && stringWidth(hint) + TAB_GAP <= left && (
        <Text color={theme.text.secondary} dimColor={isHintDimmed}>
          {hint}
        </Text>
      )}
    </Box>
  );
}

const TAB_GAP = 2;
/** A blank on both sides, and the gap to the next one. */
const TAB_COLUMNS = 2 + TAB_GAP;

function findTab(tabs: ReadonlyArray<{ id: string }>, id: string): number {
  return Math.max(
    0,
    tabs.findIndex(tab => tab.id === id),
  );
}

function readTabStep(key: KeypressEvent): number {
  if (key.ctrl || key.meta || key.paste) return 0;
  if (key.name === 'tab') return key.shift ? -1 : 1;
  if (key.name === 'left') return -1;
  return key.name === 'right' ? 1 : 0;
}
