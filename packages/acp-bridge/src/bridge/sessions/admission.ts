import { ServeError } from '../../errors/serveErrors.ts';
import type { BridgeState } from '../bridgeState.ts';

/** Fails when there is no room for another session. Gives what frees its place. */
export function admitSession(state: BridgeState): (() => void) | undefined {
  const limit = state.limits.maxSessions;
  if (state.byId.size + state.inFlightSpawns.size >= limit) throw new SessionLimitError(limit);
  return state.options.admission?.();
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
