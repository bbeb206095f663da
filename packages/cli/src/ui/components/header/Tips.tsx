import { Text } from 'ink';
import type { ReactNode } from 'react';
import { theme } from '../../themes/semanticColors.ts';

export function Tips({ tip }: { tip: string }): ReactNode {
  return <Text color={theme.text.secondary}>{tip}</Text>;
}
