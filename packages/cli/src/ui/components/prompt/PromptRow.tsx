import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import type { ReactNode } from 'react';
import { cpLen, cpSlice } from '../../../text/textWidth.ts';
import { buildSegmentsForVisualSlice, type HighlightToken } from '../../prompt/highlighting.ts';
import { Text } from '../../renderer/elements.ts';
import { showTabs } from '../../textBuffer/visualLayout.ts';
import { theme } from '../../themes/semanticColors.ts';
import { getSoftwareCursorBackground } from '../shared/softwareCursor.ts';

interface PromptRowProps {
  /** Of the whole line. */
  tokens: readonly HighlightToken[];
  /** The part of the line that is this row. */
  start: number;
  length: number;
  /** In the row; nothing when the cursor is elsewhere or hidden. */
  cursorCol: number | undefined;
}

/** The text is cut into rows already, so the toolkit must not wrap. */
export function PromptRow({ tokens, start, length, cursorCol }: PromptRowProps): ReactNode {
  if (length === 0 && cursorCol === undefined) return <Text> </Text>;
  const draw = (from: number, to: number) =>
    buildSegmentsForVisualSlice(tokens, start + from, start + to).map(({ text, type }, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a row have no other name.
      <Text key={`${from}-${index}`} color={getColor(type)}>
        {showTabs(text)}
      </Text>
    ));
  if (cursorCol === undefined) return <Text wrap="truncate">{draw(0, length)}</Text>;
  const line = tokens.map(({ text }) => text).join('');
  // An emoji of several code points would fall apart under the cursor.
  const [under] = splitGraphemes(cpSlice(line, start + cursorCol, start + length));
  return (
    <Text wrap="truncate">
      {draw(0, Math.min(cursorCol, length))}
      <Text backgroundColor={getSoftwareCursorBackground()}>{showTabs(under ?? ' ')}</Text>
      {under === undefined ? '\u200b' : draw(cursorCol + cpLen(under), length)}
    </Text>
  );
}

function getColor(type: HighlightToken['type']): string | undefined {
  if (type === 'command') return theme.text.accent;
  return type === 'file' ? theme.text.link : theme.text.primary;
}
