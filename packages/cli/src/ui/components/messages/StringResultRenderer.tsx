import {
  countOriginalLines,
  findShorteningMark,
} from '@tarn-code/core/sessions/recording/compactDisplay';
import { cutTextStart } from '@tarn-code/core/utils/text/formatters';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useMemo } from 'react';
import { expandTabs } from '../../../text/textWidth.ts';
import { MarkdownDisplay } from '../../markdown/MarkdownDisplay.tsx';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { MaxSizedBox } from '../shared/MaxSizedBox.tsx';
import { type SlicedText, sliceTextForMaxHeight } from '../shared/sliceText.ts';

/** More than that nobody reads on a screen, and all of it would have to be laid out. */
export const MAXIMUM_RESULT_DISPLAY_CHARACTERS = 100_000;

interface StringResultRendererProps {
  data: string;
  renderAsMarkdown?: boolean;
  availableHeight?: number;
  childWidth: number;
  registerOverflow?: boolean;
  isQuiet?: boolean;
}

/** A text of a tool. Of a long one the end is shown, where outcomes and errors stand. */
export function StringResultRenderer({
  data,
  renderAsMarkdown = false,
  availableHeight,
  childWidth,
  registerOverflow = true,
  isQuiet = false,
}: StringResultRendererProps): ReactNode {
  const shown = cutResult(data);
  const sliced = useMemo(() => {
    const text = expandTabs(sanitizeTerminalText(keepLastRewrites(shown))).trimEnd();
    const slice = sliceTextForMaxHeight(text, availableHeight, childWidth);
    return { text: slice.text, hiddenLinesCount: countHiddenLines(data, slice) };
  }, [data, shown, availableHeight, childWidth]);
  if (renderAsMarkdown) {
    return (
      <MarkdownDisplay
        text={shown}
        contentWidth={childWidth}
        {...(availableHeight !== undefined && { availableTerminalHeight: availableHeight })}
      />
    );
  }
  return (
    <MaxSizedBox
      maxWidth={childWidth}
      {...(availableHeight !== undefined && { maxHeight: availableHeight })}
      additionalHiddenLinesCount={sliced.hiddenLinesCount}
      registerOverflow={registerOverflow}
    >
      <Text color={isQuiet ? theme.text.secondary : theme.text.primary}>{sliced.text}</Text>
    </MaxSizedBox>
  );
}

/** Also those that were left out before the text came here. */
function countHiddenLines(data: string, { text, hiddenLinesCount }: SlicedText): number {
  // Where the gap is in sight, its mark tells of it.
  if (hiddenLinesCount === 0 || findShorteningMark(text)) return hiddenLinesCount;
  return Math.max(1, countOriginalLines(data) - text.split('\n').length);
}

/** Progress is written over itself. All its states in one line would be a heap of numbers. */
function keepLastRewrites(text: string): string {
  if (!text.includes('\r')) return text;
  return text
    .split('\n')
    .map(line => line.split('\r').findLast(state => state !== '') ?? '')
    .join('\n');
}

export function cutResult(data: string): string {
  if (data.length <= MAXIMUM_RESULT_DISPLAY_CHARACTERS) return data;
  return `...${cutTextStart(data, MAXIMUM_RESULT_DISPLAY_CHARACTERS)}`;
}
