/*
 * Shows the state of a compression in one row, a spinner while it is pending and a diamond
 * afterwards, with the text from projectCompression beside it.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { projectCompression } from '../../../slashCommands/shared/resultTexts.ts';
import type { CompressionRecord } from '../../history/historyItem.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { ICON } from '../../themes/icons.ts';
import { theme } from '../../themes/semanticColors.ts';
import { StatusSpinner } from '../toolGroups/StatusSpinner.tsx';

export function CompressionMessage({ compression }: { compression: CompressionRecord }): ReactNode {
  // Picks both sign and colour; the text gets the whole record, and the label repeats it behind a
  // translated prefix.
  const { isPending } = compression;
  return (
    <Box>
      <Box width={2} flexShrink={0}>
        {isPending ? <StatusSpinner /> : <Text color={theme.text.accent}>{ICON.DIAMOND}</Text>}
      </Box>
      <Text
        color={isPending ? theme.text.accent : theme.status.success}
        aria-label={`${t('Model:')} ${projectCompression(compression)}`}
      >
        {projectCompression(compression)}
      </Text>
    </Box>
  );
}
