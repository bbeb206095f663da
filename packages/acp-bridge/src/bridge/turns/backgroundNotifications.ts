/*
 * Passes a notification on to the agent of a session and reports whether the agent took it. The
 * call is counted on the entry while it is out, and the idle check follows once the count is down
 * again.
 */
import { readMember } from '@tarn-code/core/utils/json/members';
import { SessionNotFoundError } from '../../errors/serveErrors.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { askAgent, type BridgeState, requireSession } from '../bridgeState.ts';
import { maybeCloseIdleSession } from '../sessions/autoClose.ts';
import { findCloseOutcome } from '../sessions/closeState.ts';

/** Tells a session of work elsewhere that has ended. Accepted means that it stands in the transcript. */
export async function enqueueBackgroundNotification(
  state: BridgeState,
  sessionId: string,
  notification: object,
): Promise<{ sessionId: string; accepted: boolean }> {
  const closeOutcome = findCloseOutcome(state, sessionId);
  // A close under way is awaited first, so requireSession judges by its result.
  if (closeOutcome) await closeOutcome;
  const { entry } = requireSession(state, sessionId);
  if (entry.channel.isDying) throw new SessionNotFoundError(sessionId);
  entry.pendingAgentNotificationCount++;
  try {
    const method = SERVE_CONTROL_EXT_METHODS.sessionBackgroundNotification;
    // sessionId stands last, so one inside the notification can't replace it.
    const answer = await askAgent(state, entry.channel, method, { ...notification, sessionId });
    return { sessionId, accepted: readMember(answer, 'accepted') === true };
  } finally {
    entry.pendingAgentNotificationCount--;
    void maybeCloseIdleSession(state, entry, 'agent_notification_settled');
  }
}
