import type { DaemonUiEvent } from '../events/uiEvents.ts';
import type { DaemonTranscriptState } from './transcriptState.ts';

/** Tells a screen how much it has to draw anew. */
export interface TranscriptChangeSummary {
  source: string;
  revision: number;
  /** Who has drawn this revision or a later one needs only the last block. */
  tailAppendBarrierRevision: number;
  tailBlockId?: string;
}

export function nextBlockChangeSummary(
  current: TranscriptChangeSummary,
  previous: DaemonTranscriptState,
  next: DaemonTranscriptState,
  events: readonly DaemonUiEvent[],
): TranscriptChangeSummary {
  if (previous.blocks === next.blocks) return current;
  const { source, tailAppendBarrierRevision } = current;
  const revision = current.revision + 1;
  const tailBlockId = streamingTailAppendBlockId(previous, next, events);
  return tailBlockId === undefined
    ? { source, revision, tailAppendBarrierRevision: revision }
    : { source, revision, tailAppendBarrierRevision, tailBlockId };
}

/** The last block, if all that has happened is that its text has grown. */
function streamingTailAppendBlockId(
  previous: DaemonTranscriptState,
  next: DaemonTranscriptState,
  events: readonly DaemonUiEvent[],
): string | undefined {
  const [before, after] = [previous.blocks.at(-1), next.blocks.at(-1)];
  const isGrowing = after?.kind === 'assistant' || after?.kind === 'thought';
  const isTailAlone =
    isGrowing &&
    after.streaming &&
    before?.id === after.id &&
    previous.blocks.length === next.blocks.length &&
    events.every(({ type }) => type === `${after.kind}.text.delta`) &&
    // A subagent's words may have gone elsewhere.
    next.blocks.every((block, index) => block === after || block === previous.blocks[index]);
  return isTailAlone ? after.id : undefined;
}
