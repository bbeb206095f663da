/*
 * Draws the list of completions below an optional row of category tabs. A window around the active
 * row is taken from all suggestions first, and the width of the label column is then measured on
 * the rows in that window alone, so that their descriptions line up. SuggestionRow cuts and pads
 * each label to that column and gives the description what is left. Labels and descriptions go
 * through sanitizeLine before they are measured or drawn.
 */
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useRef } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  MAX_SUGGESTIONS_TO_SHOW,
  type Suggestion,
  type SuggestionCategory,
  suggestionWindow,
} from '../../../mentions/suggestion.ts';
import { ellipsizeMiddle } from '../../../text/ellipsis.ts';
import { getCachedStringWidth, truncateToWidth } from '../../../text/textWidth.ts';
import { Box, type DOMElement, Text } from '../../renderer/elements.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { theme } from '../../themes/semanticColors.ts';
import { CompletionCategoryMouseController } from './CompletionCategoryMouseController.tsx';

interface SuggestionsDisplayProps {
  suggestions: readonly Suggestion[];
  /**
   * Counts in the whole list, not in the window. With -1 no row is marked, and the count below the
   * rows still begins at 1.
   */
  activeIndex: number;
  isLoading: boolean;
  /** The user searches, and waits for an answer also when there is nothing to show. */
  isSearch?: boolean;
  width: number;
  categories?: readonly SuggestionCategory[];
  activeCategory?: SuggestionCategory | undefined;
  /** Only given where the mouse can be used. */
  onSelectCategory?: ((index: number) => void) | undefined;
}

/** The rows that can be written into the prompt. */
export function SuggestionsDisplay({
  suggestions,
  activeIndex,
  isLoading,
  isSearch = false,
  width,
  categories = [],
  activeCategory,
  onSelectCategory,
}: SuggestionsDisplayProps): ReactNode {
  // The hooks stand before the early returns, because React needs the same hooks in the same order
  // on every drawing.
  const container = useRef<DOMElement>(null);
  const tabs = useRef<Array<DOMElement | null>>([]);
  const { rows } = useTerminalSize();
  if (isLoading) return <Text color={theme.text.secondary}>{t('Loading suggestions...')}</Text>;
  if (suggestions.length === 0) {
    return isSearch && <Text color={theme.text.secondary}>{t('Nothing fits the search.')}</Text>;
  }
  // A terminal of 20 rows leaves 12 for suggestions, or fewer if the general limit is lower. One
  // of 6 rows would leave -2, so at least one row is asked for.
  const { visible, startIndex, hasMoreAbove, hasMoreBelow } = suggestionWindow(
    suggestions,
    activeIndex,
    Math.max(1, Math.min(MAX_SUGGESTIONS_TO_SHOW, rows - ROWS_AROUND)),
  );
  // Only rows in the window count, so the label column may change its width while the user
  // scrolls.
  const hasDetails = visible.some(row => row.sourceBadge || row.description);
  // Math.max of nothing is -Infinity, so this relies on a window with at least one row. The early
  // return for an empty list has to stay above it.
  const getWidest = (getText: (row: Suggestion) => string) =>
    Math.max(...visible.map(row => getCachedStringWidth(getText(row))));
  // A long list of arguments must not take the room of all descriptions, a name may.
  const labelWidth = hasDetails
    ? Math.max(
        Math.min(getWidest(getLabel), Math.floor(width * MAX_HINT_SHARE)),
        Math.min(getWidest(getName), Math.floor(width * MAX_LABEL_SHARE)),
      )
    : Math.min(getWidest(getLabel), width - MARK_WIDTH);
  return (
    <Box ref={container} flexDirection="column" width={width}>
      {categories.length > 1 && (
        <Box>
          {onSelectCategory && (
            <CompletionCategoryMouseController
              containerRef={container}
              categoryRefs={tabs}
              categories={categories}
              onSelectCategory={onSelectCategory}
            />
          )}
          {categories.map((category, index) => (
            <Box
              key={category}
              flexShrink={0}
              paddingLeft={2}
              ref={tab => {
                // React passes null when a tab goes away, so whoever reads the list must expect
                // empty places.
                tabs.current[index] = tab;
              }}
            >
              <Text color={theme.text.secondary} bold={category === activeCategory}>
                {getCategoryName(category)}
              </Text>
            </Box>
          ))}
        </Box>
      )}
      {visible.map((row, index) => (
        <SuggestionRow
          // biome-ignore lint/suspicious/noArrayIndexKey: two commands may have the same value.
          key={`${row.value}-${startIndex + index}`}
          row={row}
          isActive={startIndex + index === activeIndex}
          labelWidth={labelWidth}
          width={width}
        />
      ))}
      {(hasMoreAbove || hasMoreBelow) && (
        <Text color={theme.text.secondary}>
          {`  ${hasMoreAbove ? '▲' : ' '}${hasMoreBelow ? '▼' : ' '} ${Math.max(1, activeIndex + 1)}/${suggestions.length}`}
        </Text>
      )}
    </Box>
  );
}

interface SuggestionRowProps {
  row: Suggestion;
  isActive: boolean;
  labelWidth: number;
  width: number;
}

function SuggestionRow({ row, isActive, labelWidth, width }: SuggestionRowProps): ReactNode {
  const color = isActive ? theme.text.accent : theme.text.secondary;
  // The name of a file stands at the end of its path.
  const cut = row.category === 'file' ? ellipsizeMiddle : truncateToWidth;
  // The label is cleaned before it is cut, so the cut works on the text that is drawn.
  const label = cut(getLabel(row), labelWidth);
  // Measured again after the cut, in terminal columns and not in characters. The lower limit
  // matters because repeat throws on a negative count.
  const padding = ' '.repeat(Math.max(0, labelWidth - getCachedStringWidth(label)));
  const badge = row.sourceBadge ? `[${row.sourceBadge}] ` : '';
  const description = badge + sanitizeLine(row.description ?? '');
  // The last 2 are the blanks between label and description. A width of 80 with a label column of
  // 24 leaves 52; where nothing is left, the blanks go too.
  const rest = truncateToWidth(description, Math.max(0, width - labelWidth - MARK_WIDTH - 2));
  return (
    <Text color={color} wrap="truncate">
      {isActive ? '❯ ' : '  '}
      <Text bold={isActive}>{label}</Text>
      {padding}
      {rest && `  ${rest}`}
    </Text>
  );
}

/**
 * Both shares apply only if a visible row has a badge or a description. At a width of 100, names
 * up to 20 wide whose arguments make them 50 get a column of 30, while a name 70 wide gets 60.
 */
const MAX_LABEL_SHARE = 0.6;
const MAX_HINT_SHARE = 0.3;
/** Of the prompt with its frame, the tabs, the count and the status line: they stay in sight. */
const ROWS_AROUND = 8;
/** Of what stands before each row. */
const MARK_WIDTH = 2;

/**
 * Used both to measure the column and to draw the row; if the two took different texts, the
 * descriptions would no longer line up.
 */
function getLabel({ label, argumentHint }: Suggestion): string {
  return getName({ label: argumentHint ? `${label} ${argumentHint}` : label });
}

/** File names and titles come from anywhere. */
function getName({ label }: Pick<Suggestion, 'label'>): string {
  return sanitizeLine(label);
}

/**
 * There is no default on purpose of the type check: under strict null checks, a category without a
 * case here does not compile.
 */
export function getCategoryName(category: SuggestionCategory): string {
  switch (category) {
    case 'file':
      return t('Files');
    case 'session':
      return t('Sessions');
    case 'extension':
      return t('Extensions');
    case 'mcp':
      return t('MCP servers');
  }
}
