import { type DaemonEventEnvelope, STREAM_FRAMES } from '@tarn-code/acp-bridge/events/eventTypes';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { TurnResult } from '../answers/prompts.ts';
import type { TurnStatus } from '../answers/sessions.ts';
import {
  DaemonHttpError,
  DaemonPromptLostError,
  isSessionLevelNotFound,
} from '../daemonClientErrors.ts';
import { isAbortError, toAbortError, waitFor } from '../stream/abortSignals.ts';
import { delayBeforeRetry, GIVE_UP_PROMPTS_MS, isPassingFailure } from '../stream/reconnecting.ts';
import type { SubscribeEventsOptions } from '../transport/restSseTransport.ts';
import { matchTurnEvent, matchTurnStatus } from './turnEvents.ts';

/** One prompt whose end somebody waits for. */
export interface TurnWait {
  sessionId: string;
  promptId: string;
  /** Behind this event lie those of the turn. */
  lastEventId?: number | undefined;
  epoch?: string | undefined;
  clientId?: string | undefined;
  signal?: AbortSignal | undefined;
}

export interface TurnClient {
  subscribeEvents(
    sessionId: string,
    options: SubscribeEventsOptions,
  ): AsyncIterable<DaemonEventEnvelope>;
  getTurnStatus(
    sessionId: string,
    promptId: string,
    options: { clientId?: string | undefined; signal?: AbortSignal | undefined },
  ): Promise<TurnStatus>;
  removePendingPrompt(
    sessionId: string,
    promptId: string,
    options: { clientId?: string | undefined },
  ): Promise<unknown>;
  cancel(sessionId: string, clientId?: string): Promise<void>;
}

export type AskTurnStatus = (wait: TurnWait) => Promise<TurnStatus>;

/**
 * Sends a prompt and waits for the end of its turn. A caller that gives up is let go at once; the prompt is
 * withdrawn as soon as the daemon has said which one it is.
 */
export async function submitAndWait<Answer>(
  { submit, wait, withdraw }: PromptSteps<Answer>,
  signal?: AbortSignal,
): Promise<TurnResult> {
  if (signal?.aborted) throw signal.reason;
  const submission = submit();
  try {
    return await unlessAborted(submission.then(wait), signal);
  } catch (error) {
    if (signal?.aborted && isAbortError(error)) {
      // Nobody waits for this any more, and the turn may have ended by itself.
      submission.then(withdraw).catch(() => {});
    }
    throw error;
  }
}

interface PromptSteps<Answer> {
  submit: () => Promise<Answer>;
  wait: (answer: Answer) => Promise<TurnResult>;
  withdraw: (answer: Answer) => Promise<void>;
}

/**
 * Takes back a prompt that waits, or ends its turn. It goes by the prompt: `cancel` ends whatever turn runs,
 * which may be that of another client.
 */
export async function withdrawPrompt(
  client: Pick<TurnClient, 'removePendingPrompt' | 'cancel'>,
  { sessionId, promptId, clientId }: TurnWait,
): Promise<void> {
  try {
    await client.removePendingPrompt(sessionId, promptId, { clientId });
  } catch (error) {
    // Old daemons can only end the turn that runs.
    const isUnknown = error instanceof DaemonHttpError && error.status === 404;
    if (!isUnknown || isSessionLevelNotFound(error)) throw error;
    await client.cancel(sessionId, clientId);
  }
}

interface StreamListener {
  onConnected?: () => void;
  /** Events may be missing. What it gives is the end of the turn. */
  onGap?: (notice: DaemonEventEnvelope) => Promise<TurnResult | undefined>;
}

/** Reads the events of the session until the turn of the prompt has ended. */
export async function awaitTurnOnStream(
  client: Pick<TurnClient, 'subscribeEvents'>,
  wait: TurnWait,
  { onConnected, onGap }: StreamListener = {},
): Promise<TurnResult> {
  const { sessionId, promptId, lastEventId, epoch, signal } = wait;
  const options = { lastEventId, epoch, signal, onSseStreamAccepted: onConnected };
  for await (const event of client.subscribeEvents(sessionId, options)) {
    // The next stream goes on here.
    if (event.id !== undefined) wait.lastEventId = event.id;
    const result =
      event.type === STREAM_FRAMES.stateResyncRequired
        ? await onGap?.(event)
        : matchTurnEvent(event, promptId);
    if (result) return result;
  }
  throw new StreamEndedError();
}

/** The same for as long as it takes: lost connections are made again, a daemon that was restarted is asked. */
export async function followTurn(
  client: TurnClient,
  given: TurnWait,
  askStatus: AskTurnStatus = ({ sessionId, promptId, clientId, signal }) =>
    client.getTurnStatus(sessionId, promptId, { clientId, signal }),
): Promise<TurnResult> {
  const wait = { ...given };
  const { promptId, signal } = wait;
  let failures = 0;
  let lostAt: number | undefined;
  let isSessionLost = false;
  const listener: StreamListener = {
    onConnected() {
      failures = 0;
      lostAt = undefined;
    },
    onGap(notice) {
      // From here on, other numbers may count.
      wait.epoch = undefined;
      const isRestarted = readMember(notice.data, 'reason') === 'epoch_changed';
      return settleByStatus(wait, askStatus, isRestarted);
    },
  };
  for (;;) {
    try {
      const result = isSessionLost && (await settleByStatus(wait, askStatus, true));
      if (result) return result;
      isSessionLost = false;
      return await awaitTurnOnStream(client, wait, listener);
    } catch (error) {
      const isPassing = error instanceof StreamEndedError || isPassingFailure(error);
      if (signal?.aborted || !isPassing) throw error;
      if (isSessionLevelNotFound(error)) isSessionLost = true;
      const now = Date.now();
      lostAt ??= now;
      const timeLeft = lostAt + GIVE_UP_PROMPTS_MS - now;
      if (timeLeft <= 0) throw createUnreachableError(promptId);
      await waitFor(Math.min(delayBeforeRetry(failures++, error), timeLeft), signal);
    }
  }
}

/** What the daemon says about a prompt whose end may have been missed. Nothing, when its turn goes on. */
async function settleByStatus(
  wait: TurnWait,
  askStatus: AskTurnStatus,
  isRestarted: boolean,
): Promise<TurnResult | undefined> {
  const { promptId } = wait;
  let status: TurnStatus;
  try {
    status = await askStatus(wait);
  } catch (error) {
    if (!(error instanceof DaemonHttpError) || error.status !== 404) throw error;
    throw new DaemonPromptLostError(
      promptId,
      'The daemon was restarted; the prompt may not have ended.',
    );
  }
  // An agent that loses its daemon ends its turn so. To the caller it must not look like a wish of the user.
  if (status.state === 'interrupted' || (isRestarted && status.state === 'cancelled')) {
    throw new DaemonPromptLostError(promptId, 'The daemon was restarted; the prompt was cut off.');
  }
  return matchTurnStatus(status);
}

export function createUnreachableError(promptId: string): DaemonPromptLostError {
  return new DaemonPromptLostError(
    promptId,
    "The daemon can't be reached any more; the prompt may not have ended.",
  );
}

class StreamEndedError extends Error {
  override readonly name = 'StreamEndedError';

  constructor() {
    super('SSE stream ended');
  }
}

/** Fails as soon as the signal is cancelled, whatever becomes of the promise. */
function unlessAborted<Value>(promise: Promise<Value>, signal?: AbortSignal): Promise<Value> {
  if (!signal) return promise;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(toAbortError(signal));
    if (signal.aborted) cancel();
    else signal.addEventListener('abort', cancel, { once: true });
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel));
  });
}
