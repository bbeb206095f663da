import { ServeError } from '../../errors/serveErrors.ts';
import { type BridgeState, isLive } from '../bridgeState.ts';
import type { SessionEntry } from './sessionEntries.ts';

/** Fails when there is no room for another session. Gives what frees its place. */
export function admitSession(state: BridgeState): () => void {
  const limit = state.limits.maxSessions;
  // Also those that are only being made or restored.
  if (state.admittedSessions >= limit) throw new SessionLimitError(limit);
  const leaveDaemon = state.options.admission?.();
  state.admittedSessions++;
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    state.admittedSessions--;
    leaveDaemon?.();
  };
}

/** From now on the place is freed with the session, which may have ended already. */
export function keepAdmission(state: BridgeState, entry: SessionEntry, release: () => void): void {
  if (isLive(state, entry)) entry.releaseAdmission = release;
  else release();
}

export class SessionLimitError extends ServeError {
  override readonly name = 'SessionLimitError';

  constructor(limit: number) {
    super(`This workspace already has ${limit} open sessions. Close one of them first.`, {
      status: 429,
      code: 'session_limit',
      fields: { limit },
    });
  }
}
