/*
 * Draws choices as a title with an optional description, on top of BaseSelectionList. For each
 * item the list is told a number of rows and given the element to draw, and the two must agree or
 * the layout is off. That is why both sides ask hasDescription and gapBelow instead of deciding
 * for themselves.
 */
import type { ReactNode } from 'react';
import {
  BaseSelectionList,
  type SelectionItem,
  type SelectionListProps,
} from '../../components/shared/BaseSelectionList.tsx';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

export interface DescriptiveItem<Value> extends SelectionItem<Value> {
  title: string;
  /** A text, or an element of one row. */
  description?: ReactNode;
}

interface DescriptiveRadioButtonSelectProps<Value>
  extends SelectionListProps<Value, DescriptiveItem<Value>> {
  /** Empty rows between the items. */
  itemGap?: number;
}

/** A short list of choices with a line under each. In a low terminal only the chosen one keeps it. */
export function DescriptiveRadioButtonSelect<Value>({
  itemGap = 0,
  showNumbers = false,
  ...list
}: DescriptiveRadioButtonSelectProps<Value>): ReactNode {
  const last = list.items.at(-1);
  // No gap follows the last item, and none at all is left when the list is short of rows. With a
  // gap of 1, an item with a description takes 3 rows, the last one 2, and in a short list an
  // inactive one takes 1.
  const gapBelow = (item: object, isShort: boolean) => (isShort || item === last ? 0 : itemGap);
  return (
    <BaseSelectionList
      {...list}
      showNumbers={showNumbers}
      getRowCount={(item, { isActive, isShort }) =>
        1 + (hasDescription(item) && (isActive || !isShort) ? 1 : 0) + gapBelow(item, isShort)
      }
      renderItem={(item, { isActive, isShort, titleColor }) => (
        <Box flexDirection="column" marginBottom={gapBelow(item, isShort)}>
          <Text color={titleColor} wrap="truncate">
            {item.title || ' '}
          </Text>
          {hasDescription(item) && (isActive || !isShort) && (
            <Description>{item.description}</Description>
          )}
        </Box>
      )}
    />
  );
}

/**
 * Blank strings count as no description, as do null, undefined and false, so a caller may pass the
 * result of a condition.
 */
function hasDescription({ description }: { description?: ReactNode }): boolean {
  if (typeof description === 'string') return description.trim() !== '';
  return description !== undefined && description !== null && description !== false;
}

function Description({ children }: { children: ReactNode }): ReactNode {
  // Only strings are coloured and cut to one row here. An element is drawn as it comes, though it
  // is still counted as one row.
  if (typeof children !== 'string') return children;
  return (
    <Text color={theme.text.secondary} wrap="truncate">
      {children}
    </Text>
  );
}
