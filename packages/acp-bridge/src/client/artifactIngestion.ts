import type { BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { prepareArtifactWorkspace } from '../bridge/workspace/artifactWorkspace.ts';
import { upsertAndPublishArtifactsReady } from './artifactStorage.ts';
import type { ArtifactBatch, ArtifactStore } from './sessionArtifacts.ts';

/** Stores a batch, or keeps it until the session has a folder. Never fails: the work of the agent goes on. */
export async function upsertAndPublishArtifacts(
  state: BridgeState,
  entry: SessionEntry,
  batch: ArtifactBatch,
): Promise<void> {
  const { artifacts: store, sessionId } = entry;
  if (!store || batch.artifacts.length === 0) return;
  const defer = (reason: string) => {
    deferArtifactBatch(state, entry, store, batch);
    state.log(`[artifacts] session=${sessionId} action=deferred reason=${reason}`);
  };
  if (!entry.artifactWorkspaceReady) return defer('workspace_not_bound');
  try {
    // Brings those that wait to the store first.
    await prepareArtifactWorkspace(state, entry);
  } catch {
    return defer('workspace_prepare_failed');
  }
  await upsertAndPublishArtifactsReady(state, entry, store, batch);
}

/** Only the newest are kept, as many as the store takes at once. */
function deferArtifactBatch(
  { log }: BridgeState,
  entry: SessionEntry,
  { inputBatchLimit }: ArtifactStore,
  batch: ArtifactBatch,
): void {
  const { deferredArtifactBatches: batches, sessionId } = entry;
  batches.push({ ...batch, artifacts: [...batch.artifacts] });
  entry.deferredArtifactInputCount += batch.artifacts.length;
  let overflow = entry.deferredArtifactInputCount - inputBatchLimit;
  if (overflow <= 0) return;
  entry.deferredArtifactInputCount -= overflow;
  while (overflow > 0) {
    const removed = batches[0]?.artifacts.splice(0, overflow).length ?? overflow;
    overflow -= removed;
    if (batches[0]?.artifacts.length === 0) batches.shift();
  }
  log(`[artifacts] session=${sessionId} action=deferred_truncated reason=workspace_not_bound`);
}
