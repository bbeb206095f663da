import { Children, type ReactNode, useId, useMemo } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { useReportedOverflow } from '../../renderer/OverflowProvider.tsx';
import { setTextRows } from '../../renderer/textRows.ts';
import { layoutElementAsTextRows, type StyledSegment } from '../../renderer/wrappedLines.ts';
import { theme } from '../../themes/semanticColors.ts';

interface MaxSizedBoxProps {
  /** Texts, or rows of texts; each begins on a line of its own. */
  children: ReactNode;
  maxWidth: number;
  /** No limit if not given. */
  maxHeight?: number;
  /** Which end is left out. */
  overflowDirection?: 'top' | 'bottom';
  /** What was left out before, at the same end. */
  additionalHiddenLinesCount?: number;
  /** Whether the interface offers to show more because of this box. */
  registerOverflow?: boolean;
}

/** Wraps its texts itself, so that it knows how many lines there are and shows no more than fit. */
export function MaxSizedBox({
  children,
  maxWidth,
  maxHeight,
  overflowDirection = 'top',
  additionalHiddenLinesCount = 0,
  registerOverflow = true,
}: MaxSizedBoxProps): ReactNode {
  const id = useId();
  const lines = useMemo(
    () =>
      Children.toArray(children).flatMap((row, index) =>
        layoutElementAsTextRows(row, maxWidth, `${id}-${index}`),
      ),
    [children, maxWidth, id],
  );
  const { visible, hiddenCount } = cut(
    lines,
    maxHeight,
    overflowDirection,
    additionalHiddenLinesCount,
  );
  useReportedOverflow(registerOverflow && hiddenCount > 0);

  const notice = hiddenCount > 0 && (
    <Text color={theme.text.secondary} wrap="truncate">
      {getNotice(hiddenCount, overflowDirection)}
    </Text>
  );
  return (
    <Box flexDirection="column" width={maxWidth} flexShrink={0}>
      {overflowDirection === 'top' && notice}
      <Box ref={element => setTextRows(element, visible)} flexDirection="column" flexShrink={0}>
        {visible.map(({ segments }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing but its place.
          <StyledLine key={index} segments={segments} />
        ))}
      </Box>
      {overflowDirection === 'bottom' && notice}
    </Box>
  );
}

export function StyledLine({ segments }: { segments: readonly StyledSegment[] }): ReactNode {
  return (
    <Text wrap="truncate">
      {segments.length === 0 || segments.every(({ text }) => text === '')
        ? ' '
        : segments.map(({ text, props: { selectable: _, ...style } }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a piece has nothing but its place.
            <Text key={index} {...style}>
              {text}
            </Text>
          ))}
    </Text>
  );
}

function cut<Line>(
  lines: readonly Line[],
  maxHeight: number | undefined,
  direction: 'top' | 'bottom',
  hiddenBefore: number,
): { visible: readonly Line[]; hiddenCount: number } {
  if (maxHeight === undefined) return { visible: lines, hiddenCount: hiddenBefore };
  const room = Math.max(1, Math.floor(maxHeight));
  if (hiddenBefore === 0 && lines.length <= room) return { visible: lines, hiddenCount: 0 };
  // The notice takes a row, but never the only one.
  const kept = Math.max(1, room - 1);
  const visible = direction === 'top' ? lines.slice(-kept) : lines.slice(0, kept);
  return { visible, hiddenCount: hiddenBefore + lines.length - visible.length };
}

export function describeLinesAbove(count: number): string {
  return count === 1
    ? t('... 1 line above ...')
    : t('... {{count}} lines above ...', { count: String(count) });
}

function getNotice(count: number, direction: 'top' | 'bottom'): string {
  const params = { count: String(count) };
  if (direction === 'top') return describeLinesAbove(count);
  return count === 1 ? t('... 1 line below ...') : t('... {{count}} lines below ...', params);
}
