/*
 * Publishes one event on the bus of each session in the bridge, except one that the caller may
 * name. Both exported functions lead to the same loop and differ in the label for the log and in
 * the skipped session. A bus that fails is logged and the loop goes on, so one session can't keep
 * the event from the others.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { EventInput } from '../../events/eventBus.ts';
import type { BridgeState } from '../bridgeState.ts';

export interface WorkspaceEvent extends Pick<EventInput, 'type' | 'data'> {
  originatorClientId?: string | undefined;
}

/** For the rooms of the daemon that change something in the workspace. */
export function publishWorkspaceEvent(state: BridgeState, event: WorkspaceEvent): void {
  tellAllSessions(state, event, { label: 'publishWorkspaceEvent' });
}

export function broadcastWorkspaceEvent(
  state: BridgeState,
  event: WorkspaceEvent,
  skippedSessionId?: string,
): void {
  tellAllSessions(state, event, { label: 'broadcastWorkspaceEvent', skippedSessionId });
}

/** Never fails: who misses an event reads the same state with a request. */
function tellAllSessions(
  { byId, log, shuttingDown }: BridgeState,
  { type, data, originatorClientId }: WorkspaceEvent,
  { label, skippedSessionId }: { label: string; skippedSessionId?: string | undefined },
): void {
  const entries = [...byId.values()].filter(({ sessionId }) => sessionId !== skippedSessionId);
  // The data is turned into JSON once here, and all buses are handed the same input.
  const input: EventInput = {
    type,
    data,
    dataJson: tryStringify(data),
    ...(originatorClientId !== undefined && { originatorClientId }),
  };
  let failureCount = 0;
  for (const { sessionId, events } of entries) {
    try {
      // A publish that returns nothing counts as a failure just like one that throws; only success
      // skips the counter below.
      if (events.publish(input)) continue;
      log(`${label}: publish on session ${sessionId} no-op (bus closed or unserializable)`);
    } catch (error) {
      const session = JSON.stringify(sessionId);
      log(
        `${label}: bus publish failed for session ${session} (type=${type}): ${getErrorMessage(error)}`,
      );
    }
    failureCount++;
  }
  // The summary is for a total loss only: with three sessions, two failures end here and three go
  // on to the log. Without any sessions the count is 0, and during shutdown a total loss gets no
  // summary.
  if (failureCount === 0 || failureCount < entries.length || shuttingDown) return;
  log(
    `${label} type=${type} dropped on ALL ${failureCount} session bus(es); SSE subscribers will miss this event (GET fallback still authoritative)`,
  );
}

/** Nothing for what can't be written: then the buses say so themselves. */
function tryStringify(data: unknown): string | undefined {
  try {
    // This throws on cycles and BigInt values, and gives undefined for undefined data.
    return JSON.stringify(data);
  } catch {
    return undefined;
  }
}
