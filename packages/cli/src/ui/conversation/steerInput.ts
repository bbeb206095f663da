/** Prompts that reach the model while it is still at work, together with the results of its tools. */
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import type { InboxDelivery } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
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
      parts,
      typedText: messages.map(({ text }) => text).join('\n'),
      accept: once(accept),
      giveBack: once(() => putBack(restoreMessages)),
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
  try {
    signal.throwIfAborted();
    return await waitForAbortable(run(), signal);
  } catch (error) {
    throw error instanceof Error ? error : new Error(ABORTED_MESSAGE);
  }
}

const ABORTED_MESSAGE = 'Mid-turn @ command resolution aborted';

const logger = createDebugLogger('TURN_STREAM');
