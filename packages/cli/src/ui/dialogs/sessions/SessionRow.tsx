/*
 * Draws one session of the list in two lines, the title behind a marker and below it the age and
 * the branch. Titles and branch names pass through sanitizeLine first and are then cut to the
 * given width. The row keeps no state; whether it is selected or stands at an edge comes from its
 * caller.
 */
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { fmtDurationShort } from '../../../text/shortDuration.ts';
import { truncateText } from '../../../text/truncate.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import type { SessionEntry } from './sessionSource.ts';

interface SessionRowProps {
  session: SessionEntry;
  isSelected: boolean;
  isFirst: boolean;
  isLast: boolean;
  /** Further sessions are above the first or below the last row. */
  showScrollUp: boolean;
  showScrollDown: boolean;
  maxPromptWidth: number;
}

export function SessionRow(props: SessionRowProps): ReactNode {
  const { session, isSelected, maxPromptWidth } = props;
  const { customTitle, prompt, goalObjective, gitBranch, mtime } = session;
  // An empty title counts as none, which is why this falls through with || and not with ??.
  const title = sanitizeLine(customTitle || prompt || goalObjective || t('(no prompt)'));
  const age = Date.now() - mtime;
  // Days and hours are enough.
  const time = fmtDurationShort(age).split(' ', 2).join(' ');
  // An age below a minute, even a negative one, reads as just now. A missing branch is filtered
  // out later, together with its separator.
  const details = [
    age < 60_000 ? t('just now') : t('{{time}} ago', { time }),
    gitBranch && sanitizeLine(gitBranch),
  ];
  const color = isSelected ? theme.text.accent : theme.text.primary;
  return (
    <Box flexDirection="column" flexShrink={0}>
      <Text color={color}>
        {choosePrefix(props)}
        <Text bold={isSelected}>{truncateText(title, maxPromptWidth)}</Text>
      </Text>
      <Text color={theme.text.secondary}>
        {'  '}
        {truncateText(details.filter(Boolean).join(' · '), maxPromptWidth)}
      </Text>
    </Box>
  );
}

/**
 * Counts the two Text lines of a row, so it has to change with them.
 */
export const SESSION_ROW_HEIGHT = 2;

function choosePrefix(props: SessionRowProps): string {
  // The selection hides an arrow, and up goes before down when one row is both first and last.
  // Each prefix has two characters, which keeps the titles aligned.
  if (props.isSelected) return '❯ ';
  if (props.isFirst && props.showScrollUp) return '▲ ';
  return props.isLast && props.showScrollDown ? '▼ ' : '  ';
}
