import { CompressionStatus } from '@tarn-code/core/engine/compression/compressionStatus';
import { Box, Text } from 'ink';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { CompressionRecord } from '../../history/historyItem.ts';
import { ICON } from '../../themes/icons.ts';
import { theme } from '../../themes/semanticColors.ts';
import { StatusSpinner } from '../toolGroups/StatusSpinner.tsx';

export function CompressionMessage({ compression }: { compression: CompressionRecord }): ReactNode {
  const { isPending } = compression;
  return (
    <Box>
      <Box width={2} flexShrink={0}>
        {isPending ? <StatusSpinner /> : <Text color={theme.text.accent}>{ICON.DIAMOND}</Text>}
      </Box>
      <Text
        color={isPending ? theme.text.accent : theme.status.success}
        aria-label={`${t('Model:')} ${getCompressionStatusText(compression)}`}
      >
        {getCompressionStatusText(compression)}
      </Text>
    </Box>
  );
}

/** Both interfaces show this text. */
export function getCompressionStatusText(compression: CompressionRecord): string {
  if (compression.isPending) return t('Compressing chat history');
  const { originalTokenCount = 0, newTokenCount = 0, compressionStatus } = compression;
  switch (compressionStatus) {
    case CompressionStatus.COMPRESSED:
      return t('Chat history compressed from {{original}} to {{new}} tokens.', {
        original: formatCount(originalTokenCount, compression.originalTokenCountIsEstimated),
        new: formatCount(newTokenCount, compression.newTokenCountIsEstimated),
      });
    case CompressionStatus.COMPRESSION_FAILED_INFLATED_TOKEN_COUNT:
      return originalTokenCount < SMALL_HISTORY_TOKENS
        ? t('Compression was not beneficial for this history size.')
        : t(
            'Chat history compression did not reduce size. This may indicate issues with the compression prompt.',
          );
    case CompressionStatus.COMPRESSION_FAILED_TOKEN_COUNT_ERROR:
      return t('Could not compress chat history due to a token counting error.');
    case CompressionStatus.NOOP:
      return t('Nothing to compress.');
    default:
      return '';
  }
}

const SMALL_HISTORY_TOKENS = 50_000;

function formatCount(count: number, isEstimated = false): string {
  return `${isEstimated ? '~' : ''}${count}`;
}
