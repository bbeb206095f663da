/*
 * A selection list whose items are a single line of text. Keys, mouse and scrolling are left to
 * BaseSelectionList; only the look of an item is decided here.
 */
import type { ReactNode } from 'react';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import {
  BaseSelectionList,
  type SelectionItem,
  type SelectionListProps,
} from './BaseSelectionList.tsx';

export interface RadioItem<Value> extends SelectionItem<Value> {
  label: string;
  /** Given for themes: both are shown in place of the label. */
  themeNameDisplay?: string;
  themeTypeDisplay?: string;
}

/**
 * No getRowCount is passed on, so each item counts as one row. The truncated text keeps to that,
 * where a wrapped one would not.
 */
export function RadioButtonSelect<Value>(
  props: SelectionListProps<Value, RadioItem<Value>>,
): ReactNode {
  return (
    <BaseSelectionList
      {...props}
      renderItem={({ label, themeNameDisplay, themeTypeDisplay }, { titleColor }) => (
        <Text color={titleColor} wrap="truncate">
          {themeNameDisplay && themeTypeDisplay ? (
            <>
              {themeNameDisplay} <Text color={theme.text.secondary}>{themeTypeDisplay}</Text>
            </>
          ) : (
            label
          )}
        </Text>
      )}
    />
  );
}
