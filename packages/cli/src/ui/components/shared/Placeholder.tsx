import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import type { ReactNode } from 'react';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { getSoftwareCursorBackground } from './softwareCursor.ts';

/** Stands exactly where the text will stand, so that nothing moves when it is taken over. */
export function Placeholder({ text, hasCursor }: { text: string; hasCursor: boolean }): ReactNode {
  const [first = ' ', ...rest] = splitGraphemes(text);
  return (
    <Text color={theme.text.secondary} wrap="truncate">
      <Text {...(hasCursor && { backgroundColor: getSoftwareCursorBackground() })}>{first}</Text>
      {rest.join('')}
    </Text>
  );
}
