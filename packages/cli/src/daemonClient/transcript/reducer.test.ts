/*
 * Runs lists of UI events through the reducer and compares the transcripts that come out. The
 * recorded sessions pass through `normalizeDaemonEvent` first, as daemon events do; the other
 * tests make their UI events with small helpers. `draw` turns a state into one line for each
 * block, so an expected conversation can be read as a list. Most states start empty and use the
 * fixed times 1 and 2, which keeps the clock out of the comparisons.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { expect, test } from 'vitest';
import { RECORDED_EVENTS } from '../conformance/testFixtures.ts';
import { normalizeDaemonEvent } from '../events/normalizeDaemonEvent.ts';
import type { DaemonUiEvent } from '../events/uiEvents.ts';
import { selectCurrentTool } from './indexes.ts';
import { reduceDaemonTranscriptEvents } from './reducer.ts';
import { estimateDaemonTranscriptBlockBytes } from './sizeBudget.ts';
import {
  appendLocalUserTranscriptMessage,
  findFinalVisibleAssistantForPrompt,
} from './textStreams.ts';
import {
  createDaemonTranscriptState,
  type DaemonTranscriptBlock,
  type DaemonTranscriptState,
  type TranscriptOptions,
  type TranscriptTruncationNotice,
} from './transcriptState.ts';

/**
 * The normalizer gives a list for each daemon event, and these are joined into one.
 */
const readRecorded = (name: 'live' | 'loaded') =>
  RECORDED_EVENTS[name].flatMap(event => normalizeDaemonEvent(event));

/**
 * Limits such as `maxBlocks` are given to the empty state and not to the reduction. They stay in
 * the state, so a later reduction that starts from the result still keeps to them.
 */
const reduce = (events: readonly DaemonUiEvent[], options: TranscriptOptions = {}) =>
  reduceDaemonTranscriptEvents(createDaemonTranscriptState({ now: 1, ...options }), events, {
    now: 2,
  });

/**
 * Gives the kind, then the text or else the title, then how a call or a question stands. `> `
 * marks a block that belongs to a subagent's call. Empty parts are dropped, so a cancelled prompt
 * is just `prompt_cancelled: `.
 */
function describeBlock(block: DaemonTranscriptBlock): string {
  const text = 'text' in block ? block.text : 'title' in block ? block.title : '';
  const state =
    block.kind === 'tool' ? block.status : block.kind === 'permission' ? block.resolved : '';
  const inside = block.parentToolCallId === undefined ? '' : '> ';
  return `${inside}${block.kind}: ${[text, state].filter(Boolean).join(' | ')}`;
}

const draw = ({ blocks }: DaemonTranscriptState) => blocks.map(describeBlock);

test('a recorded session, as it is drawn while the agent works', () => {
  const state = reduce(readRecorded('live'));
  expect(draw(state)).toEqual([
    'user: Change a.txt',
    'thought: I should look first.',
    'assistant: Let me look.',
    'tool: Read: a.txt | completed',
    'tool: Edit: a.txt | completed',
    'permission: Edit: a.txt | selected:proceed_once',
    'tool: Bash: cat a.txt (Show it) | completed',
    'assistant: It is changed.',
    'user: Plan and delegate',
    'tool: Updated Plan | completed',
    'tool: Agent: general-purpose: Find it | completed',
    '> assistant: Searching.',
    "> tool: Grep: 'three' | completed",
    '> assistant: Found in a.txt.',
    'tool: Updated Plan | completed',
    'assistant: Done.',
    'user: Fail',
    'status: [API Error: Bad request (HTTP 400)]',
    'user: Take your time',
    'tool: Bash: sleep 2 | completed',
    'user: And hurry',
    'assistant: Hurrying.',
    'user: Wait',
    'prompt_cancelled: ',
  ]);
  expect(state.unrecognizedDiagnostics).toEqual([]);
  // After the last event no text may be left open as if more were to come.
  expect(state.blocks.some(block => 'streaming' in block && block.streaming)).toBe(false);
  // Other kinds of previews may occur too, and their order is not checked.
  expect(state.blocks.map(block => ('preview' in block ? block.preview?.kind : ''))).toEqual(
    expect.arrayContaining(['file_read', 'file_diff', 'command', 'subagent_delegation', 'search']),
  );
});

