/*
 * Draws a framed report on the context window: a headline, a bar, and the rows that
 * renderContextRows makes of the same usage. Bar and rows share one column count, so they fit the
 * frame together. A row that is neither empty nor indented is set in bold, as a heading.
 */
import { ROW_WIDTH } from '@tarn-code/core/memory/contextFiles/usageRows';
import type { ReactNode } from 'react';
import type { ContextUsage } from '../../../slashCommands/shared/contextData.ts';
import {
  describeContextUse,
  renderContextRows,
} from '../../../slashCommands/shared/resultTexts.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { FRAME_COLUMNS, Frame } from '../shared/Frame.tsx';
import { ContextUsageBar } from './ContextUsageBar.tsx';

interface ContextUsageMessageProps {
  usage: ContextUsage;
  width: number;
}

export function ContextUsageMessage({ usage, width }: ContextUsageMessageProps): ReactNode {
  // The frame's own columns come off first, ROW_WIDTH caps the rest, and at least 1 remains in a
  // very narrow terminal.
  const columns = Math.max(1, Math.min(ROW_WIDTH, width - FRAME_COLUMNS));
  // In percent: 50000 of 200000 tokens give 25. Results above 100 are capped by divideBar.
  const share = (tokens: number) => (tokens / usage.window_size_tokens) * 100;
  return (
    <Frame width={width} borderColor={theme.border.default}>
      <Text bold color={theme.text.accent}>
        {makeVisibleLine(describeContextUse(usage))}
      </Text>
      <ContextUsageBar
        usedPercentage={share(usage.used_tokens)}
        bufferPercentage={share(usage.compaction_reserve_tokens)}
        width={columns}
      />
      <Text> </Text>
      {renderContextRows(usage, columns).map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing but its place.
        <Text key={index} wrap="truncate" bold={row !== '' && !row.startsWith(' ')}>
          {row === '' ? ' ' : makeVisibleLine(row)}
        </Text>
      ))}
    </Frame>
  );
}
