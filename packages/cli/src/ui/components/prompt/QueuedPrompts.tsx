/*
 * Shows what has been submitted but not yet sent: at most three rows, each flattened to one line
 * and cut to the width, with a hint below them. The hint depends on whether the submissions are
 * held back or go out by themselves, and the same line counts those that have no row. With nothing
 * waiting it draws nothing at all.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { truncateToWidth } from '../../../text/textWidth.ts';
import type { QueuedSubmission } from '../../prompt/promptQueue.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { cleanText } from '../../textBuffer/textBufferReducer.ts';
import { theme } from '../../themes/semanticColors.ts';

const MAX_SHOWN = 3;

interface QueuedPromptsProps {
  submissions: readonly QueuedSubmission[];
  /** After a cancel they don't go out by themselves. */
  areHeld: boolean;
  width: number;
}

/** What waits for the model, one row each. */
export function QueuedPrompts({ submissions, areHeld, width }: QueuedPromptsProps): ReactNode {
  if (submissions.length === 0) return null;
  // Zero or less while all of them have a row, and then no count is drawn. With five waiting it is
  // 2.
  const hiddenCount = submissions.length - MAX_SHOWN;
  const hint = areHeld
    ? t('Held back. Enter sends it, Up takes it back.')
    : t('Waiting. Up on an empty input takes it back.');
  return (
    <Box flexDirection="column">
      {submissions.slice(0, MAX_SHOWN).map(({ key, kind, text, submittedPrompt = text }) => (
        <Text key={key} color={theme.text.secondary} wrap="truncate">
          {truncateToWidth(
            `  ${kind === 'shell' ? '!' : ''}${cleanText(submittedPrompt).replace(/\s+/g, ' ')}`,
            width,
          )}
        </Text>
      ))}
      <Text color={theme.text.secondary} wrap="truncate">
        {hiddenCount > 0 && `  ${t('... and {{count}} more.', { count: String(hiddenCount) })} `}
        {`  ${hint}`}
      </Text>
    </Box>
  );
}
