import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { Box, Text } from 'ink';
import type { ReactNode } from 'react';
import { formatApprovalModeName } from '../../../slashCommands/settings/approvalModeTexts.ts';
import { stringWidth, truncateToWidth } from '../../../text/textWidth.ts';
import { getApprovalModeIndicatorColor } from '../../prompt/approvalModeStyle.ts';
import { theme } from '../../themes/semanticColors.ts';

interface FooterProps {
  approvalMode: string;
  folder: string;
  branch: string | undefined;
  model: string;
  width: number;
  /** Nothing while vim mode is off. */
  vimMode?: string | undefined;
  /** Said in the place of everything else, such as how to end the session. */
  notice?: string | undefined;
  /** In a line of its own. */
  remark?: string;
}

/** One line below the prompt. */
export function Footer({
  approvalMode,
  folder,
  branch,
  model,
  width,
  vimMode,
  notice,
  remark,
}: FooterProps): ReactNode {
  if (notice) {
    return (
      <Text color={theme.status.warning} wrap="truncate">
        {notice}
      </Text>
    );
  }
  const place = [sanitizeLine(tildeifyPath(folder)), branch && sanitizeLine(branch)];
  const facts = [...place, sanitizeLine(model)].filter(Boolean).join(' · ');
  const vimLabel = vimMode ? `  ${vimMode}` : '';
  const modeName = formatApprovalModeName(approvalMode);
  const room = width - stringWidth(modeName + vimLabel) - GAP;
  return (
    <>
      <Box width={width} justifyContent="space-between">
        <Text color={getApprovalModeIndicatorColor(approvalMode)}>
          {modeName}
          <Text color={theme.text.secondary}>{vimLabel}</Text>
        </Text>
        <Text color={theme.text.secondary}>{truncateToWidth(facts, room)}</Text>
      </Box>
      {remark && (
        <Text color={theme.text.secondary} wrap="truncate">
          {remark}
        </Text>
      )}
    </>
  );
}

const GAP = 2;
