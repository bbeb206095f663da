/*
 * Puts batches of artifacts into the store of a session and publishes an event for each change
 * that the store reports. New batches and deferred ones take the same path; the deferred go from
 * the oldest on and leave their queue only after they are stored.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import type { ArtifactBatch, ArtifactStore, TurnAttribution } from './sessionArtifacts.ts';

/** Fails with a batch that can't be stored; it and those behind it stay where they are. */
export async function drainDeferredSessionArtifacts(
  state: BridgeState,
  entry: SessionEntry,
): Promise<void> {
  const { artifacts: store, deferredArtifactBatches: batches } = entry;
  // The head is read anew on each pass, as the queue can grow or be cut at its front during the
  // await.
  for (let batch = batches[0]; store && batch; batch = batches[0]) {
    if (!(await upsertAndPublishArtifactsReady(state, entry, store, batch))) {
      throw new Error('Deferred artifact ingestion failed.');
    }
    // While it was stored, newer ones may have pushed it out.
    if (batches[0] !== batch) continue;
    batches.shift();
    // The length is taken after storing. If a batch of 5 was cut to 3 meanwhile, the count has
    // already lost those 2, so only 3 go off here.
    entry.deferredArtifactInputCount -= batch.artifacts.length;
  }
}

/** Whether they are stored. */
export async function upsertAndPublishArtifactsReady(
  { log }: BridgeState,
  { sessionId, events }: SessionEntry,
  store: ArtifactStore,
  { artifacts, options, turn }: ArtifactBatch,
): Promise<boolean> {
  // Quoting the reason as JSON keeps a text with line breaks on one line of the log.
  const note = (action: string, reason: string) =>
    log(`[artifacts] session=${sessionId} action=${action} reason=${JSON.stringify(reason)}`);
  try {
    const { changes, warnings = [] } = await store.upsertMany(artifacts, options);
    for (const warning of warnings) note('warning', warning);
    publishArtifactChanges({ sessionId, events }, changes, turn);
    return true;
  } catch (error) {
    note('dropped', getErrorMessage(error));
    // A failure is logged and told as false, not thrown; draining turns it into an error so that
    // the batch stays queued.
    return false;
  }
}

export function publishArtifactChanges(
  { sessionId, events }: Pick<SessionEntry, 'sessionId' | 'events'>,
  changes: readonly object[],
  turn: TurnAttribution,
): void {
  for (const change of changes) {
    // The attribution goes beside `data` on the event, not into it.
    events.publish({
      type: SESSION_EVENTS.artifactChanged,
      data: { sessionId, change },
      ...turn,
    });
  }
}
