/*
 * Lays out a unified diff as finished rows for the given width and shows them, or a short note
 * where the diff yields no row. The layout is kept between drawings until the diff, its name, the
 * width or the colours change, and DrawnRows then picks the rows that fit.
 */
import { type ReactNode, useMemo } from 'react';
import { t } from '../../../i18n/translate.ts';
import { useHighlighter } from '../../markdown/missingColors.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { useReportedOverflow } from '../../renderer/OverflowProvider.tsx';
import { theme } from '../../themes/semanticColors.ts';
import { themeManager } from '../../themes/themeManager.ts';
import { DrawnRows } from './DrawnRows.tsx';
import { drawDiff } from './drawDiff.ts';

export interface DiffRendererProps {
  /** A unified diff. */
  diffContent: string;
  filename: string;
  availableTerminalHeight?: number;
  contentWidth: number;
}

export function DiffRenderer({
  diffContent,
  filename,
  availableTerminalHeight,
  contentWidth,
}: DiffRendererProps): ReactNode {
  const activeTheme = themeManager.getActiveTheme();
  const highlighter = useHighlighter();
  // biome-ignore lint/correctness/useExhaustiveDependencies: theme and highlighter colour the rows.
  const rows = useMemo(
    () => drawDiff(diffContent, filename, contentWidth),
    [diffContent, filename, contentWidth, activeTheme, highlighter],
  );
  // Without a height the limit is infinite, so nothing counts as overflow. With a height of 10,
  // ten rows still fit and eleven are reported.
  useReportedOverflow(rows.length > (availableTerminalHeight ?? Number.POSITIVE_INFINITY));
  return (
    <Box flexDirection="column" width={contentWidth}>
      {rows.length === 0 ? (
        <Text color={theme.text.secondary}>{t('No changes.')}</Text>
      ) : (
        <DrawnRows rows={rows} maxHeight={availableTerminalHeight} />
      )}
    </Box>
  );
}
