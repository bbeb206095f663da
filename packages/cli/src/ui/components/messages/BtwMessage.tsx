/*
 * Shows a side question behind a narrow sign column, and its answer below once there is one. While
 * the answer is awaited, a spinner turns and the question is cut to one line; afterwards a
 * question mark takes the spinner's place and the question may wrap over several lines.
 */
import { sanitizeLine, sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { MarkdownDisplay } from '../../markdown/MarkdownDisplay.tsx';
import { Box, Text } from '../../renderer/elements.ts';
import { markAsDecoration } from '../../renderer/textRows.ts';
import { theme } from '../../themes/semanticColors.ts';
import { StatusSpinner } from '../toolGroups/StatusSpinner.tsx';

interface BtwMessageProps {
  question: string;
  /** Nothing while the model is asked. */
  answer?: string;
  width: number;
}

/** A question beside the conversation. */
export function BtwMessage({ question, answer, width }: BtwMessageProps): ReactNode {
  // Only undefined counts as waiting, so an empty answer already ends the spinner.
  const isPending = answer === undefined;
  return (
    <Box flexDirection="column" paddingTop={1}>
      <Box>
        <Box ref={markAsDecoration} width={SIGN_COLUMNS} flexShrink={0}>
          {isPending ? (
            <StatusSpinner altText={t('Asking')} />
          ) : (
            <Text color={theme.text.accent}>?</Text>
          )}
        </Box>
        {/* What is drawn again and again keeps to one row. */}
        <Text bold wrap={isPending ? 'truncate' : 'wrap'}>
          {`/btw ${isPending ? sanitizeLine(question) : sanitizeMultilineForDisplay(question)}`}
        </Text>
      </Box>
      {!isPending && (
        <Box marginLeft={SIGN_COLUMNS}>
          <MarkdownDisplay text={answer} contentWidth={Math.max(1, width - SIGN_COLUMNS)} />
        </Box>
      )}
    </Box>
  );
}

/**
 * Shared by the sign's box, the answer's indent and the width left for its Markdown, so that they
 * stay aligned: of 80 columns the answer gets 78.
 */
const SIGN_COLUMNS = 2;
