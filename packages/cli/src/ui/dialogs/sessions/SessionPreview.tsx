/*
 * Shows the last entries of one session as Markdown. After a short pause the effect loads the
 * session through the source, turns its conversation into history items and reduces these to text;
 * a failed load puts its error message in the same place. The text is stored with the ID it
 * belongs to, and each drawing compares that ID with the current one.
 */
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { truncateText } from '../../../text/truncate.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import { convertToHistoryItems } from '../../history/resumedHistory.ts';
import { MarkdownDisplay } from '../../markdown/MarkdownDisplay.tsx';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import type { SessionSource } from './sessionSource.ts';

interface SessionPreviewProps {
  sessionId: string;
  source: SessionSource;
  width: number;
  height: number;
}

/** How a session ended. */
export function SessionPreview({
  sessionId,
  source,
  width,
  height,
}: SessionPreviewProps): ReactNode {
  const [preview, setPreview] = useState<{ sessionId: string; text: string }>();
  useEffect(() => {
    let isGone = false;
    const show = (text: string) => {
      if (!isGone) setPreview({ sessionId, text });
    };
    // Who walks through the list does not want each session to be read.
    const timer = setTimeout(() => {
      source.loadSession(sessionId).then(
        session =>
          show(session ? describeEnd(convertToHistoryItems(session.conversation, NO_TOOLS)) : ''),
        (error: unknown) => show(getErrorMessage(error)),
      );
    }, PAUSE_MS);
    // Runs before the next session is taken up. It stops a timer that still waits, and mutes a
    // load that is already under way, which goes on but can no longer set the state.
    return () => {
      isGone = true;
      clearTimeout(timer);
    };
  }, [sessionId, source]);

  // Right after a change the state still holds the text of the previous session, which must count
  // as loading. Undefined means loading, an empty string that there is nothing to show.
  const text = preview?.sessionId === sessionId ? preview.text : undefined;
  return (
    <Box flexDirection="column" height={height} overflow="hidden">
      {text ? (
        <MarkdownDisplay text={text} contentWidth={width} availableTerminalHeight={height} />
      ) : (
        <Text color={theme.text.secondary}>
          {truncateText(text === undefined ? t('Loading…') : t('Nothing to show.'), width)}
        </Text>
      )}
    </Box>
  );
}

const PAUSE_MS = 150;
const SHOWN_ENTRIES = 8;

/** Nothing is configured yet when a session is picked. */
const NO_TOOLS: Pick<Config, 'getToolRegistry'> = { getToolRegistry: () => undefined };

function describeEnd(items: readonly HistoryItemContent[]): string {
  // Other kinds of items fall out before the cut, so only shown entries count: of 12 items with 3
  // others, 9 remain and the oldest is dropped.
  return items
    .flatMap(item => {
      if (item.type === 'user') return `**${t('You')}:** ${sanitizeLine(item.text)}`;
      if (item.type === 'vururi') return item.text;
      if (item.type !== 'tool_group') return [];
      return `*${item.tools.map(({ name }) => sanitizeLine(name)).join(', ')}*`;
    })
    .slice(-SHOWN_ENTRIES)
    .join('\n\n');
}
