import {
  BridgeChannelQuarantinedError,
  type QuarantineReason,
  RestoreInProgressError,
  type SessionStartAction,
} from '../../errors/serveErrors.ts';

/** Stands for a new session that may have no id yet. */
export interface NewSessionToken {
  /** The id that its caller wanted. */
  readonly sessionId: string | undefined;
}

/** What callers have given up, and the agent may still finish. "Overdue": its grace has passed. */
export interface ChannelSettlement {
  readonly unsettledAbandonedRestores: Set<string>;
  readonly overdueAbandonedRestores: Set<string>;
  readonly restoreSettlementTimers: Map<string, NodeJS.Timeout>;
  readonly unsettledAbandonedNewSessions: Set<NewSessionToken>;
  readonly overdueAbandonedNewSessions: Set<NewSessionToken>;
  readonly newSessionSettlementTimers: Map<NewSessionToken, NodeJS.Timeout>;
  /** The agent has opened the session after all, and did not close it again. */
  readonly failedCleanups: Set<'restore_cleanup_failed' | 'new_session_cleanup_failed'>;
}

export function createSettlement(): ChannelSettlement {
  return {
    unsettledAbandonedRestores: new Set(),
    overdueAbandonedRestores: new Set(),
    restoreSettlementTimers: new Map(),
    unsettledAbandonedNewSessions: new Set(),
    overdueAbandonedNewSessions: new Set(),
    newSessionSettlementTimers: new Map(),
    failedCleanups: new Set(),
  };
}

/** Why the agent gets no new sessions at the moment. Those that it has go on. */
export function findQuarantineReason(channel: ChannelSettlement): QuarantineReason | undefined {
  if (channel.overdueAbandonedRestores.size > 0) return 'restore_settlement_overdue';
  if (channel.overdueAbandonedNewSessions.size > 0) return 'new_session_settlement_overdue';
  return [...channel.failedCleanups][0];
}

export function assertTakesSessions(channel: ChannelSettlement): void {
  const reason = findQuarantineReason(channel);
  if (reason) throw new BridgeChannelQuarantinedError(reason);
}

/** Fails while the agent may still open a session of this id that nobody waits for. */
export function assertNotAbandoned(
  channels: Iterable<ChannelSettlement>,
  sessionId: string,
  action: SessionStartAction,
): void {
  const reason = 'awaiting_abandoned_cleanup';
  for (const { unsettledAbandonedRestores, unsettledAbandonedNewSessions } of channels) {
    if (unsettledAbandonedRestores.has(sessionId)) {
      throw new RestoreInProgressError(sessionId, 'load', action, { reason });
    }
    if ([...unsettledAbandonedNewSessions].some(token => token.sessionId === sessionId)) {
      throw new RestoreInProgressError(sessionId, 'spawn', action, { reason });
    }
  }
}

/** The agent has ended, and with it all that was awaited. */
export function clearSettlement(channel: ChannelSettlement): void {
  for (const timers of [channel.restoreSettlementTimers, channel.newSessionSettlementTimers]) {
    for (const timer of timers.values()) clearTimeout(timer);
    timers.clear();
  }
}
