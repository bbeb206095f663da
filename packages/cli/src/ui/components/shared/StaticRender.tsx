import { memo, type ReactNode } from 'react';
import { Box } from '../../renderer/elements.ts';

interface StaticRenderProps {
  width: number;
  children: ReactNode;
}

/** Draws its content once for each width. Give it another `key` when the content has changed. */
export const StaticRender = memo(
  function StaticRender({ width, children }: StaticRenderProps): ReactNode {
    return (
      <Box width={width} flexDirection="column" flexShrink={0}>
        {children}
      </Box>
    );
  },
  (before, after) => before.width === after.width,
);
