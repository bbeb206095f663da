import type { BridgeState } from '../bridgeState.ts';
import type { SessionEntry } from './sessionEntries.ts';

/** From here on the session isn't live. What was told before still reaches its clients. */
export function removeSession(state: BridgeState, entry: SessionEntry, reason: string): void {
  const { sessionId, workspaceCwd } = entry;
  if (state.byId.get(sessionId) !== entry) return;
  state.byId.delete(sessionId);
  entry.channel.sessionIds.delete(sessionId);
  if (state.defaultEntry === entry) state.defaultEntry = undefined;
  if (entry.promptActive) state.activePromptCounter--;
  entry.promptActive = false;
  entry.closing = true;
  clearTimeout(entry.promptSettledCloseTimer);
  entry.events.close();
  entry.history.close();
  entry.releaseAdmission?.();
  entry.attachments
    ?.close()
    .catch(error => state.log(`the attachments of ${sessionId} were not cleaned up: ${error}`));
  state.options.onSessionLifecycle?.({ type: 'removed', sessionId, workspaceCwd, reason });
}
