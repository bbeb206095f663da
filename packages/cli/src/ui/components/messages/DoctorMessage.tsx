/*
 * Draws the results of diagnostic checks in a frame: a title, the checks by category, and a
 * summary of them all. Grouping, signs and summary come from helpers of the slash commands, while
 * the layout and the colours are decided here.
 */
import type { ReactNode } from 'react';
import type { DoctorCheck } from '../../../diagnostics/doctorChecks.ts';
import { t } from '../../../i18n/translate.ts';
import {
  CHECK_SIGNS,
  groupChecks,
  summarizeChecks,
} from '../../../slashCommands/shared/resultTexts.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { Frame } from '../shared/Frame.tsx';

interface DoctorMessageProps {
  checks: readonly DoctorCheck[];
  width: number;
}

export function DoctorMessage({ checks, width }: DoctorMessageProps): ReactNode {
  // Looked up by the status of a check, as CHECK_SIGNS is, so sign and colour follow the same
  // value. Built at each drawing, so the colours are those the theme has then.
  const colors = {
    pass: theme.status.success,
    warn: theme.status.warning,
    fail: theme.status.error,
  };
  // Categories and names serve as keys, so a name has to be unique within its category. The sign
  // column is three cells wide and does not shrink. A detail starts at cell five, two further in
  // than the name above it.
  return (
    <Frame width={width} borderColor={theme.border.default}>
      <Text bold color={theme.text.accent}>
        {t('Doctor Report')}
      </Text>
      {groupChecks(checks).map(({ category, checks: ofCategory }) => (
        <Box key={category} flexDirection="column" marginTop={1}>
          <Text bold>{category}</Text>
          {ofCategory.map(({ name, status, message, detail }) => (
            <Box key={name} flexDirection="column">
              <Box>
                <Box width={3} flexShrink={0}>
                  <Text color={colors[status]}> {CHECK_SIGNS[status]}</Text>
                </Box>
                <Text>{`${makeVisibleLine(name)}: ${makeVisibleLine(message)}`}</Text>
              </Box>
              {detail && (
                <Box marginLeft={5}>
                  <Text color={theme.text.secondary}>{`-> ${makeVisibleLine(detail)}`}</Text>
                </Box>
              )}
            </Box>
          ))}
        </Box>
      ))}
      <Box marginTop={1}>
        <Text>{summarizeChecks(checks)}</Text>
      </Box>
    </Frame>
  );
}
