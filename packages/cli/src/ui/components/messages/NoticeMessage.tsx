import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { createContext, type ReactNode, useContext, useMemo } from 'react';
import { type TextRow, wrapRows } from '../../markdown/wrapText.ts';
import { Box, Text, type TextProps } from '../../renderer/elements.ts';
import { markAsDecoration, setTextRows } from '../../renderer/textRows.ts';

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
  // Some texts bring their sign along, for where no entry is drawn.
  const plain = text.startsWith(`${sign} `) ? text.slice(sign.length + 1) : text;
  const shown = sanitizeMultilineForDisplay(plain);
  const look = { dimColor: isDim, bold: isBold, ...(color && { color }) };
  return (
    <Box>
      <Box ref={markAsDecoration} width={SIGN_COLUMNS} flexShrink={0}>
        <Text {...look}>{sign}</Text>
      </Box>
      <Box flexDirection="column" flexGrow={1}>
        {marksNames ? (
          <Text {...look}>{markNames(shown)}</Text>
        ) : (
          <WrappedText text={shown} look={look} />
        )}
        {children}
      </Box>
    </Box>
  );
}

const SIGN_COLUMNS = 2;

/** How wide the entry is that is being drawn. */
export const EntryWidth = createContext(Number.POSITIVE_INFINITY);

/** Left to the toolkit, a blank behind a full row would begin the next one. */
function WrappedText({ text, look }: { text: string; look: TextProps }): ReactNode {
  const width = useContext(EntryWidth) - SIGN_COLUMNS;
  const rows = useMemo(
    () => (Number.isFinite(width) ? wrapIndented(text, Math.max(1, width)) : undefined),
    [text, width],
  );
  if (!rows) return <Text {...look}>{text}</Text>;
  return (
    <Box ref={element => setTextRows(element, rows)}>
      <Text {...look}>{rows.map(row => row.text).join('\n')}</Text>
    </Box>
  );
}

/** What belongs to an indented line stands below it. */
function wrapIndented(text: string, width: number): TextRow[] {
  return text
    .trimEnd()
    .split('\n')
    .flatMap(line => {
      const indent = /^ */.exec(line)?.[0] ?? '';
      if (indent.length === 0 || indent.length > width / 2) {
        return wrapRows(line, width, { hard: true });
      }
      const rows = wrapRows(line.slice(indent.length), width - indent.length, { hard: true });
      return rows.map((row, index) => ({
        ...row,
        text: indent + row.text,
        ...(index > 0 && { lead: indent.length }),
      }));
    });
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
