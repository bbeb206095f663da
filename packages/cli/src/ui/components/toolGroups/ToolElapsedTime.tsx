/*
 * Shows how long a running tool call has taken, with its timeout if it has one. The hook counts
 * whole seconds from the start time, and the component decides whether they are worth showing.
 */
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { type ReactNode, useEffect, useState } from 'react';
import type { ToolDisplayStatus } from '../../history/historyItem.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { ELAPSED_TIME_MARGIN, formatElapsed } from './toolGroupStatus.ts';

interface ToolElapsedTimeProps {
  status: ToolDisplayStatus;
  /** In milliseconds since 1970. */
  executionStartTime: number | undefined;
  timeoutMs?: number;
}

export function ToolElapsedTime({
  status,
  executionStartTime,
  timeoutMs = 0,
}: ToolElapsedTimeProps): ReactNode {
  // Any status but Executing passes no start, which stops the timer and sets the count back to 0.
  const seconds = useElapsedSeconds(status === 'Executing' ? executionStartTime : undefined);
  const hasTimeout = timeoutMs > 0;
  // Most calls are over before anybody could read a time.
  if (status !== 'Executing' || (!hasTimeout && seconds < FIRST_SHOWN_SECOND)) return null;
  const elapsed = formatDuration(seconds * 1000, { hideTrailingZeros: true });
  const timeout = formatDuration(timeoutMs, { hideTrailingZeros: true });
  return (
    <Box marginLeft={ELAPSED_TIME_MARGIN} flexShrink={0}>
      <Text color={theme.text.secondary}>
        {hasTimeout ? formatElapsed(elapsed, timeout) : elapsed}
      </Text>
    </Box>
  );
}

const FIRST_SHOWN_SECOND = 3;

/** 0 without a start. */
function useElapsedSeconds(startTime: number | undefined): number {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    if (startTime === undefined) {
      setSeconds(0);
      return undefined;
    }
    // Computed from the clock each time, so late ticks add no error: 2999 ms are still 2 seconds.
    // A start in the future gives 0.
    const update = () => setSeconds(Math.max(0, Math.floor((Date.now() - startTime) / 1000)));
    // The interval first fires after a second, so a call already under way needs its time now.
    update();
    const timer = setInterval(update, 1000);
    return () => clearInterval(timer);
  }, [startTime]);
  return seconds;
}
