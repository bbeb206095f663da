/*
 * Turns what an agent tells of itself into the event that clients get. BridgeClient looks a reader
 * up by method name, calls it with the params and the session entry, and publishes what comes
 * back; undefined publishes nothing. The readers for the mode and for a degraded recording also
 * write to the entry, so they must run once for each notification and in the order told.
 */
import { readText } from '@tarn-code/core/utils/json/members';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { readTurnStart } from '../bridge/turns/turnEnd.ts';
import { SESSION_EVENTS, WORKSPACE_EVENTS } from '../events/eventTypes.ts';
import { NOTIFY_METHODS } from '../protocol/extMethods.ts';

/** How clients learn what an agent tells of itself, beside the updates of the conversation. */
export interface ToldNotification {
  type: string;
  data: Record<string, unknown>;
  /** It belongs to the prompt that runs. */
  isTurnScoped?: boolean;
  /** A client has caused it outside of its turns. */
  change?: { originatorClientId?: string };
}

export type NotificationReader = (
  params: Record<string, unknown>,
  entry: SessionEntry,
) => ToldNotification | undefined;

export const AGENT_NOTIFICATIONS: Readonly<Record<string, NotificationReader>> = {
  [NOTIFY_METHODS.mode]: (params, entry) => {
    const next = readText(params, 'currentModeId');
    if (next === undefined) return undefined;
    // Has to be read before the entry takes the new mode. From 'plan' to 'default' the event says
    // previous 'plan', next 'default'; with no mode known yet, previous is the same as next.
    const previous = entry.currentApprovalMode;
    const planExecutionMode = readText(params, 'planExecutionMode');
    entry.currentApprovalMode = next;
    // A notification that names no plan execution mode clears the earlier one, so a stale one
    // never outlives its mode.
    if (planExecutionMode === undefined) delete entry.planExecutionMode;
    else entry.planExecutionMode = planExecutionMode;
    const { sessionId } = params;
    // The first open change is only looked at here, not removed. When there is one, its originator
    // replaces that of the running turn in the published event, even if it names none.
    const [change] = entry.approvalModeChanges;
    return {
      type: SESSION_EVENTS.approvalModeChanged,
      data: { sessionId, previous: previous ?? next, next, persisted: change?.persisted ?? false },
      ...(change && { change }),
    };
  },

  /** A turn that no client has asked for. */
  [NOTIFY_METHODS.endTurn]: ({ sessionId, reason, source, promptId, taskId, firedAt, _meta }) => ({
    type: SESSION_EVENTS.turnComplete,
    data: {
      sessionId,
      stopReason: reason ?? 'end_turn',
      source,
      ...(promptId !== undefined && { promptId }),
      ...(taskId !== undefined && { taskId, firedAt }),
      ...readTurnStart(_meta),
    },
  }),

  [NOTIFY_METHODS.terminalSequence]: params => ({
    type: SESSION_EVENTS.terminalSequence,
    data: withoutVersion(params),
    isTurnScoped: true,
  }),

  // Only 'refused_batch' is told as a refusal; any other kind, or none, becomes a budget warning.
  [NOTIFY_METHODS.mcpBudget]: params => ({
    type:
      readText(params, 'kind') === 'refused_batch'
        ? WORKSPACE_EVENTS.mcpChildRefusedBatch
        : WORKSPACE_EVENTS.mcpBudgetWarning,
    data: withoutVersion(params),
  }),

  [NOTIFY_METHODS.recordingDegraded]: (params, entry) => {
    entry.recordingDegraded = true;
    return { type: SESSION_EVENTS.recordingDegraded, data: withoutVersion(params) };
  },

  [NOTIFY_METHODS.suggestion]: params => ({
    type: SESSION_EVENTS.followupSuggestion,
    data: withoutVersion(params),
  }),
};

/**
 * Makes a shallow copy without `v`; all else, the session id included, goes on to clients.
 */
function withoutVersion({ v: _version, ...data }: Record<string, unknown>) {
  return data;
}
