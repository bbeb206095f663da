import { setTimeout as wait } from 'node:timers/promises';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import type { VoiceStreamSession } from './voiceStream.ts';

export function openVoiceStreamWithRetry(
  open: () => Promise<VoiceStreamSession>,
  { abortSignal }: { abortSignal?: AbortSignal } = {},
): Promise<VoiceStreamSession> {
  return askTwice(open, abortSignal);
}

/** A second try helps where the service was busy or just being restarted. */
export async function askTwice<Answer>(
  ask: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  if (signal?.aborted) throw createAbortedError();
  try {
    return await ask();
  } catch (error) {
    if (signal?.aborted || !isRetryable(error)) throw error;
    debugLogger.debug('[voice] stream open failed, retrying:', error);
  }
  await delay(RETRY_DELAY_MS, signal);
  return await ask();
}

async function delay(milliseconds: number, signal?: AbortSignal): Promise<void> {
  try {
    await wait(milliseconds, undefined, { ...(signal && { signal }) });
  } catch {
    throw createAbortedError();
  }
}

function createAbortedError(): Error {
  return new Error('Voice stream opening was aborted.');
}

/** `ws` names the status of a refused upgrade in its message alone, as this program does for a request. */
function isRetryable(error: unknown): boolean {
  const cause = error instanceof Error && error.cause !== undefined ? error.cause : error;
  return (
    hasErrorCode(cause, 'ECONNREFUSED') ||
    /(?:unexpected server response:|speech service answered) (?:429|5\d\d)/i.test(
      getErrorMessage(cause),
    )
  );
}

const RETRY_DELAY_MS = 500;
const debugLogger = createDebugLogger('VOICE');