test('a loaded session shows the same conversation', () => {
  // The loaded recording has no lines from inside subagents, no questions, no status lines and no
  // cancelled prompts. They are taken out of the live one, and the rest has to be equal.
  const isKept = (line: string) => !/^(?:>|permission|status|prompt_cancelled)/.test(line);
  expect(draw(reduce(readRecorded('loaded')))).toEqual(
    draw(reduce(readRecorded('live'))).filter(isKept),
  );
});

test('states that were handed out stay as they were, and one by one comes to the same', () => {
  const events = readRecorded('live');
  let state = createDaemonTranscriptState({ now: 1 });
  // Without events the same object comes back, not an equal one.
  expect(reduceDaemonTranscriptEvents(state, [])).toBe(state);
  const seen = events.map(event => {
    // The deep copy is made before the next event is applied. A write into a list or map that both
    // states share would make the kept state differ from its copy.
    const before = { state, copy: structuredClone(state) };
    state = reduceDaemonTranscriptEvents(state, [event], { now: 2 });
    return before;
  });
  for (const { state: kept, copy } of seen) expect(kept).toEqual(copy);
  // Reducing event by event and all at once must agree in everything, ids and byte totals
  // included.
  expect(state).toEqual(reduce(events));
  const bytes = state.blocks.map(estimateDaemonTranscriptBlockBytes);
  // The total is carried along by adding differences, so it is held here against a count from the
  // beginning.
  expect(state.retainedBytes).toBe(bytes.reduce((sum, each) => sum + each, 0));
});

const say = (text: string, more: object = {}): DaemonUiEvent => ({
  type: 'assistant.text.delta',
  text,
  ...more,
});
const ask = (text: string, more: object = {}): DaemonUiEvent => ({
  type: 'user.text.delta',
  text,
  ...more,
});
const tool = (toolCallId: string, more: object = {}): DaemonUiEvent => ({
  type: 'tool.update',
  toolCallId,
  title: toolCallId,
  ...more,
});
/**
 * Marks a message that stands by itself: it doesn't join the text before it, and later text
 * doesn't join it. Pieces with the same record id are joined all the same, as one of the cases
 * below shows.
 */
const discrete = { meta: { tarnDiscreteMessage: true } };

// Each case gives the events and the lines they should leave. Text grows in the same block until
// the prompt, the segment or the stream changes, or a block of another kind comes between.
// Subagents don't interrupt each other: `a` and `c` belong to call 1 and become `ac`, though `b`
// of call 2 came in the middle.
test.each<[string, DaemonUiEvent[], string[]]>([
  ['pieces of one answer', [say('a'), say('b')], ['assistant: ab']],
  [
    'another prompt',
    [say('a', { promptId: '1' }), say('b', { promptId: '2' })],
    ['assistant: a', 'assistant: b'],
  ],
  ['another segment', [say('a'), say('b', { segmentId: 's' })], ['assistant: a', 'assistant: b']],
  [
    'a notice',
    [say('a'), say('b', discrete), say('c')],
    ['assistant: a', 'assistant: b', 'assistant: c'],
  ],
  [
    'pieces of one recorded message',
    [
      ask('a', { sourceRecordIds: ['r'], segmentId: '1' }),
      ask('b', { sourceRecordIds: ['r'], ...discrete }),
    ],
    ['user: ab'],
  ],
  [
    'words around a call',
    [say('a'), tool('t'), say('b')],
    ['assistant: a', 'tool: t', 'assistant: b'],
  ],
  [
    'two subagents at once',
    [
      say('a', { parentToolCallId: '1' }),
      say('b', { parentToolCallId: '2' }),
      say('c', { parentToolCallId: '1' }),
    ],
    ['> assistant: ac', '> assistant: b'],
  ],
  [
    'a thought between answers',
    [say('a'), { type: 'thought.text.delta', text: 't' }, say('b')],
    ['assistant: a', 'thought: t', 'assistant: b'],
  ],
  [
    'output of a command',
    [
      { type: 'shell.output', text: 'a' },
      { type: 'shell.output', text: 'b' },
      { type: 'shell.output', text: 'c', stream: 'stderr' },
    ],
    ['shell: ab', 'shell: c'],
  ],
  [
    'a call that was taken back',
    [say('a'), tool('t'), { type: 'tool.discarded', toolCallId: 't' }],
    ['assistant: a'],
  ],
])('%s', (_name, events, lines) => {
  expect(draw(reduce(events))).toEqual(lines);
});

