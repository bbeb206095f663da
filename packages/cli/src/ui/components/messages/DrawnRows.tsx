import { Box, Text } from 'ink';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { setTextRows } from '../../renderer/textRows.ts';
import { getColorDepth, reduceColors } from '../../terminal/colorDepth.ts';
import { theme } from '../../themes/semanticColors.ts';
import type { DrawnRow } from './drawDiff.ts';

interface DrawnRowsProps {
  rows: readonly DrawnRow[];
  /** Without it everything is shown. */
  maxHeight?: number;
}

/** Rows that were laid out before. What does not fit is counted below them. */
export function DrawnRows({
  rows,
  maxHeight = Number.POSITIVE_INFINITY,
}: DrawnRowsProps): ReactNode {
  const room = Math.max(1, Math.floor(maxHeight));
  const visible = rows.length <= room ? rows : rows.slice(0, Math.max(1, room - 1));
  const hiddenCount = rows.length - visible.length;
  const depth = getColorDepth();
  return (
    <>
      <Box ref={element => setTextRows(element, visible)} flexDirection="column" flexShrink={0}>
        {visible.map(({ text, background }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing but its place.
          <Text key={index} wrap="truncate" {...(background && { backgroundColor: background })}>
            {reduceColors(text, depth) || ' '}
          </Text>
        ))}
      </Box>
      {hiddenCount > 0 && (
        <Text color={theme.text.secondary} wrap="truncate">
          {t('... {{count}} lines below ...', { count: String(hiddenCount) })}
        </Text>
      )}
    </>
  );
}
