import type { BridgeState } from '../bridgeState.ts';
import type { SessionEntry } from './sessionEntries.ts';

/** What a session remembers of its end, while it may come. */
export interface AutoClose {
  /** In milliseconds since 1970. Set while the grace after a prompt runs. */
  promptSettledAt: number | null;
  promptSettledCloseTimer: NodeJS.Timeout | undefined;
  /** The agent had something to do when it was asked. It isn't asked again before this time. */
  activeWorkCloseRetryAt: number | null;
  /** When somebody was last seen to look on. */
  lastWatchedAt: number;
  /** There while the session is being closed, or the agent is asked whether it can be. Never fails. */
  closeOutcome: Promise<void> | undefined;
}

export function createAutoClose(): AutoClose {
  return {
    promptSettledAt: null,
    promptSettledCloseTimer: undefined,
    activeWorkCloseRetryAt: null,
    lastWatchedAt: 0,
    closeOutcome: undefined,
  };
}

/** Two triggers never close one session at the same time. `close` must not fail. */
export function runClose(entry: SessionEntry, close: () => Promise<void>): Promise<void> {
  const outcome = close().finally(() => {
    if (entry.closeOutcome === outcome) entry.closeOutcome = undefined;
  });
  entry.closeOutcome = outcome;
  return outcome;
}

/** Whoever joins a session or says something in it waits for this, if it is there. */
export function findCloseOutcome(
  { byId }: BridgeState,
  sessionId: string | undefined,
): Promise<void> | undefined {
  return sessionId === undefined ? undefined : byId.get(sessionId)?.closeOutcome;
}