const resync = (lastDeliveredId: number, earliestAvailableId: number): DaemonUiEvent => ({
  type: 'session.state_resync_required',
  reason: 'x',
  lastDeliveredId,
  earliestAvailableId,
});

// Event 5 was the last to arrive. If 6 is still to be had, nothing is missing; with 7 only event 6
// is lost, and with 10 the events 6 to 9.
test.each([
  [6, 'no events lost (resync requested without gap)'],
  [7, 'missed 1 daemon event (id 6)'],
  [10, 'missed daemon events 6-9'],
])('what is missing between event 5 and %d', (earliest, range) => {
  // The call is still running when the gap shows. Its end may be among the lost events, so it is
  // closed as cancelled and is no longer the current one.
  const running = [tool('t', { status: 'in_progress' }), resync(5, earliest)];
  const state = reduce(running);
  expect(draw(state)).toEqual(['tool: t | cancelled', `status: State resync required: ${range}.`]);
  expect(state).toMatchObject({ awaitingResync: true, resyncRequiredCount: 1 });
  expect(selectCurrentTool(state)).toBeUndefined();
});

test('the current call is the newest that still runs', () => {
  const events = [tool('a', { status: 'in_progress' }), tool('b', { status: 'in_progress' })];
  expect(selectCurrentTool(reduce(events))?.toolCallId).toBe('b');
  // With `b` finished, the older `a` is the newest call without an end and becomes the current one
  // again.
  const ended = reduce([...events, tool('b', { status: 'completed' })]);
  expect(selectCurrentTool(ended)?.toolCallId).toBe('a');
});

const rewind = (targetTurnIndex: number): DaemonUiEvent => ({
  type: 'session.rewound',
  promptId: 'p',
  targetTurnIndex,
});

test('going back counts the turns, not what was said in the middle of one', () => {
  // Words sent while the agent works carry `midTurn` and open no turn of their own.
  const midTurn = { meta: { midTurn: true, ...discrete.meta } };
  const turns = [ask('1'), say('a'), ask('hurry', midTurn), say('b'), ask('2', { promptId: '2' })];
  // Turns count from 0 and `hurry` is left out, so index 1 is the message `2`. It goes, and the
  // four blocks before it stay.
  expect(draw(reduce([...turns, rewind(1)]))).toEqual([
    'user: 1',
    'assistant: a',
    'user: hurry',
    'assistant: b',
  ]);
  // An index beyond the last turn cuts at the last one, so four of the five blocks are left here
  // too.
  expect(draw(reduce([...turns, rewind(9)]))).toHaveLength(4);
  // Where the user has said nothing there is no turn to cut at, and the answer stays.
  expect(draw(reduce([say('a'), rewind(0)]))).toEqual(['assistant: a']);
  // Four of six turns are left, so the second one can't be found.
  const six = Array.from({ length: 6 }, (_, turn) => ask(`${turn}`, { promptId: `${turn}` }));
  // With room for four blocks, turns 0 and 1 have already left. Nothing is cut at a wrong place:
  // all four blocks stay, and the state is marked as waiting for a resync.
  const trimmed = reduceDaemonTranscriptEvents(reduce(six, { maxBlocks: 4 }), [rewind(1)]);
  expect([draw(trimmed).length, trimmed.awaitingResync]).toEqual([4, true]);
});

