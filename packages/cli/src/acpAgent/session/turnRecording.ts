/*
 * Records the result of a prompt in two steps. The first call takes down what is known at the
 * start: ids, prompt text and time. The function it returns keeps these and, called with the
 * outcome, writes a single record through the chat recording service. Optional fields are left out
 * of the record instead of being stored empty.
 */
import type { ContentBlock } from '@agentclientprotocol/sdk';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { InvocationContext } from '@tarn-code/core/runtime/asyncContexts';
import {
  extractTurnPromptText,
  normalizeTurnResultError,
  TURN_RESULT_CODE_TEXT_TRUNCATED,
  truncateTurnText,
} from '@tarn-code/core/sessions/recording/turnResult';
import type { TurnResultPayload } from '@tarn-code/core/sessions/records/recordKinds';
import { readText } from '@tarn-code/core/utils/json/members';
import { formatError } from './formatError.ts';

export interface TurnOutcome {
  state: TurnResultPayload['state'];
  stopReason?: string;
  finalText?: string;
  error?: unknown;
}

/**
 * Keeps how a prompt of the daemon has ended, so that a client that was away can ask for it. Gives
 * what to call at the end, or nothing for prompts of others.
 */
export function beginTurnRecording(
  config: Config,
  { prompt, _meta }: { prompt: readonly ContentBlock[]; _meta?: unknown },
  invocation: InvocationContext | undefined,
): ((outcome: TurnOutcome) => void) | undefined {
  const { promptId, originatorClientId } = invocation ?? {};
  if (promptId === undefined) return undefined;
  const recorder = config.getChatRecordingService();
  const given = readText(_meta, DAEMON_META_KEYS.promptDisplayText);
  // An empty display text counts as none, so the text is then taken from the prompt's own blocks.
  const { text: promptText, truncated } = truncateTurnText(given || extractTurnPromptText(prompt));
  const startedAt = Date.now();
  return ({ state, stopReason, finalText = '', error }) => {
    const result = truncateTurnText(finalText);
    // A cancelled turn without a stop reason gets 'cancelled'; a failed one without a reason is
    // recorded with none.
    const reason = stopReason ?? (state === 'cancelled' ? 'cancelled' : undefined);
    // An exception from the recorder or from normalizing the error ends in the log, so that it
    // can't replace the turn's own outcome for the caller.
    try {
      recorder?.recordTurnResult({
        promptId,
        state,
        ...(reason && { stopReason: reason }),
        ...(state === 'error' && { error: normalizeTurnResultError(error) }),
        startedAt,
        endedAt: Date.now(),
        promptText,
        ...(truncated && { promptTextTruncated: true }),
        ...(result.text && { resultText: result.text }),
        ...(result.truncated && {
          resultTruncated: true,
          resultCode: TURN_RESULT_CODE_TEXT_TRUNCATED,
        }),
        ...(originatorClientId !== undefined && { originatorClientId }),
      });
    } catch (failure) {
      logger.warn(`Failed to record turn result: ${formatError(failure)}`);
    }
  };
}

const logger = createDebugLogger('ACP');
