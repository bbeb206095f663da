/*
 * Tests the order in which blocks are shown, the summary that tells a screen what to draw, states
 * seeded with blocks, and the size estimates. Most states come from the real reducer, fed with
 * short lists of events. Where `toBe` is used, getting the very same object back is part of what
 * is tested.
 */
import { expect, test } from 'vitest';
import type { DaemonUiEvent } from '../events/uiEvents.ts';
import { nextBlockChangeSummary, type TranscriptChangeSummary } from './changeSummary.ts';
import { selectTranscriptBlocksOrderedByEventId } from './eventOrder.ts';
import { reduceDaemonTranscriptEvents } from './reducer.ts';
import { estimateRetainedBytes } from './sizeBudget.ts';
import { createState } from './testState.ts';
import { createDaemonTranscriptState } from './transcriptState.ts';

const tool = (toolCallId: string, eventId?: number, more: object = {}): DaemonUiEvent => ({
  type: 'tool.update',
  toolCallId,
  ...(eventId !== undefined && { eventId }),
  ...more,
});
const reduce = (...events: DaemonUiEvent[]) =>
  reduceDaemonTranscriptEvents(createDaemonTranscriptState({ now: 1 }), events, { now: 1 });

test('blocks stand in the order of the daemon, local ones where they were said', () => {
  const state = reduce(
    tool('L1'),
    tool('5', 5),
    tool('L2'),
    tool('L3'),
    tool('6', 6),
    tool('4', 4),
  );
  // L2 and L3 follow event 5 and get keys a little above 5.5, so they stay between 5 and 6. L1 has
  // no event before it and goes to the front.
  const ordered = selectTranscriptBlocksOrderedByEventId(state);
  const ids = ordered.map(block => (block.kind === 'tool' ? block.toolCallId : ''));
  expect(ids).toEqual(['L1', '4', '5', 'L2', 'L3', '6']);
  expect(selectTranscriptBlocksOrderedByEventId(state)).toBe(ordered);
});

test('a screen learns when only the last text has grown', () => {
  const first = reduce(tool('a'), { type: 'assistant.text.delta', text: 'x' });
  const word: DaemonUiEvent[] = [{ type: 'assistant.text.delta', text: 'y' }];
  const second = reduceDaemonTranscriptEvents(first, word);
  const start: TranscriptChangeSummary = {
    source: 'daemon',
    revision: 3,
    tailAppendBarrierRevision: 3,
  };
  const grown = nextBlockChangeSummary(start, first, second, word);
  expect(grown).toEqual({ ...start, revision: 4, tailBlockId: second.blocks[1]?.id });
  expect(nextBlockChangeSummary(grown, second, second, [])).toBe(grown);
  // The finished call is not the last block, so the barrier rises to the new revision 5 and no
  // tail is named.
  const changed = [tool('a', 9, { status: 'completed' })];
  const third = reduceDaemonTranscriptEvents(second, changed);
  expect(nextBlockChangeSummary(grown, second, third, changed)).toEqual({
    source: 'daemon',
    revision: 5,
    tailAppendBarrierRevision: 5,
  });
});

test('a state can begin with the blocks of another one', () => {
  const { blocks, retainedBytes } = reduce(tool('a'), tool('b'));
  const seeded = createState({ blocks });
  expect(seeded).toMatchObject({ blocks, retainedBytes });
  expect(seeded.blockIndexById.get(blocks[1]?.id ?? '')).toBe(1);
  // A total that is given is taken as it is, not counted anew.
  expect(createState({ blocks, retainedBytes: 5 }).retainedBytes).toBe(5);
});

// Contents are added to a fixed cost: `{ ab: 'cd' }` is 64 + 4 + 4 = 72, and `[1, 'a']` is 32 + 16
// + 2 = 50.
test.each<[unknown, number]>([
  ['abc', 6],
  [1, 16],
  [[], 32],
  [{}, 64],
  [{ ab: 'cd' }, 72],
  [[1, 'a'], 50],
  [undefined, 0],
  [new Uint8Array(7), 7],
])('%j takes about %d bytes', (value, bytes) => {
  expect(estimateRetainedBytes(value)).toBe(bytes);
});
