/** How the daemon tells a session of the end of another one that it has started. */
import { setTimeout as sleep } from 'node:timers/promises';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { readMember } from '../../utils/json/members.ts';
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

export interface ParentEvents {
  subscribeEvents(
    sessionId: string,
    options: { lastEventId?: number | undefined; epoch?: string | undefined; signal: AbortSignal },
  ): AsyncIterable<{ type: string; data?: unknown }>;
}

/**
 * Whether a parent that was restored has told of the end. The stream is followed from where its reader
 * was before the parent got it.
 */
export async function awaitRecoveredParentNotification(
  parent: ParentEvents,
  { parentId, taskId }: { parentId: string; taskId: string },
  { signal, ...from }: { signal: AbortSignal; lastEventId?: number; epoch?: string },
): Promise<boolean> {
  const isOver = AbortSignal.any([signal, AbortSignal.timeout(RESTORED_PARENT_TIMEOUT_MS)]);
  let isTold = false;
  try {
    for await (const event of parent.subscribeEvents(parentId, { ...from, signal: isOver })) {
      if (isOver.aborted) return false;
      isTold ||= isNotificationOf(taskId, event.data);
      if (isTold && event.type === 'background_notification_turn_complete') return true;
    }
  } catch (error) {
    if (!isOver.aborted) throw error;
  }
  return false;
}

function isNotificationOf(taskId: string, data: unknown): boolean {
  const meta = readMember(readMember(data, 'update'), '_meta');
  const isNotice = readMember(meta, 'source') === 'background_notification';
  return isNotice && readMember(readMember(meta, 'backgroundTask'), 'taskId') === taskId;
}

const TRUNCATION_MARKER = ' [truncated]';
const BASE_DELAY_MS = 500;
const MAX_DELAY_MS = 30_000;
/** Also when there is no time left: the parent is asked at least once. */
const MIN_ANSWER_MS = 5_000;
const RESTORED_PARENT_TIMEOUT_MS = 10 * 60 * 1_000;
