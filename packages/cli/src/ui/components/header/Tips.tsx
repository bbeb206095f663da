/*
 * Prints the tip it is handed as one text in the secondary colour.
 */
import type { ReactNode } from 'react';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

export function Tips({ tip }: { tip: string }): ReactNode {
  return <Text color={theme.text.secondary}>{tip}</Text>;
}
