/** Prompts that reach the model while it is still at work, together with the results of its tools. */
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import type { InboxDelivery } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { QueuedUserMessage } from './queuedMessages.ts';

/** The prompts that wait. */
export interface SteerSource {
  /** Takes out those that may join a running turn, oldest first. */
  take: () => QueuedUserMessage[];
  /** They go back to where they were. */
  putBack: (messages: readonly QueuedUserMessage[]) => void;
  /** Reads what the messages mention. */
  resolve: (
    messages: readonly QueuedUserMessage[],
    signal: AbortSignal,
  ) => Promise<ResolvedSteerMessages>;
}

export interface ResolvedSteerMessages {
  parts: Part[];
  /** Those that go back to the queue if the model does not get them after all. */
  restoreMessages: readonly QueuedUserMessage[];
  /** Shows them in the conversation and records them. */
  accept: () => void;
}

/** Only the first answer to a delivery counts. */
export async function prepareSteerInput(
  messages: readonly QueuedUserMessage[],
  signal: AbortSignal,
  { resolve, putBack }: Pick<SteerSource, 'resolve' | 'putBack'>,
): Promise<InboxDelivery | undefined> {
  if (messages.length === 0) return undefined;
  try {
    const { parts, restoreMessages, accept } = await resolveWithAbort(signal, () =>
      resolve(messages, signal),
    );
    if (signal.aborted) {
      putBack(restoreMessages);
      return undefined;
    }
    if (parts.length === 0) return undefined;
    let isSettled = false;
    const once = (run: () => void) => () => {
      if (isSettled) return;
      isSettled = true;
      run();
    };
    return {
      ...{ parts, typedText: messages.map(({ text }) => text).join('\n') },
      ...{ accept: once(accept), giveBack: once(() => putBack(restoreMessages)) },
    };
  } catch (error) {
    putBack(messages);
    logger.debug(`Failed to prepare steer input: ${getErrorMessage(error)}`);
    return undefined;
  }
}

/** Gives up as soon as the signal is aborted, whatever the work is doing. */
export async function resolveWithAbort<Result>(
  signal: AbortSignal,
  run: () => Promise<Result>,
): Promise<Result> {
  let stop = () => {};
  const aborted = new Promise<never>((_, reject) => {
    stop = () => {
      const { reason } = signal;
      reject(reason instanceof Error ? reason : new Error(ABORTED_MESSAGE));
    };
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
  });
  try {
    return await (signal.aborted ? aborted : Promise.race([run(), aborted]));
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

const ABORTED_MESSAGE = 'Mid-turn @ command resolution aborted';

const logger = createDebugLogger('TURN_STREAM');
