/*
 * Draws a label with a colon and its value side by side, with the values of several rows lined up.
 */
import type { ReactNode } from 'react';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

/** One fact about what is chosen. */
export function DetailRow({ label, value }: { label: string; value: ReactNode }): ReactNode {
  return (
    <Box>
      <Box minWidth={LABEL_COLUMNS} flexShrink={0}>
        <Text color={theme.text.secondary}>{label}:</Text>
      </Box>
      <Box flexGrow={1}>
        <Text>{value}</Text>
      </Box>
    </Box>
  );
}

/**
 * A minimum that includes the colon: "Context window:" takes 15 and leaves one blank. A longer
 * label pushes its value to the right.
 */
const LABEL_COLUMNS = 16;
