/*
 * Finds out how a turn stands by asking three sources in order: the prompts that still run or
 * wait, the ends remembered in the session entry, and the agent's own record of the turn. A
 * remembered end is merged with that record, stored again and marked as enriched, so a later query
 * for it is answered without a request to the agent.
 */
import { isTurnResultRecordPayload } from '@tarn-code/core/sessions/recording/turnResult';
import type { TurnResultPayload } from '@tarn-code/core/sessions/records/recordKinds';
import { SERVE_STATUS_EXT_METHODS } from '../../protocol/extMethods.ts';
import { askAgent, type BridgeState, type ClientContext, requireSession } from '../bridgeState.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';
import {
  findLiveTurnStatus,
  mergeTerminalWithPersisted,
  rememberEnrichedTerminalTurnStatus,
  settledTurnStatus,
  type TurnStatus,
} from './turnStatus.ts';

/** How the prompt is doing or has ended, also long after its end. Without an id, the newest. */
export async function getSessionTurnStatus(
  state: BridgeState,
  sessionId: string,
  context: ClientContext = {},
  promptId?: string,
): Promise<TurnStatus | undefined> {
  const { entry } = requireSession(state, sessionId, context);
  const live = findLiveTurnStatus(entry, promptId);
  if (live) return live;
  // A Map keeps the order of insertion, so the last value is the end that was remembered last.
  // Storing a merged status under an id that is still there doesn't move it.
  const known =
    promptId === undefined
      ? [...entry.terminalTurnStatuses.values()].at(-1)
      : entry.terminalTurnStatuses.get(promptId);
  if (known && entry.enrichedTerminalPromptIds.has(known.promptId)) return known;
  // Without a given id the agent is asked about the remembered turn by its id, as otherwise the
  // records of two different turns could be merged.
  const persisted = await readPersistedTurn(state, entry, known?.promptId ?? promptId);
  if (!known) return persisted && settledTurnStatus(sessionId, persisted);
  // It is not marked as enriched here, so the next query asks the agent again.
  if (!persisted) return known;
  const merged = mergeTerminalWithPersisted(known, persisted);
  rememberEnrichedTerminalTurnStatus(entry, merged);
  return merged;
}

async function readPersistedTurn(
  state: BridgeState,
  { channel, sessionId }: SessionEntry,
  promptId: string | undefined,
): Promise<TurnResultPayload | undefined> {
  const method = SERVE_STATUS_EXT_METHODS.sessionTurnStatus;
  try {
    const answer = await askAgent(state, channel, method, {
      sessionId,
      ...(promptId !== undefined && { promptId }),
    });
    return isTurnResultRecordPayload(answer) ? answer : undefined;
  } catch (error) {
    // A failed request is only logged: the caller then falls back on what the bridge remembers, or
    // on undefined.
    state.log(`the end of a turn of ${sessionId} could not be read: ${String(error)}`);
    return undefined;
  }
}
