/** How the daemon tells a session of the end of another one that it has started. */
import { setTimeout as sleep } from 'node:timers/promises';
import { escapeXml } from '../../utils/text/escapeXml.ts';

/** Escapes as much as fits. What was cut ends with a mark, if there is room for one. */
export function escapeXmlWithinBudget(value: string, budget: number): string {
  const kept: string[] = [];
  let length = 0;
  let isCut = false;
  for (const character of value) {
    const escaped = escapeXml(character);
    isCut = length + escaped.length > budget;
    if (isCut) break;
    kept.push(escaped);
    length += escaped.length;
  }
  if (!isCut) return kept.join('');
  while (kept.length > 0 && length + TRUNCATION_MARKER.length > budget) {
    length -= kept.pop()?.length ?? 0;
  }
  return length + TRUNCATION_MARKER.length <= budget ? `${kept.join('')}${TRUNCATION_MARKER}` : '';
}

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
  let cause: unknown;
  for (let attempt = 0; ; attempt++) {
    signal.throwIfAborted();
    try {
      const answer = await parent.enqueueBackgroundNotification(notification);
      if (!answer) return 'missing';
      if (answer.accepted) return 'accepted';
    } catch (error) {
      cause = error;
    }
    if (Date.now() >= deadline) {
      throw new Error(
        `Parent ${parentId} did not durably accept completion for sub-session ${taskId}.`,
        { cause },
      );
    }
    const delay = Math.min(BASE_DELAY_MS * 2 ** attempt, MAX_DELAY_MS);
    await sleep(delay, undefined, { ref: false, signal }).catch(() => signal.throwIfAborted());
  }
}

const TRUNCATION_MARKER = ' [truncated]';
const BASE_DELAY_MS = 500;
const MAX_DELAY_MS = 30_000;
