import { LOAD_REPLAY_META_KEY } from '@tarn-code/core/sessions/updates/boundaryObservation';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { readMember } from '@tarn-code/core/utils/json/members';
import { SessionBusyError } from '../../errors/serveErrors.ts';
import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { type BridgeState, type ClientContext, isLive } from '../bridgeState.ts';
import { askSession, requireAnsweringSession, runSessionOperation } from './askSession.ts';
import { askForHistory } from './restore.ts';
import type { SessionEntry } from './sessionEntries.ts';

export interface RewindRequest {
  promptId: string;
  /** Also bring the files back to what they were before the prompt. */
  rewindFiles: boolean;
}

/** Takes back a prompt and all that came after it, for every client of the session. */
export async function rewindSession(
  state: BridgeState,
  sessionId: string,
  request: RewindRequest,
  context?: ClientContext,
): Promise<object> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  // The agent may hear of the rewind before it has begun with the prompt, which would be lost then.
  if (entry.pendingPromptCount > 0) throw new SessionBusyError(sessionId);
  const { earlierRewind, letPromptsGo } = holdPrompts(entry);
  try {
    await earlierRewind;
    return await runSessionOperation(entry, async () => {
      const method = SERVE_CONTROL_EXT_METHODS.sessionRewind;
      const answer = await askSession(state, entry, method, request);
      if (readMember(answer, 'rewound') !== true || !isLive(state, entry)) return answer;
      await seedHistoryAnew(state, entry);
      const targetTurnIndex = readMember(answer, 'targetTurnIndex');
      entry.events.publish({
        type: SESSION_EVENTS.rewound,
        data: { sessionId, promptId: request.promptId, targetTurnIndex },
        ...(clientId !== undefined && { originatorClientId: clientId }),
      });
      return answer;
    });
  } finally {
    letPromptsGo();
  }
}

/** A prompt that began before the history is read would be missing in it. */
function holdPrompts(entry: SessionEntry) {
  const gate = createDeferred<void>();
  const earlierRewind = entry.promptTail;
  entry.promptTail = earlierRewind.then(() => gate.promise);
  return { earlierRewind, letPromptsGo: gate.resolve };
}

/** What the bridge keeps for clients that join later still holds what was taken back. */
async function seedHistoryAnew(state: BridgeState, entry: SessionEntry): Promise<void> {
  const { channel, sessionId, history } = entry;
  let replay: unknown;
  try {
    const answer = await askForHistory(state, channel, 'load', sessionId);
    replay = readMember(readMember(answer, '_meta'), LOAD_REPLAY_META_KEY);
  } catch (error) {
    // The transcript can still be read page by page.
    state.log(`the history of session ${sessionId} was not read again: ${String(error)}`);
  }
  const updates = readMember(replay, 'updates');
  entry.historyHasMore = replay === undefined || readMember(replay, 'hasMore') === true;
  if (Array.isArray(updates) && updates.length > 0) {
    channel.client.seedSessionUpdates(entry, updates, { isListed: true });
  } else history.seedReplayEvents([]);
}
