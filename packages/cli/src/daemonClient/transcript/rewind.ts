import { readMember } from '@tarn-code/core/utils/json/members';
import type { TranscriptDraft } from './copyOnWrite.ts';
import { truncateTranscriptBeforeBlock } from './indexes.ts';
import type { DaemonTranscriptBlock } from './transcriptState.ts';

/**
 * The session has gone back to before one of its turns. Without its beginning the turns can't be counted, so the
 * caller loads the session again.
 */
export function rewindTranscriptToUserTurn(draft: TranscriptDraft, targetTurnIndex: number): void {
  const { state, blocks } = draft;
  if (state.isHistoryPartial) {
    state.awaitingResync = true;
    return;
  }
  const starts = blocks.flatMap((block, position) => (beginsTurn(block) ? [position] : []));
  const position = starts[targetTurnIndex] ?? starts.at(-1);
  if (position !== undefined) truncateTranscriptBeforeBlock(draft, position);
}

/** What is said while the agent works has begun no turn. */
function beginsTurn({ kind, parentToolCallId, meta }: DaemonTranscriptBlock): boolean {
  return kind === 'user' && parentToolCallId === undefined && readMember(meta, 'midTurn') !== true;
}
