/*
 * Adds a short recap of the session to the history, provided that no turn is running and enough
 * prompts have been sent. The history itself is the only memory: the last recap item in it marks
 * where counting starts again. The request for the text runs between two checks for idleness, and
 * a failure ends in the debug log.
 */
import { generateSessionRecap } from '@tarn-code/core/engine/sideRequests/sessionRecap';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { HistoryItem } from '../history/historyItem.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** Whether enough has happened to be worth a few sentences. */
export function shouldFireRecap(history: readonly HistoryItem[]): boolean {
  // Only an explicit false excludes an item. One without the field counts as sent.
  const countPrompts = (items: readonly HistoryItem[]) =>
    items.filter(item => item.type === 'user' && item.sentToModel !== false).length;
  if (countPrompts(history) < MIN_USER_MESSAGES_TO_FIRE) return false;
  const last = history.findLastIndex(({ type }) => type === 'away_recap');
  // The slice begins with the recap itself, which is no user item. With prompts, a recap and one
  // more prompt the count is 1, so nothing fires until the next.
  return last < 0 || countPrompts(history.slice(last)) >= MIN_USER_MESSAGES_SINCE_LAST_RECAP;
}

/** For a user who comes back: where things stand. Whatever he types next is more important. */
export async function addAwayRecap(session: InterfaceSession, signal: AbortSignal): Promise<void> {
  const { history, turns, starting } = session;
  if (!turns.isIdle() || !shouldFireRecap(history.items.get())) return;
  try {
    const text = await generateSessionRecap(starting.config, signal);
    // A turn may have begun during the wait, and a recap would then land in the middle of it.
    if (text && !signal.aborted && turns.isIdle()) history.addItem({ type: 'away_recap', text });
  } catch (error) {
    if (!signal.aborted) logger.debug('There is no recap:', error);
  }
}

const MIN_USER_MESSAGES_TO_FIRE = 3;
const MIN_USER_MESSAGES_SINCE_LAST_RECAP = 2;

const logger = createDebugLogger('INTERFACE');
