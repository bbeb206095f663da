import { Box, type BoxProps } from 'ink';
import type { ReactNode } from 'react';

/** The box with round corners around dialogs and panels. */
export function Frame(props: BoxProps & { children: ReactNode }): ReactNode {
  return <Box flexDirection="column" borderStyle="round" paddingX={1} {...props} />;
}
