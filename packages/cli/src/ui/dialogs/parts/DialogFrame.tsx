/*
 * Lays out a dialog from top to bottom: title, body, status and key hints. planDialog first
 * decides from the height what there is room for, and the body is then drawn by a function that
 * gets the rows and columns left to it. The same content goes into a bordered Frame or, where the
 * plan has no border, into a plain column.
 */
import type { ReactNode } from 'react';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { FRAME_COLUMNS, Frame } from '../../components/shared/Frame.tsx';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { type DialogHint, joinHints, planDialog } from './dialogLayout.ts';

export interface DialogStatus {
  text: string;
  isError?: boolean;
}

interface DialogFrameProps {
  title: string;
  width: number;
  /** All rows that the dialog may take. */
  height: number;
  /** What a call has led to, or why it failed. */
  status?: DialogStatus | undefined;
  /**
   * Drawn only if the plan keeps them, while a status is drawn whenever there is one.
   */
  hints?: readonly DialogHint[];
  minBodyRows?: number;
  borderColor?: string;
  /** Draws the content in exactly this room. */
  children: (room: { rows: number; width: number }) => ReactNode;
}

/** Every dialog stands in it, so that it fits the screen and its title stays in sight. */
export function DialogFrame(props: DialogFrameProps): ReactNode {
  const { title, width, height, status, hints = [], minBodyRows, children } = props;
  const { borderColor = theme.border.default } = props;
  // The plan has to know about hints and status beforehand, because their rows are taken from the
  // body. An undefined minBodyRows is left out altogether, not passed on as undefined.
  const plan = planDialog(height, {
    hasHints: hints.length > 0,
    hasStatus: status !== undefined,
    ...(minBodyRows !== undefined && { minBodyRows }),
  });
  // Used twice, below the title and above the hints, so both gaps come and go together.
  const gap = plan.hasGaps ? 1 : 0;
  // The border costs columns only when it is drawn. The width never falls below 1, so the body
  // isn't asked to wrap text to zero or fewer columns.
  const innerWidth = Math.max(1, plan.hasBorder ? width - FRAME_COLUMNS : width);
  const content = (
    <>
      <Box marginBottom={gap}>
        <Text bold wrap="truncate-middle">
          {makeVisibleLine(title)}
        </Text>
      </Box>
      {children({ rows: plan.bodyRows, width: innerWidth })}
      {status && (
        <Text color={status.isError ? theme.status.error : theme.status.success} wrap="truncate">
          {makeVisibleLine(status.text)}
        </Text>
      )}
      {plan.hasHints && (
        <Box marginTop={gap}>
          <Text color={theme.text.secondary} wrap="truncate">
            {joinHints(hints, innerWidth)}
          </Text>
        </Box>
      )}
    </>
  );
  if (plan.hasBorder) {
    return (
      <Frame width={width} borderColor={borderColor}>
        {content}
      </Frame>
    );
  }
  return (
    <Box flexDirection="column" width={width}>
      {content}
    </Box>
  );
}
