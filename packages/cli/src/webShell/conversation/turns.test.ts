/*
 * Runs small events through the real transcript reducer and checks how the resulting blocks are
 * grouped into turns and arranged within them. The builders make the events, "read" turns them
 * into blocks, and "describe" boils the arranged items down to nested arrays that can be compared
 * at a glance.
 */
import { expect, test } from 'vitest';
import type { DaemonUiEvent } from '../../daemonClient/events/uiEvents.ts';
import { reduceDaemonTranscriptEvents } from '../../daemonClient/transcript/reducer.ts';
import { createDaemonTranscriptState } from '../../daemonClient/transcript/transcriptState.ts';
import { arrangeTurn, findOpenQuestions, groupTurns, type Item } from './turns.ts';

/**
 * Even an empty meta sets the discrete flag, while no meta at all leaves the event plain. Without
 * midTurn, the words begin a turn.
 */
const say = (text: string, meta?: object): DaemonUiEvent => ({
  type: 'user.text.delta',
  text,
  ...(meta && { meta: { tarnDiscreteMessage: true, ...meta } }),
});
const call = (toolCallId: string, more: object = {}): DaemonUiEvent => ({
  type: 'tool.update',
  toolCallId,
  status: 'completed',
  ...more,
});
/**
 * The tool kind is what marks a call as a plan; the entries are read from its raw output.
 */
const plan = (toolCallId: string, ...states: string[]) =>
  call(toolCallId, {
    toolKind: 'updated_plan',
    rawOutput: { entries: states.map(status => ({ content: 'x', status })) },
  });
/**
 * The verdict comes from the kind in "raw", not from the label: "selected:yes" finds "allow_once",
 * which begins with "allow", so the call counts as allowed.
 */
const question = (requestId: string, toolCallId: string): DaemonUiEvent => ({
  type: 'permission.request',
  requestId,
  title: 'Write',
  toolCall: { toolCallId },
  options: [
    { optionId: 'yes', label: 'Allow', raw: { kind: 'allow_once' } },
    { optionId: 'no', label: 'Reject', raw: { kind: 'reject_once' } },
  ],
});
const answer = (requestId: string, outcome: string): DaemonUiEvent => ({
  type: 'permission.resolved',
  requestId,
  outcome,
});

const read = (...events: DaemonUiEvent[]) =>
  reduceDaemonTranscriptEvents(createDaemonTranscriptState(), events).blocks;

/**
 * A call becomes its id, its verdict and then its inner items, so nesting in the result is nesting
 * in the turn.
 */
function describe(items: readonly Item[]): unknown[] {
  return items.map(item => {
    if (item.kind === 'plan') return item.entries.map(({ status }) => status);
    if (item.kind === 'words') return 'text' in item.block ? item.block.text : item.block.kind;
    const { block, verdict, inner } = item;
    return [block.toolCallId, verdict ?? 'unasked', ...describe(inner)];
  });
}

test('what is said while the agent works belongs to the turn that runs', () => {
  const turns = groupTurns(read(say('a'), call('1'), say('b', { midTurn: true }), say('c', {})));
  expect(turns.map(turn => describe(arrangeTurn(turn)))).toEqual([
    ['a', ['1', 'unasked'], 'b'],
    ['c'],
  ]);
});

// The plan stands where p1 was but shows the states of p2. Question q2 comes before its call and
// still finds it by id. Call 4 names a parent that is not among the blocks, so it stands at the
// top instead of vanishing.
test('answers stand on the line of their call, subagents inside of theirs, and a plan in one place', () => {
  const blocks = read(
    plan('p1', 'in_progress', 'pending'),
    call('1'),
    question('q1', '1'),
    question('q2', '2'),
    answer('q1', 'selected:yes'),
    call('2'),
    call('3', { parentToolCallId: '2' }),
    { type: 'assistant.text.delta', text: 'Found.', parentToolCallId: '2' },
    plan('p2', 'completed', 'in_progress'),
    call('4', { parentToolCallId: 'trimmed away' }),
  );
  expect(findOpenQuestions(blocks).map(({ requestId }) => requestId)).toEqual(['q2']);
  const [turn] = groupTurns(blocks);
  expect(turn && describe(arrangeTurn(turn))).toEqual([
    ['completed', 'in_progress'],
    ['1', 'allowed'],
    ['2', 'asked', ['3', 'unasked'], 'Found.'],
    ['4', 'unasked'],
  ]);
});
