/*
 * Draws the conversation with the shared scrolling history and gives it a table of rows that
 * differ for user messages, thoughts and recaps.
 */
import type { ReactNode } from 'react';
import type { DisplayTable } from '../../components/history/HistoryItemDisplay.tsx';
import {
  ScrollingHistory,
  type ScrollingHistoryProps,
} from '../../components/history/ScrollingHistory.tsx';
import { Box } from '../../renderer/elements.ts';
import { RecapRow, ThinkingRow, UserRow } from './rows/MessageRows.tsx';

/** The whole conversation. What has no row of its own here looks as in the first interface. */
export function NativeTuiTranscriptView(props: ScrollingHistoryProps): ReactNode {
  // `displays` comes after the spread, so this table wins over one in the props.
  return <ScrollingHistory {...props} displays={ROWS} />;
}

const ROWS: Partial<DisplayTable> = {
  // Only an explicit false makes a shell row: "!ls" with `sentToModel` undefined stays an ordinary
  // message.
  user: ({ text, sentToModel }, { isFirst = false }) => (
    <Box paddingTop={isFirst ? 0 : 1}>
      <UserRow text={text} isShell={sentToModel === false && text.startsWith('!')} />
    </Box>
  ),
  vururi_thought: (item, view) => <ThinkingRow {...item} isContinued={false} view={view} />,
  vururi_thought_content: (item, view) => <ThinkingRow {...item} isContinued view={view} />,
  away_recap: item => <RecapRow {...item} />,
};
