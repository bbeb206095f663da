import type { ReactNode } from 'react';
import { Box, type BoxProps } from '../../renderer/elements.ts';

/** The box with round corners around dialogs and panels. */
export function Frame(props: BoxProps & { children: ReactNode }): ReactNode {
  return <Box flexDirection="column" borderStyle="round" paddingX={1} {...props} />;
}

/** Border and padding on both sides. */
export const FRAME_COLUMNS = 4;
