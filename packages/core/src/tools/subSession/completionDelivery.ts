/** How the daemon tells a session of the end of another one that it has started. */
import { setTimeout as sleep } from 'node:timers/promises';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';

export interface CompletionParent {
  /** Undefined when there is no such session any more. */
  enqueueBackgroundNotification(notification: object): Promise<{ accepted: boolean } | undefined>;
}

/** Tries until the parent has it in its transcript, or there is no parent, or no time is left. */
export async function awaitSentCompletionAcceptance(
  parent: CompletionParent,
  { parentId, taskId }: { parentId: string; taskId: string },
  notification: object,
  { signal, deadline }: { signal: AbortSignal; deadline: number },
): Promise<'accepted' | 'missing'> {
  // A parent that hangs must not hold the delivery for longer than that.
  const limit = AbortSignal.timeout(Math.max(deadline - Date.now(), MIN_ANSWER_MS));
  const isOver = AbortSignal.any([signal, limit]);
  let cause: unknown;
  for (let attempt = 0; ; attempt++) {
    signal.throwIfAborted();
    try {
      const sent = parent.enqueueBackgroundNotification(notification);
      const answer = await waitForAbortable(sent, isOver);
      if (!answer) return 'missing';
      if (answer.accepted) return 'accepted';
    } catch (error) {
      signal.throwIfAborted();
      cause = error;
    }
    if (limit.aborted || Date.now() >= deadline) {
      throw new Error(
        `Parent ${parentId} did not durably accept completion for sub-session ${taskId}.`,
        { cause },
      );
    }
    const delay = Math.min(BASE_DELAY_MS * 2 ** attempt, MAX_DELAY_MS);
    await sleep(delay, undefined, { ref: false, signal }).catch(() => signal.throwIfAborted());
  }
}

const BASE_DELAY_MS = 500;
const MAX_DELAY_MS = 30_000;
/** Also when there is no time left: the parent is asked at least once. */
const MIN_ANSWER_MS = 5_000;
