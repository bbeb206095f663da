/** The line by which an agent tells on standard error that it could not answer for a while. */
export function formatEventLoopStall(maxMs: number): string {
  return `[acp] event loop stalled: max ${Math.round(maxMs)}ms`;
}

/** The group holds the milliseconds. */
export const EVENT_LOOP_STALL_PATTERN = /^\[acp\] event loop stalled: max (\d+)ms$/m;
