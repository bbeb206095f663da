import type { TranscriptDraft } from './copyOnWrite.ts';
import { rebuildPositions } from './indexes.ts';
import { estimateDaemonTranscriptBlockBytes } from './sizeBudget.ts';
import { TRIMMED_PERMISSION_BLOCK_ID, TRIMMED_TOOL_BLOCK_ID } from './transcriptState.ts';

/** Takes the oldest blocks away until the rest is within both budgets. The newest always stays. */
export function trimTranscriptState(draft: TranscriptDraft): void {
  const { state } = draft;
  const { blocks, maxBlocks, maxRetainedBytes } = state;
  let count = 0;
  let bytes = state.retainedBytes;
  while (
    count < blocks.length - 1 &&
    (blocks.length - count > maxBlocks || bytes > maxRetainedBytes)
  ) {
    const block = blocks[count++];
    if (!block) break;
    bytes -= estimateDaemonTranscriptBlockBytes(block);
    // What comes later for these must not make a new block.
    if (block.kind === 'tool') {
      draft.map('toolBlockByCallId').set(block.toolCallId, TRIMMED_TOOL_BLOCK_ID);
      draft.map('toolProgress').delete(block.toolCallId);
    }
    if (block.kind === 'permission') {
      draft.map('permissionBlockByRequestId').set(block.requestId, TRIMMED_PERMISSION_BLOCK_ID);
    }
  }
  if (count === 0) return;
  draft.addBytes(bytes - state.retainedBytes);
  draft.replaceBlocks(blocks.slice(count));
  rebuildPositions(draft);
  state.isHistoryPartial = true;
  pruneMarkers(draft, 'toolBlockByCallId', TRIMMED_TOOL_BLOCK_ID);
  pruneMarkers(draft, 'permissionBlockByRequestId', TRIMMED_PERMISSION_BLOCK_ID);
  draft.reportBlocks(true);
}

/** They, too, must not grow with the session: the oldest go first. */
function pruneMarkers(
  draft: TranscriptDraft,
  name: 'toolBlockByCallId' | 'permissionBlockByRequestId',
  marker: string,
): void {
  const marked = [...draft.state[name]].filter(([, blockId]) => blockId === marker);
  const surplus = marked.length - Math.max(0, draft.state.maxBlocks);
  for (const [id] of marked.slice(0, Math.max(0, surplus))) draft.map(name).delete(id);
}
