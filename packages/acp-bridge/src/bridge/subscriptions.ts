/*
 * Opens the event stream of one session for a client and can put a snapshot of the session's state
 * into it. subscribeEvents takes the subscription, stops the timer set after the last prompt, and
 * has a question left over from a restore asked again through continueSession. With a snapshot
 * wanted, the stream is passed through addSnapshot, which hands on each event unchanged and adds
 * one frame.
 */
import type { SubscribeOptions } from '../events/eventBus.ts';
import {
  type DaemonEventEnvelope,
  EVENT_SCHEMA_VERSION,
  STREAM_FRAMES,
} from '../events/eventTypes.ts';
import { type BridgeState, requireSession } from './bridgeState.ts';
import { cancelPromptSettledTimer } from './sessions/autoClose.ts';
import type { SessionEntry } from './sessions/sessionEntries.ts';
import { continueSession } from './turns/prompts.ts';

export interface SessionSubscribeOptions extends SubscribeOptions {
  /** Also tells how the session stands: first of all, or right after what was missed. */
  snapshot?: boolean;
}

/** Fails at once, not at the first reading, when there is no such session. */
export function subscribeEvents(
  state: BridgeState,
  sessionId: string,
  { snapshot, ...options }: SessionSubscribeOptions = {},
): AsyncIterable<DaemonEventEnvelope> {
  const { entry } = requireSession(state, sessionId);
  const events = entry.events.subscribe(options);
  cancelPromptSettledTimer(entry);
  fireDeferredRestoreAskUserQuestionPrompt(state, entry);
  state.options.onActivity?.();
  // Without lastEventId nothing was missed, so the snapshot comes first. With one, it waits for
  // the end of the replay, else older events would come after it and seem newer.
  return snapshot ? addSnapshot(entry, events, options.lastEventId === undefined) : events;
}

/** Now somebody is there to answer. All clients see the question. */
function fireDeferredRestoreAskUserQuestionPrompt(state: BridgeState, entry: SessionEntry): void {
  if (!entry.hasOpenQuestionOfRestore) return;
  // Cleared before the call, so a second subscriber doesn't have the question asked twice.
  entry.hasOpenQuestionOfRestore = false;
  continueSession(state, entry.sessionId).catch(error =>
    state.log(`the open question of ${entry.sessionId} was not asked again: ${String(error)}`),
  );
}

async function* addSnapshot(
  entry: SessionEntry,
  events: AsyncIterable<DaemonEventEnvelope>,
  isFirst: boolean,
): AsyncGenerator<DaemonEventEnvelope> {
  // Runs at the first reading, so the snapshot shows the session as it is then.
  if (isFirst) yield createSnapshot(entry);
  let isDue = !isFirst;
  for await (const event of events) {
    yield event;
    if (!isDue || event.type !== STREAM_FRAMES.replayComplete) continue;
    isDue = false;
    yield createSnapshot(entry);
  }
}

function createSnapshot(entry: SessionEntry): DaemonEventEnvelope {
  const { sessionId, currentModelId, currentApprovalMode, planExecutionMode } = entry;
  return {
    v: EVENT_SCHEMA_VERSION,
    type: STREAM_FRAMES.sessionSnapshot,
    data: {
      sessionId,
      currentModelId: currentModelId ?? null,
      currentApprovalMode: currentApprovalMode ?? null,
      ...(planExecutionMode !== undefined && { planExecutionMode }),
      recordingDegraded: entry.recordingDegraded,
    },
    _meta: { serverTimestamp: Date.now() },
  };
}
