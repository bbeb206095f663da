import { setTimeout as sleep } from 'node:timers/promises';
import type { SessionGates } from '../session/sessionGates.ts';

/**
 * Waits for work of a session, but not for ever. The work itself goes on when the time is over.
 * `shownMs` is the time that the message tells, where several waits share one.
 */
export async function waitForSessionDrain<Result>(
  work: Promise<Result>,
  timeoutMs: number,
  kind: 'close' | 'restore',
  shownMs = timeoutMs,
): Promise<Result> {
  const timer = new AbortController();
  const late = sleep(timeoutMs, undefined, { signal: timer.signal, ref: false }).then(() => {
    throw new Error(`Session ${kind} timed out after ${shownMs}ms`);
  });
  late.catch(() => {});
  try {
    return await Promise.race([work, late]);
  } finally {
    timer.abort();
  }
}

/** Takes the gate as soon as whoever holds it lets it go. Gives what opens it again. */
export async function beginSessionCloseAfterCurrentGate(
  gates: SessionGates,
  timeoutMs: number,
): Promise<() => void> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const release = gates.beginCloseIfAvailable();
    if (release) return release;
    const remaining = deadline - Date.now();
    if (remaining <= 0) throw new Error(`Session close timed out after ${timeoutMs}ms`);
    await waitForSessionDrain(gates.waitForCloseGateToRelease(), remaining, 'close');
    // The other one has ended the session, so its gate stays shut.
    if (gates.disposed) return () => {};
  }
}

export const SESSION_DRAIN_TIMEOUT_MS = 30_000;
