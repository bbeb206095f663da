/*
 * Starts the agent's channel ahead of need, inside a telemetry span, and can extend the time for
 * which it is kept. While the start runs, the shared state holds a reservation and, if asked for,
 * a provisional deadline; both are taken back before the channel's work is settled, also when the
 * start fails.
 */
import { ensureChannel, settleChannelWork } from '../agentChannels.ts';
import type { BridgeState } from '../bridgeState.ts';

export interface PreheatOptions {
  /** The agent stays at least so long, also without work. */
  keepAliveMs?: number | undefined;
}

/** Starts the agent before somebody needs it. */
export async function preheat(
  state: BridgeState,
  { keepAliveMs }: PreheatOptions = {},
): Promise<void> {
  if (state.shuttingDown) throw new Error('AcpSessionBridge is shutting down');
  // NaN, infinite, zero and negative values all mean no keeping alive. 5000 stays 5000, while
  // 3000000000 is cut to 2147483647.
  const keepsAlive =
    keepAliveMs !== undefined && Number.isFinite(keepAliveMs) && keepAliveMs > 0
      ? Math.min(keepAliveMs, MAX_TIMER_MS)
      : 0;
  // Each call has its own symbol, so overlapping calls don't remove each other's deadline.
  const token = Symbol('preheat');
  const getDeadline = () => Date.now() + keepsAlive;
  state.runtimeOperationReservations++;
  if (keepsAlive) state.pendingKeepAliveDeadlines.set(token, getDeadline());
  try {
    const start = () => ensureChannel(state);
    const name = 'channel.preheat';
    const attributes = { 'tarn-code.daemon.bridge.operation': name };
    await state.telemetry.withSpan(name, attributes, start);
    // The time counts anew from the finished start, and the maximum keeps a shorter request from
    // cutting an earlier, longer one.
    if (keepsAlive) state.keepAliveUntil = Math.max(state.keepAliveUntil, getDeadline());
  } finally {
    state.pendingKeepAliveDeadlines.delete(token);
    state.runtimeOperationReservations--;
    // An agent that may never idle would be ended right here.
    const armIdleTimer = state.limits.channelIdleTimeoutMs > 0 || state.keepAliveUntil > Date.now();
    await settleChannelWork(state, 'channel preheat', { armIdleTimer });
  }
}

/**
 * Node timers hold the delay in a signed 32-bit number; a greater one would fire almost at once.
 */
const MAX_TIMER_MS = 2 ** 31 - 1;
