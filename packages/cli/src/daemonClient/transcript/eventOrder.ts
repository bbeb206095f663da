/*
 * Sorts blocks by number keys made from their event ids, and by their times where the keys are
 * equal. The sorted list is remembered for each `blocks` array, so an array must not be changed
 * once it was sorted here.
 */
import type { DaemonTranscriptBlock, DaemonTranscriptState } from './transcriptState.ts';

/** In the order in which the daemon has told it. What only this client knows stands where it was said. */
export function selectTranscriptBlocksOrderedByEventId({
  blocks,
}: DaemonTranscriptState): readonly DaemonTranscriptBlock[] {
  const known = orderedLists.get(blocks);
  if (known) return known;
  const keys = buildEventOrderKeys(blocks);
  const ordered = blocks.toSorted((a, b) => compareBlocksByEventOrder(a, b, keys));
  orderedLists.set(blocks, ordered);
  return ordered;
}

const orderedLists = new WeakMap<object, readonly DaemonTranscriptBlock[]>();

export function buildEventOrderKeys(
  blocks: readonly DaemonTranscriptBlock[],
): ReadonlyMap<string, number> {
  // Puts local blocks from before the first known event ahead of all others. At this size the
  // small fraction for the position is rounded away, so they tie and their times decide.
  let base = -Number.MAX_SAFE_INTEGER;
  return new Map(
    blocks.map(({ id, eventId }, position) => {
      // After event 5 a local block at position 2 gets 5.500002, which is still before event 6.
      if (eventId !== undefined) base = eventId + 0.5;
      return [id, eventId ?? base + position / 1_000_000];
    }),
  );
}

export function compareBlocksByEventOrder(
  a: DaemonTranscriptBlock,
  b: DaemonTranscriptBlock,
  keys: ReadonlyMap<string, number>,
): number {
  const difference = (keys.get(a.id) ?? 0) - (keys.get(b.id) ?? 0);
  if (difference !== 0) return difference;
  return a.serverTimestamp !== undefined && b.serverTimestamp !== undefined
    ? a.serverTimestamp - b.serverTimestamp
    : a.clientReceivedAt - b.clientReceivedAt;
}
