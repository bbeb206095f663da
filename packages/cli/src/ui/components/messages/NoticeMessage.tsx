import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { Box, Text } from 'ink';
import type { ReactNode } from 'react';
import { markAsDecoration } from '../../renderer/textRows.ts';

interface NoticeMessageProps {
  /** One character that tells the kind of the entry. */
  sign: string;
  text: string;
  color?: string;
  isDim?: boolean;
  isBold?: boolean;
  /** Names between double asterisks stand out. */
  marksNames?: boolean;
  children?: ReactNode;
}

/** An entry of plain text behind its sign. */
export function NoticeMessage({
  sign,
  text,
  color,
  isDim = false,
  isBold = false,
  marksNames = false,
  children,
}: NoticeMessageProps): ReactNode {
  const shown = sanitizeMultilineForDisplay(text);
  const look = { dimColor: isDim, bold: isBold, ...(color && { color }) };
  return (
    <Box>
      <Box ref={markAsDecoration} width={2} flexShrink={0}>
        <Text {...look}>{sign}</Text>
      </Box>
      <Box flexDirection="column" flexGrow={1}>
        <Text {...look}>{marksNames ? markNames(shown) : shown}</Text>
        {children}
      </Box>
    </Box>
  );
}

function markNames(text: string): ReactNode {
  return text.split(/\*\*([\w-]+)\*\*/).map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: a name may come twice.
      <Text key={index} bold dimColor={false}>
        {part}
      </Text>
    ),
  );
}
