import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { EventInput } from '../../events/eventBus.ts';
import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { BRANCH_POINT_META_KEY, SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import type { BridgeState } from '../bridgeState.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';
import type { PendingPrompt, PromptResult, PromptTerminal } from './pendingPrompt.ts';
import { rememberTerminalTurnStatus, terminalTurnStatus } from './turnStatus.ts';

interface TurnOwner {
  promptId?: string | undefined;
  originatorClientId?: string | undefined;
}

/**
 * Tells how a prompt has ended. The agent's answer, a withdrawal, the deadline and the end of the agent
 * may all come at the same moment: the first one counts, and only it is told.
 */
export function publishPromptTerminal(
  state: BridgeState,
  entry: SessionEntry,
  prompt: PendingPrompt,
  terminal: PromptTerminal,
): void {
  if (prompt.terminalPublished) return;
  prompt.terminalPublished = true;
  state.options.services?.promptLedger?.noteTerminal(entry.sessionId, prompt, terminal);
  rememberTerminalTurnStatus(entry, terminalTurnStatus(entry.sessionId, prompt, terminal));
  if (terminal.kind === 'complete') broadcastTurnComplete(entry, terminal.result, prompt);
  else if (terminal.kind === 'cancelled') {
    const more = terminal.neverRan ? { neverRan: true } : {};
    broadcastTurnComplete(entry, { stopReason: 'cancelled' }, prompt, more);
  } else {
    const { code = 'turn_error', message } = terminal.error;
    const { promptId } = prompt;
    const data = { promptId, code, message, ...readTurnStart(terminal._meta) };
    const event = publish(entry, { type: SESSION_EVENTS.turnError, data, ...pickOwner(prompt) });
    if (event) entry.turnErrorEvent = event;
  }
}

/** Clients wait for exactly this event, also for a prompt that was cancelled. */
export function broadcastTurnComplete(
  entry: SessionEntry,
  result: PromptResult,
  owner: TurnOwner,
  more: object = {},
): void {
  const { promptId } = owner;
  const branchPoint = readBranchPoint(result);
  const event = publish(entry, {
    type: SESSION_EVENTS.turnComplete,
    ...pickOwner(owner),
    data: {
      sessionId: entry.sessionId,
      stopReason: result.stopReason ?? 'end_turn',
      ...(promptId !== undefined && { promptId }),
      ...(branchPoint && { branchPoint }),
      ...readTurnStart(result._meta),
      ...more,
    },
  });
  if (event && !('neverRan' in more)) delete entry.turnErrorEvent;
}

/** Several clients may cancel the same prompt; it is told once. */
export function broadcastPromptCancelledOnce(
  { log }: BridgeState,
  entry: SessionEntry,
  owner: TurnOwner,
  reason?: string,
): void {
  const { promptId } = owner;
  const { sessionId } = entry;
  const isTold =
    promptId === undefined
      ? entry.cancelBroadcastWithoutPrompt
      : entry.cancelBroadcastPromptId === promptId;
  if (isTold) {
    log(
      `broadcastPromptCancelledOnce: suppressed duplicate cancel for session ${sessionId} prompt=${promptId ?? 'none'}`,
    );
    return;
  }
  if (promptId === undefined) entry.cancelBroadcastWithoutPrompt = true;
  else entry.cancelBroadcastPromptId = promptId;
  const data = { sessionId, ...(reason !== undefined && { reason }) };
  publish(entry, { type: SESSION_EVENTS.promptCancelled, data, ...pickOwner(owner) });
}

/** The session ends with prompts that run or wait. */
export function flushPromptTerminals(
  state: BridgeState,
  entry: SessionEntry,
  code: string,
  message: string,
): void {
  for (const prompt of [...entry.pendingPromptList]) {
    publishPromptTerminal(state, entry, prompt, { kind: 'error', error: { code, message } });
    prompt.abortController.abort(new DOMException('Prompt aborted', 'AbortError'));
  }
}

/** The record with which the turn began, for the data of its end. */
export function readTurnStart(meta: unknown): { _meta?: Record<string, string> } {
  const recordId = readText(meta, SESSION_META_KEYS.recordId);
  return recordId === undefined ? {} : { _meta: { [SESSION_META_KEYS.recordId]: recordId } };
}

/** From there the session can be branched. Only a turn that has come to its end has such a point. */
function readBranchPoint({ stopReason, _meta }: PromptResult): object | undefined {
  if (stopReason !== 'end_turn') return undefined;
  const given = readMember(_meta, BRANCH_POINT_META_KEY);
  const assistantRecordUuid = readText(given, 'assistantRecordUuid') ?? '';
  const checkpointUuid = readText(given, 'checkpointUuid') ?? '';
  return RECORD_ID.test(assistantRecordUuid) && RECORD_ID.test(checkpointUuid)
    ? { assistantRecordUuid, checkpointUuid }
    : undefined;
}

/** A failure to tell must not fail what is told. */
function publish({ events }: SessionEntry, event: EventInput) {
  try {
    return events.publish(event);
  } catch {
    return undefined;
  }
}

function pickOwner({ promptId, originatorClientId }: TurnOwner) {
  return {
    ...(promptId !== undefined && { promptId }),
    ...(originatorClientId !== undefined && { originatorClientId }),
  };
}

// Clients take no other form.
const RECORD_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
