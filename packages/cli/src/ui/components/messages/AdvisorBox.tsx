/*
 * Frames an answer in Markdown under a heading that names the command and the model, with the
 * model's name passed through makeVisibleLine first.
 */
import type { ReactNode } from 'react';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { MarkdownDisplay } from '../../markdown/MarkdownDisplay.tsx';
import { Box, Text } from '../../renderer/elements.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { Colors } from '../../themes/semanticColors.ts';
import { Frame } from '../shared/Frame.tsx';

interface AdvisorBoxProps {
  /** Markdown. */
  text: string;
  /** The one that has answered. */
  model: string;
  /** That of the terminal if not given. */
  containerWidth?: number;
}

/** A second opinion on the work. */
export function AdvisorBox({ text, model, containerWidth }: AdvisorBoxProps): ReactNode {
  const { columns } = useTerminalSize();
  // Only a missing width falls back to the terminal's; a given 0 is kept.
  const width = containerWidth ?? columns;
  const color = Colors.AccentCyan;
  // Without a colour the property is left out altogether, as with the frame's border below.
  const look = color ? { color } : {};
  return (
    <Frame width={width} {...(color && { borderColor: color })}>
      <Text {...look}>
        <Text bold>/advisor</Text>
        {` · ${makeVisibleLine(model)}`}
      </Text>
      <Box marginTop={1}>
        <MarkdownDisplay
          text={text}
          contentWidth={Math.max(MIN_CONTENT_COLUMNS, width - ADVISOR_SELF_CHROME)}
        />
      </Box>
    </Frame>
  );
}

/** Borders and padding. */
const ADVISOR_SELF_CHROME = 4;
/**
 * Keeps the Markdown's width positive in a narrow frame: at width 5, 5 - 4 would leave 1, so 2 is
 * passed.
 */
const MIN_CONTENT_COLUMNS = 2;
