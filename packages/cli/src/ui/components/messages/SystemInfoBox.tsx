/*
 * Draws the system information in a frame, as rows of label and value with a gap before the part
 * about the account.
 */
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import type { SystemInfo } from '../../../diagnostics/systemInfo.ts';
import { t } from '../../../i18n/translate.ts';
import { getSystemInfoFields } from '../../../text/systemInfoFields.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { Frame } from '../shared/Frame.tsx';

interface SystemInfoBoxProps {
  width: number;
  systemInfo: SystemInfo;
}

export function SystemInfoBox({ width, systemInfo }: SystemInfoBoxProps): ReactNode {
  // What follows is about the account and the model, not about the program.
  const firstOfAccount = t('Auth');
  // The gap is found by comparing labels, so it depends on getSystemInfoFields giving exactly this
  // translation. Where no label matches, the rows follow each other without a gap. The labels are
  // keys as well and have to differ from each other.
  return (
    <Frame width={width} borderColor={theme.border.default}>
      <Text bold color={theme.text.accent}>
        {t('Status')}
      </Text>
      {getSystemInfoFields(systemInfo).map(({ label, value }) => (
        <Box key={label} marginTop={label === firstOfAccount ? 1 : 0}>
          <Box width="35%" flexShrink={0}>
            <Text bold color={theme.text.link} wrap="truncate">
              {label}
            </Text>
          </Box>
          <Box flexGrow={1}>
            <Text>{sanitizeLine(value)}</Text>
          </Box>
        </Box>
      ))}
    </Frame>
  );
}
