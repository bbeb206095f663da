/*
 * Draws a moving sign, or its spoken text for screen readers. Spinners with the same interval
 * listen to one shared clock in `clocks`, which starts with the first listener and goes when the
 * last one leaves.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Text, useIsScreenReaderEnabled } from '../../renderer/elements.ts';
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
  // Inside tmux the requested type is ignored in favour of the slow spinner.
  const { frames, intervalMs } = process.env['TMUX'] ? MULTIPLEXER_SPINNER : SPINNERS[spinnerType];
  // Without an interval no clock is joined, so nothing redraws for a screen reader. The hook has
  // to run before the early return, since React needs the same hooks on each render.
  const frame = useFrameNumber(isRead ? undefined : intervalMs);
  if (isRead) return <Text>{altText}</Text>;
  return <Text color={theme.text.primary}>{frames[frame % frames.length]}</Text>;
}

/** One clock for all that move at the same pace: side by side they would dance. */
function useFrameNumber(intervalMs: number | undefined): number {
  // A spinner that joins late starts at the clock's current frame and not at 0.
  const [frame, setFrame] = useState(() => clocks.get(intervalMs ?? 0)?.frame ?? 0);
  useEffect(() => {
    if (intervalMs === undefined) return undefined;
    const clock = clocks.get(intervalMs) ?? startClock(intervalMs);
    clock.listeners.add(setFrame);
    return () => {
      clock.listeners.delete(setFrame);
      // Others may still be listening; only the last to leave stops the timer and removes the
      // clock, so that a later spinner starts a new one.
      if (clock.listeners.size > 0) return;
      clearInterval(clock.timer);
      clocks.delete(intervalMs);
    };
  }, [intervalMs]);
  return frame;
}

interface SpinnerClock {
  frame: number;
  listeners: Set<(frame: number) => void>;
  timer?: NodeJS.Timeout;
}

const clocks = new Map<number, SpinnerClock>();

function startClock(intervalMs: number): SpinnerClock {
  const clock: SpinnerClock = { frame: 0, listeners: new Set() };
  clock.timer = setInterval(() => {
    // The count just grows; each spinner takes it modulo its own number of frames.
    clock.frame++;
    for (const show of clock.listeners) show(clock.frame);
  }, intervalMs);
  clocks.set(intervalMs, clock);
  return clock;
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
