import type { ReactNode } from 'react';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

interface ContextUsageBarProps {
  /** Percent of the context window, like the next one. */
  usedPercentage: number;
  /** What is held back at the end. */
  bufferPercentage: number;
  /** In cells. */
  width: number;
}

/** How much of the model's context window is used, free and held back. */
export function ContextUsageBar(props: ContextUsageBarProps): ReactNode {
  const { used, free, buffer } = divideBar(props);
  return (
    <Text>
      <Text color={getUsageColor(props.usedPercentage)}>{FILLED.repeat(used)}</Text>
      <Text color={theme.text.secondary}>{EMPTY.repeat(free)}</Text>
      <Text color={theme.status.warning}>{BUFFER.repeat(buffer)}</Text>
    </Text>
  );
}

/** Both shares are rounded, and must not take more than there is. */
export function divideBar({ usedPercentage, bufferPercentage, width }: ContextUsageBarProps): {
  used: number;
  free: number;
  buffer: number;
} {
  const usedShare = Math.min(100, Math.max(0, usedPercentage));
  const bufferShare = Math.min(bufferPercentage, 100 - usedShare);
  const used = Math.round((usedShare * width) / 100);
  const buffer = Math.min(width - used, Math.max(0, Math.round((bufferShare * width) / 100)));
  return { used, free: width - used - buffer, buffer };
}

function getUsageColor(usedPercentage: number): string | undefined {
  if (usedPercentage > 80) return theme.status.error;
  return usedPercentage > 60 ? theme.status.warning : theme.text.accent;
}

const FILLED = '█';
const EMPTY = '░';
const BUFFER = '▒';
