/*
 * Finds the call that is running and brings the lookup maps back in line after the block list was
 * cut. A cut replaces the list first, then takes off the bytes, rebuilds the maps and reports
 * last, so that the notice carries the final figures. The rebuilding reads the draft's present
 * blocks and so has to come after the list was replaced.
 */
import type { TranscriptDraft } from './copyOnWrite.ts';
import { estimateDaemonTranscriptBlockBytes } from './sizeBudget.ts';
import {
  type DaemonTranscriptState,
  type ToolBlock,
  TRIMMED_TOOL_BLOCK_ID,
} from './transcriptState.ts';

/** The block of the call that works at the moment. */
export function selectCurrentTool(state: DaemonTranscriptState): ToolBlock | undefined {
  const { currentToolCallId, toolBlockByCallId, blockIndexById, blocks } = state;
  const blockId = currentToolCallId && toolBlockByCallId.get(currentToolCallId);
  // A call whose block was trimmed has a marker here in place of a block id.
  if (!blockId || blockId === TRIMMED_TOOL_BLOCK_ID) return undefined;
  // Nothing stands at -1, so an id without a position gives no block.
  const block = blocks[blockIndexById.get(blockId) ?? -1];
  return block?.kind === 'tool' ? block : undefined;
}

/** The block at this place and all later ones go. */
export function truncateTranscriptBeforeBlock(draft: TranscriptDraft, blockIndex: number): void {
  const { blocks } = draft;
  const removed = blocks.slice(blockIndex);
  draft.replaceBlocks(blocks.slice(0, blockIndex));
  draft.addBytes(
    -removed.reduce((sum, block) => sum + estimateDaemonTranscriptBlockBytes(block), 0),
  );
  rebuildTranscriptIndexes(draft);
  if (removed.length > 0) draft.reportBlocks(false);
}

export function rebuildPositions(draft: TranscriptDraft): void {
  const positions = draft.map('blockIndexById');
  positions.clear();
  for (const [position, { id }] of draft.blocks.entries()) positions.set(id, position);
}

export function rebuildTranscriptIndexes(draft: TranscriptDraft): void {
  const { state, blocks } = draft;
  rebuildPositions(draft);
  for (const name of [
    'toolBlockByCallId',
    'permissionBlockByRequestId',
    'activeAssistantBlockByParent',
    'activeThoughtBlockByParent',
  ] as const) {
    // Markers of trimmed blocks go as well, since only blocks that are still in the list are
    // entered again below.
    draft.map(name).clear();
  }
  // These ids may belong to blocks that were cut, so none of them is kept.
  state.activeUserBlockId = undefined;
  state.activeAssistantBlockId = undefined;
  state.activeThoughtBlockId = undefined;
  state.currentToolCallId = undefined;
  state.lastFollowupSuggestion = undefined;
  for (const block of blocks) {
    if (block.kind === 'tool') draft.map('toolBlockByCallId').set(block.toolCallId, block.id);
    if (block.kind === 'permission') {
      draft.map('permissionBlockByRequestId').set(block.requestId, block.id);
    }
  }
  // Deleting during the walk does no harm: the first deletion either makes a copy, while the walk
  // goes on over the old map, or removes the entry just visited.
  for (const callId of state.toolProgress.keys()) {
    if (!state.toolBlockByCallId.has(callId)) draft.map('toolProgress').delete(callId);
  }
}
