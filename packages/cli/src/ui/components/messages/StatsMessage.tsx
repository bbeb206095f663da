/*
 * Draws the figures of a session in a frame: titled sections of labels and values first, then the
 * lines about generation. Both parts are worked out by helpers from the same metrics and are only
 * laid out here.
 */
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import type { ReactNode } from 'react';
import { getSessionFigures } from '../../../slashCommands/shared/sessionFigures.ts';
import { formatGenerationMetrics } from '../../../slashCommands/shared/usageReports.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { Frame } from '../shared/Frame.tsx';

interface StatsMessageProps {
  durationMs: number;
  metrics: SessionMetrics;
  width: number;
}

/** What the session has done so far. */
export function StatsMessage({ durationMs, metrics, width }: StatsMessageProps): ReactNode {
  // Each section but the first has a blank row above it. Labels take 35% of the width and are cut
  // there. Titles are keys, and so are labels within their section, so neither may come twice. The
  // second of the generation lines is the bold one, which ties this code to their order, and an
  // empty line becomes a blank so that it still has something to draw.
  return (
    <Frame width={width} borderColor={theme.border.default}>
      {getSessionFigures(durationMs, metrics).map(({ title, rows }, index) => (
        <Box key={title} flexDirection="column" marginTop={index > 0 ? 1 : 0}>
          <Text bold color={theme.text.accent}>
            {title}
          </Text>
          {rows.map(({ label, value }) => (
            <Box key={label}>
              <Box width="35%" flexShrink={0}>
                <Text color={theme.text.link} wrap="truncate">
                  {makeVisibleLine(label)}
                </Text>
              </Box>
              <Box flexGrow={1}>
                <Text>{value}</Text>
              </Box>
            </Box>
          ))}
        </Box>
      ))}
      {formatGenerationMetrics(metrics.generation).map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing but its place.
        <Text key={index} wrap="truncate" bold={index === 1}>
          {makeVisibleLine(line) || ' '}
        </Text>
      ))}
    </Frame>
  );
}
