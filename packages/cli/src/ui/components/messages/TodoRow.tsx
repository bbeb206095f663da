/*
 * Draws one task as a single row, with an icon and a look that follow its status and an optional
 * remark behind it.
 */
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { Text } from '../../renderer/elements.ts';
import { ICON } from '../../themes/icons.ts';
import { theme } from '../../themes/semanticColors.ts';

interface TodoRowProps {
  content: string;
  status: string;
  remark?: string;
}

export function TodoRow({ content, status, remark = '' }: TodoRowProps): ReactNode {
  // The status is a plain string, so an unknown one is possible. It gets the empty circle, the
  // same as a pending task.
  const icon = TODO_ICONS[status] ?? ICON.CIRCLE_EMPTY;
  const isActive = status === 'in_progress';
  return (
    <Text
      wrap="truncate"
      color={isActive ? theme.text.accent : theme.text.secondary}
      strikethrough={status === 'completed'}
    >
      {`${icon} ${sanitizeLine(content)}`}
      {remark && <Text color={theme.text.secondary}>{`  ${remark}`}</Text>}
    </Text>
  );
}

const TODO_ICONS: Readonly<Record<string, string>> = {
  pending: ICON.CIRCLE_EMPTY,
  in_progress: ICON.CIRCLE_LEFT_HALF,
  completed: ICON.CIRCLE_FILLED,
};
