import {
  normalizeTurnResultError,
  TURN_RESULT_CODE_TEXT_TRUNCATED,
  truncateTurnText,
} from '@tarn-code/core/sessions/recording/turnResult';
import type { TurnResultPayload } from '@tarn-code/core/sessions/records/recordKinds';
import type { SessionEntry } from '../sessions/sessionEntries.ts';
import type { PendingPrompt, PromptTerminal } from './pendingPrompt.ts';
import type { RecalledPrompt } from './promptLedger.ts';

/** How a turn is doing, or how it has ended. */
export type TurnStatus = { sessionId: string; promptId: string } & (
  | {
      state: 'queued' | 'running';
      promptText: string;
      promptTextTruncated?: boolean;
      queuedAt: number;
      startedAt?: number;
      originatorClientId?: string;
    }
  | EndedTurnFields
);

/** "interrupted": it was cut off together with its daemon. */
type EndedTurnFields = Omit<TurnResultPayload, 'state'> & {
  state: TurnResultPayload['state'] | 'interrupted';
};

export type EndedTurn = Extract<TurnStatus, EndedTurnFields>;

/** That of the prompt, or of the one that runs now, or of the next. */
export function findLiveTurnStatus(
  { sessionId, pendingPromptList }: SessionEntry,
  promptId?: string,
): TurnStatus | undefined {
  const live = pendingPromptList.filter(
    prompt => !prompt.terminalPublished && (!prompt.removed || prompt.state === 'running'),
  );
  const found =
    promptId === undefined
      ? (live.find(({ state }) => state === 'running') ?? live[0])
      : live.find(prompt => prompt.promptId === promptId);
  return found && liveTurnStatus(sessionId, found);
}

function liveTurnStatus(sessionId: string, prompt: PendingPrompt): TurnStatus {
  const { promptId, state, queuedAt, startedAt, originatorClientId } = prompt;
  return {
    sessionId,
    state,
    promptId,
    ...describePromptText(prompt),
    queuedAt,
    ...(startedAt !== undefined && { startedAt }),
    ...(originatorClientId !== undefined && { originatorClientId }),
  };
}

/** As the bridge knows it. The transcript may know more. */
export function terminalTurnStatus(
  sessionId: string,
  prompt: PendingPrompt,
  terminal: PromptTerminal,
): EndedTurn {
  const { promptId, startedAt, originatorClientId } = prompt;
  const stopReason = terminal.kind === 'complete' ? terminal.result.stopReason : undefined;
  return {
    sessionId,
    promptId,
    state: toTerminalState(terminal),
    ...describePromptText(prompt),
    ...(startedAt !== undefined && { startedAt }),
    endedAt: Date.now(),
    ...(stopReason !== undefined && { stopReason }),
    ...(terminal.kind === 'error' && { error: normalizeTurnResultError(terminal.error) }),
    ...(originatorClientId !== undefined && { originatorClientId }),
  };
}

export function toTerminalState(terminal: PromptTerminal): 'completed' | 'cancelled' | 'error' {
  if (terminal.kind === 'error') return 'error';
  const isCancelled = terminal.kind === 'cancelled' || terminal.result.stopReason === 'cancelled';
  return isCancelled ? 'cancelled' : 'completed';
}

/** From what the agent has written into the transcript. */
export function settledTurnStatus(sessionId: string, persisted: TurnResultPayload): EndedTurn {
  const { resultCode, ...result } = persisted;
  return {
    sessionId,
    ...result,
    ...(result.resultTruncated && { resultCode: resultCode ?? TURN_RESULT_CODE_TEXT_TRUNCATED }),
  };
}

/** From the ledger, which knows no texts. */
export function recalledTurnStatus(
  sessionId: string,
  { promptId, outcome, endedAt, stopReason, code }: RecalledPrompt,
): EndedTurn {
  // A daemon that was ended cuts its prompts off as one that was killed does.
  const state = code === SHUTDOWN_CODE ? 'interrupted' : outcome;
  return {
    sessionId,
    promptId,
    state,
    endedAt,
    ...(stopReason !== undefined && { stopReason }),
    ...(state === 'error' && {
      error: normalizeTurnResultError({ code, message: 'The prompt has failed.' }),
    }),
  };
}

export function mergeTerminalWithPersisted(
  terminal: EndedTurn,
  persisted: TurnResultPayload,
): EndedTurn {
  const settled = settledTurnStatus(terminal.sessionId, persisted);
  // The agent may have finished while the way back was already cut.
  if (terminal.state === 'interrupted') {
    // An agent that has lost its daemon cancels what it was doing.
    return settled.state === 'cancelled' ? { ...settled, state: 'interrupted' } : settled;
  }
  // One that was recalled knows less than the transcript.
  if (terminal.promptText === undefined) return settled;
  if (terminal.state === 'error' && settled.state !== 'error') {
    return { ...settled, ...pick(terminal, 'promptText', 'promptTextTruncated') };
  }
  return enrichTerminalTurnStatus(terminal, settled);
}

/** The bridge's own text of the prompt stands: the agent's may hold what was not for display. */
function enrichTerminalTurnStatus(terminal: EndedTurn, settled: EndedTurn): EndedTurn {
  return {
    ...(terminal.promptText === undefined && pick(settled, 'promptText', 'promptTextTruncated')),
    ...pick(settled, 'originatorClientId'),
    ...terminal,
    ...pick(settled, 'resultText', 'resultTruncated', 'resultCode'),
  };
}

export function rememberEnrichedTerminalTurnStatus(entry: SessionEntry, status: EndedTurn): void {
  rememberTerminalTurnStatus(entry, status);
  entry.enrichedTerminalPromptIds.add(status.promptId);
}

export function rememberTerminalTurnStatus(
  { terminalTurnStatuses, enrichedTerminalPromptIds }: SessionEntry,
  status: EndedTurn,
): void {
  terminalTurnStatuses.set(status.promptId, status);
  for (const promptId of terminalTurnStatuses.keys()) {
    if (terminalTurnStatuses.size <= TERMINAL_TURN_STATUS_OVERLAY_LIMIT) return;
    terminalTurnStatuses.delete(promptId);
    enrichedTerminalPromptIds.delete(promptId);
  }
}

function describePromptText(prompt: PendingPrompt) {
  const { text, truncated } = truncateTurnText(prompt.text);
  return { promptText: text, ...(truncated && { promptTextTruncated: true as const }) };
}

function pick<Source extends object, Name extends keyof Source>(
  source: Source,
  ...names: Name[]
): Partial<Pick<Source, Name>> {
  const picked: Partial<Pick<Source, Name>> = {};
  for (const name of names) if (source[name] !== undefined) picked[name] = source[name];
  return picked;
}

/** Of prompts that end with their daemon. */
export const SHUTDOWN_CODE = 'shutdown';
const TERMINAL_TURN_STATUS_OVERLAY_LIMIT = 64;
