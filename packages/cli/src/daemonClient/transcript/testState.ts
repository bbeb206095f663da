/*
 * Builds a full state from a partial one, for instance from a list of blocks alone. Defaults come
 * from an empty state, the seed's fields override them, and positions are rebuilt at the end to
 * fit the blocks.
 */
import { TranscriptDraft } from './copyOnWrite.ts';
import { rebuildPositions } from './indexes.ts';
import { estimateDaemonTranscriptBlockBytes } from './sizeBudget.ts';
import { createDaemonTranscriptState, type DaemonTranscriptState } from './transcriptState.ts';

/** A state that begins with what another one has held. */
export function createState(seed: Partial<DaemonTranscriptState>): DaemonTranscriptState {
  const { maxBlocks, maxRetainedBytes, now, blocks = [] } = seed;
  const empty = createDaemonTranscriptState({
    ...(maxBlocks !== undefined && { maxBlocks }),
    ...(maxRetainedBytes !== undefined && { maxRetainedBytes }),
    ...(now !== undefined && { now }),
  });
  const bytes = blocks.reduce((sum, block) => sum + estimateDaemonTranscriptBlockBytes(block), 0);
  // The array is copied, so the seed keeps its own. A given retainedBytes wins over the sum, even
  // when it is 0.
  const draft = new TranscriptDraft(
    { ...empty, ...seed, blocks: [...blocks], retainedBytes: seed.retainedBytes ?? bytes },
    { now: empty.now },
  );
  rebuildPositions(draft);
  return draft.state;
}
