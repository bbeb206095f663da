import type { ReactNode } from 'react';
import { MouseAvailability } from '../components/shared/mouseAvailability.ts';
import { Box } from './elements.ts';
import type { WholeScreenStage } from './screenStage.ts';

interface ScreenLayoutProps {
  /** Without it the interface takes as many rows as it needs, below what was printed. */
  buffer: WholeScreenStage | undefined;
  /** Of the terminal, in rows. */
  height: number;
  children: ReactNode;
}

/** On a screen of its own the interface is as tall as the terminal, and has the mouse. */
export function ScreenLayout({ buffer, height, children }: ScreenLayoutProps): ReactNode {
  if (!buffer) return children;
  return (
    <MouseAvailability value={true}>
      {/* Of what is too tall the end is shown, where the prompt is. */}
      <Box
        ref={buffer.setLayout}
        flexDirection="column"
        height={height}
        justifyContent="flex-end"
        overflow="hidden"
      >
        {children}
      </Box>
    </MouseAvailability>
  );
}
