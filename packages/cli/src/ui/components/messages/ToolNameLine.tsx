/*
 * Draws the heading of a tool call: the translated name in bold and, behind it in the secondary
 * colour, what describeBehindName makes of the description. A canceled call is struck through as a
 * whole, since the outer Text carries that style.
 */
import { describeBehindName } from '@tarn-code/core/tools/base/describeBehindName';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { joinVisibleLines } from '../../../text/visibleText.ts';
import type { ToolDisplayStatus } from '../../history/historyItem.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

interface ToolNameLineProps {
  name: string;
  description: string;
  status: ToolDisplayStatus;
  emphasis?: 'high' | 'medium' | 'low';
  hideDescription?: boolean;
  /** One row only, for what is drawn again and again. */
  isShort?: boolean;
  /** Of the name, in place of the usual one. */
  nameColor?: string | undefined;
}

export function ToolNameLine({
  name,
  description,
  status,
  emphasis = 'medium',
  hideDescription = false,
  isShort = false,
  nameColor,
}: ToolNameLineProps): ReactNode {
  // An empty text is falsy, so below neither the second Text nor the space in front of it is
  // drawn.
  const said = hideDescription ? '' : describeBehindName(name, joinVisibleLines(description));
  // Only 'low' dims the name; 'high' and 'medium' look the same here. A nameColor wins over
  // either.
  const usual = emphasis === 'low' ? theme.text.secondary : theme.text.primary;
  return (
    <Text wrap={isShort ? 'truncate' : 'wrap'} strikethrough={status === 'Canceled'}>
      <Text bold color={nameColor ?? usual}>
        {sanitizeLine(t(name))}
      </Text>
      {said && <Text color={theme.text.secondary}> {said}</Text>}
    </Text>
  );
}
