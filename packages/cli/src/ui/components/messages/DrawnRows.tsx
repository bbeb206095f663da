import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { setTextRows } from '../../renderer/textRows.ts';
import { getColorDepth, reduceColors } from '../../terminal/colorDepth.ts';
import { theme } from '../../themes/semanticColors.ts';
import type { DrawnRow } from './drawDiff.ts';

interface DrawnRowsProps {
  rows: readonly DrawnRow[];
  /** Without it everything is shown. */
  maxHeight?: number;
}

/** Rows that were laid out before. Where not all of them fit, changed ones stay, and the rest is counted. */
export function DrawnRows({
  rows,
  maxHeight = Number.POSITIVE_INFINITY,
}: DrawnRowsProps): ReactNode {
  const room = Math.max(1, Math.floor(maxHeight));
  const visible = rows.length <= room ? rows : keepChanges(rows, Math.max(1, room - 1));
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
          {t('... {{count}} more lines ...', { count: String(hiddenCount) })}
        </Text>
      )}
    </>
  );
}

/** The rows nearest to a change, in their order. Without any change the first ones. */
export function keepChanges(rows: readonly DrawnRow[], count: number): DrawnRow[] {
  const distances = rows.map(() => Number.POSITIVE_INFINITY);
  const measure = (order: Iterable<number>) => {
    let distance = Number.POSITIVE_INFINITY;
    for (const index of order) {
      distance = rows[index]?.background ? 0 : distance + 1;
      distances[index] = Math.min(distances[index] ?? distance, distance);
    }
  };
  measure(rows.keys());
  measure([...rows.keys()].reverse());
  const nearest = [...rows.keys()].sort(
    (a, b) => (distances[a] ?? 0) - (distances[b] ?? 0) || a - b,
  );
  const kept = new Set(nearest.slice(0, count));
  return rows.filter((_, index) => kept.has(index));
}
