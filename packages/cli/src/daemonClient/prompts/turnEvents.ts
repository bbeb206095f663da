import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { TurnResult } from '../answers/prompts.ts';
import type { TurnStatus } from '../answers/sessions.ts';
import { DaemonHttpError } from '../daemonClientErrors.ts';

/** The prompt whose turn the event ends, if it ends one. */
export function readEndedPromptId({ type, data }: DaemonEventEnvelope): string | undefined {
  const isEnd = type === SESSION_EVENTS.turnComplete || type === SESSION_EVENTS.turnError;
  return isEnd ? readText(data, 'promptId') : undefined;
}

/** How the turn of the prompt has ended, if the event says so. Throws when the turn has failed. */
export function matchTurnEvent(
  event: DaemonEventEnvelope,
  promptId: string,
): TurnResult | undefined {
  if (readEndedPromptId(event) !== promptId) return undefined;
  const { type, data } = event;
  if (type === SESSION_EVENTS.turnError) {
    throw createTurnError(readText(data, 'code'), readText(data, 'message'));
  }
  const stopReason = readText(data, 'stopReason') ?? 'end_turn';
  const branchPoint = stopReason === 'end_turn' ? readBranchPoint(data) : undefined;
  return { stopReason, ...(branchPoint && { branchPoint }) };
}

/** The same of what the daemon says when it is asked. Nothing, when the turn goes on. */
export function matchTurnStatus({ state, stopReason, error }: TurnStatus): TurnResult | undefined {
  if (state === 'error') throw createTurnError(error?.code, error?.message);
  if (state === 'completed') return { stopReason: stopReason ?? 'end_turn' };
  return state === 'cancelled' ? { stopReason: stopReason ?? 'cancelled' } : undefined;
}

function createTurnError(code = 'turn_error', message = 'Prompt failed'): DaemonHttpError {
  return new DaemonHttpError(500, { code, error: message }, message, { isTurnError: true });
}

function readBranchPoint(data: unknown): TurnResult['branchPoint'] {
  const given = readMember(data, 'branchPoint');
  const assistantRecordUuid = readText(given, 'assistantRecordUuid') ?? '';
  const checkpointUuid = readText(given, 'checkpointUuid') ?? '';
  return RECORD_ID.test(assistantRecordUuid) && RECORD_ID.test(checkpointUuid)
    ? { assistantRecordUuid, checkpointUuid }
    : undefined;
}

const RECORD_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