test('old blocks leave, and what comes later for them makes no new ones', () => {
  const notices: TranscriptTruncationNotice[] = [];
  const question: DaemonUiEvent = {
    type: 'permission.request',
    requestId: 'r',
    title: 'q',
    options: [],
  };
  // Four blocks are made and two may stay, so the call and the question leave.
  const first = reduce([tool('t'), question, ask('a', { sourceRecordIds: ['x'] }), say('b')], {
    maxBlocks: 2,
    onTruncation: notice => notices.push(notice),
  });
  // The first two events belong to blocks that have left, the third to a question that was never
  // asked. None of them may add a block.
  const later = reduceDaemonTranscriptEvents(first, [
    tool('t', { status: 'completed' }),
    { type: 'permission.resolved', requestId: 'r', outcome: 'cancelled' },
    { type: 'permission.resolved', requestId: 'unknown', outcome: 'cancelled' },
  ]);
  expect(draw(later)).toEqual(['user: a', 'assistant: b']);
  // One notice is all there may be, as the second reduction has nothing to drop. `x` is the record
  // of `a`, now the oldest block.
  expect(notices).toMatchObject([
    { kind: 'blocks', evictedOldest: true, blockCount: 2, oldestRetainedRecordId: 'x' },
  ]);
  // The two pieces hold 300,000 characters, but the text of a block ends at 200,000. The rest is
  // cut, and a notice names the block.
  const long = reduceDaemonTranscriptEvents(later, [
    say('x'.repeat(150_000)),
    say('y'.repeat(150_000)),
  ]);
  const answer = long.blocks.at(-1);
  expect(answer && 'text' in answer && answer.text.length).toBe(200_000);
  expect(notices.at(-1)).toMatchObject({ kind: 'text', blockId: answer?.id });
});

const usage = (inputTokens: number, more: object = {}): DaemonUiEvent => ({
  type: 'assistant.usage',
  usage: { inputTokens, outputTokens: 1 },
  ...more,
});

test('figures are added to the answer, or to the call of the subagent', () => {
  const rawOutput = {
    type: 'task_execution',
    text: 'long',
    executionSummary: { inputTokens: 5, outputTokens: 1 },
  };
  // The call `u` and one of the usage events share this record.
  const record = { sourceRecordIds: ['r'] };
  const state = reduce(
    [
      ask('q'),
      say('a'),
      tool('t'),
      usage(2, { parentToolCallId: 't' }),
      usage(3, { parentToolCallId: 't' }),
      tool('u', { rawOutput, ...record }),
      usage(5, record),
      usage(7),
      usage(8),
    ],
    { retainSubagentBlocks: false },
  );
  // 7 + 8 gives 15 input tokens, and each event brings one output token. The 5 that came with the
  // record of `u` are not added to the answer.
  expect(state.blocks[1]).toMatchObject({
    usage: { inputTokens: 15, outputTokens: 2, cachedTokens: 0 },
  });
  // The two usage events for `t` give (2 + 1) + (3 + 1) = 7 tokens. The call had no output yet, so
  // one that says `running` is made to hold them.
  expect(state.blocks[2]).toMatchObject({
    rawOutput: { type: 'task_execution', status: 'running', executionSummary: { totalTokens: 7 } },
  });
  expect(state.blocks[3]).toMatchObject({ rawOutput: { type: 'task_execution' } });
  // With `retainSubagentBlocks` off, the subagent's long text is not kept in the block.
  expect(state.blocks[3]).not.toHaveProperty('rawOutput.text');
});

test('what the user says stands there at once, and events that nobody knows are kept apart', () => {
  const before = reduce([say('a', { promptId: 'p' }), say(' ', { promptId: 'p', segmentId: 's' })]);
  const said = appendLocalUserTranscriptMessage(before, 'b', { images: [{ type: 'image' }] });
  expect(draw(said)).toEqual(['assistant: a', 'assistant:  ', 'user: b']);
  expect(said.blocks.at(-1)).toMatchObject({ images: [{ type: 'image' }] });
  // The later answer for `p` is only a space and doesn't count as visible, so the one before it is
  // found.
  expect(findFinalVisibleAssistantForPrompt(said, 'p')).toBe(before.blocks[0]?.id);

  const unknown: DaemonEventEnvelope = { v: 1, type: 'new', _meta: { serverTimestamp: 0 } };
  const strange = Array.from({ length: 60 }, (_, id) => normalizeDaemonEvent({ ...unknown, id }));
  const state = reduceDaemonTranscriptEvents(said, strange.flat());
  // Events that nobody knows leave even the list itself untouched, so it is the same array.
  expect(state.blocks).toBe(said.blocks);
  // Of the 60 events only 50 are kept. The oldest make room, so the last one is the newest, with
  // id 59.
  expect(state.unrecognizedDiagnostics).toHaveLength(50);
  expect(state.unrecognizedDiagnostics.at(-1)?.eventId).toBe(59);
});
