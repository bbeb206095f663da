import { Text, useIsScreenReaderEnabled } from 'ink';
import { type ReactNode, useEffect, useState } from 'react';
import { theme } from '../../themes/semanticColors.ts';

interface StatusSpinnerProps {
  spinnerType?: SpinnerType;
  /** For those who hear the screen. */
  altText?: string;
}

/** Moves while something runs. */
export function StatusSpinner({
  spinnerType = 'dots',
  altText = '',
}: StatusSpinnerProps): ReactNode {
  const isRead = useIsScreenReaderEnabled();
  const { frames, intervalMs } = process.env['TMUX'] ? MULTIPLEXER_SPINNER : SPINNERS[spinnerType];
  const [frame, setFrame] = useState(0);
  useEffect(() => {
    if (isRead) return undefined;
    const timer = setInterval(() => setFrame(shown => shown + 1), intervalMs);
    return () => clearInterval(timer);
  }, [isRead, intervalMs]);
  if (isRead) return <Text>{altText}</Text>;
  return <Text color={theme.text.primary}>{frames[frame % frames.length]}</Text>;
}

const SPINNERS = {
  dots: { frames: [...'⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏'], intervalMs: 80 },
  line: { frames: ['-', '\\', '|', '/'], intervalMs: 130 },
} as const satisfies Record<string, Spinner>;
export type SpinnerType = keyof typeof SPINNERS;

interface Spinner {
  frames: readonly string[];
  intervalMs: number;
}

/** A multiplexer sends each frame on to all its clients. */
const MULTIPLEXER_SPINNER: Spinner = { frames: ['·', '•'], intervalMs: 500 };
