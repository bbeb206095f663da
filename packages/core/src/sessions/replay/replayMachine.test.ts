/*
 * Small made-up records are replayed through `replayTranscript`, and the updates are compared as
 * short lines of text. The tests cover a whole conversation, one that is split into two pages, and
 * results that carry no call id. `record`, `call` and `response` build the input, `replay`
 * collects what comes out, and `describe` shortens it for comparison.
 */
import { expect, test } from 'vitest';
import { readMember, readText } from '../../utils/json/members.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import type { SessionUpdate } from '../updates/sessionUpdate.ts';
import { replayTranscript } from './replayDriver.ts';
import type { ReplayDiagnostic, ReplayMachineOptions } from './replayMachine.ts';
import type { ReplaySnapshot } from './replayState.ts';

/**
 * Shared by all tests in the file, so no two records get the same uuid.
 */
let count = 0;
const record = (type: ChatRecord['type'], parts: object[], more: object = {}): ChatRecord =>
  ({
    uuid: `r${++count}`,
    type,
    timestamp: '2026-01-01T00:00:00Z',
    message: { parts },
    ...more,
  }) as unknown as ChatRecord;
const call = (id: string | undefined, name = 'read_file', args: object = {}) => ({
  functionCall: { id, name, args },
});
const response = (id: string | undefined, output: string, name = 'read_file') => ({
  functionResponse: { id, name, response: { output } },
});

/**
 * Steps through the generator by hand, because `for...of` would drop the returned snapshot.
 */
function replay(records: ChatRecord[], options: ReplayMachineOptions & object = {}) {
  const updates: SessionUpdate[] = [];
  const emissions = replayTranscript(records, options);
  for (;;) {
    const { done, value } = emissions.next();
    if (done) return { updates, snapshot: value as ReplaySnapshot };
    updates.push(value.update);
  }
}

function describe(update: SessionUpdate): string {
  const { sessionUpdate } = update;
  if (sessionUpdate === 'plan') return `plan ${update.entries.map(it => it.content)}`;
  if ('toolCallId' in update) {
    const [entry] = update.content;
    // Content of another kind is shown by its type, and a card without content by nothing, which
    // `trim` then cleans up.
    const shown = entry?.type === 'content' ? entry.content.text : (entry?.type ?? '');
    return `${sessionUpdate} ${update.toolCallId} ${update.status} ${shown}`.trim();
  }
  return 'content' in update && 'text' in update.content
    ? `${sessionUpdate} ${update.content.text}`
    : sessionUpdate;
}

test('a conversation is shown again as it was live', () => {
  const usageMetadata = { promptTokenCount: 5, candidatesTokenCount: 2, totalTokenCount: 7 };
  const todos = { type: 'todo_list', todos: [{ id: '1', content: 'paint', status: 'pending' }] };
  const { updates, snapshot } = replay([
    record('user', [{ text: 'Look' }]),
    record('assistant', [{ text: 'Hm', thought: true }, { text: 'I look' }, call('a')], {
      usageMetadata,
    }),
    record('tool_result', [response('a', 'found it')], { toolCallResult: { callId: 'a' } }),
    record('assistant', [call('t', 'todo_write')]),
    record('tool_result', [response('t', 'ok', 'todo_write')], {
      toolCallResult: { callId: 't', status: 'success', resultDisplay: todos },
    }),
    // A plan has no card that could be seen to fail.
    record('assistant', [call('b'), call('u', 'todo_write')]),
  ]);
  // The chunk without text after the first call is the usage update, which comes once all parts of
  // its record are through. Call `t` shows up only as its plan, and `u`, which has no result, not
  // at all.
  expect(updates.map(describe)).toEqual([
    'user_message_chunk Look',
    'agent_thought_chunk Hm',
    'agent_message_chunk I look',
    'tool_call a pending',
    'agent_message_chunk ',
    'tool_call_update a completed found it',
    'plan paint',
    'tool_call b pending',
    'tool_call_update b failed This call has ended without a result.',
  ]);
  expect(snapshot.cumulativeUsage).toMatchObject({ inputTokens: 5, totalTokens: 7 });
  const segments = updates.map(({ _meta }) =>
    readText(readMember(_meta, 'tarnTranscript'), 'segmentId'),
  );
  // Prompt, thought and answer each begin a segment of their own.
  expect(segments.slice(0, 3)).toEqual(['replay:1', 'replay:2', 'replay:3']);
});

test('pages give the same cards as the whole, also when ids come again', () => {
  const records = [
    record('assistant', [call('call_0')]),
    record('tool_result', [response('call_0', 'one')]),
    record('assistant', [call('call_0')]),
    record('tool_result', [response('call_0', 'two')]),
  ];
  const whole = replay(records).updates.map(describe);
  // The first `call_0` has its result by now, but its card exists, so the second call needs
  // another id.
  expect(whole[2]).toBe('tool_call call_0:2 pending');
  // The second call is still open where the page ends. Without `isUnfinished` it would be closed
  // as failed here, and its result on the next page would come too late.
  const first = replay(records.slice(0, 3), { isUnfinished: true } as object);
  // The snapshot has to survive being written as JSON, since it travels between pages.
  const initialState = JSON.parse(JSON.stringify(first.snapshot));
  const second = replay(records.slice(3), { initialState });
  expect([...first.updates, ...second.updates].map(describe)).toEqual(whole);
});

test('a result without an id goes to the only call that it can belong to', () => {
  const diagnostics: ReplayDiagnostic[] = [];
  const onDiagnostic = (it: ReplayDiagnostic) => void diagnostics.push(it);
  const asked = [record('assistant', [call('a'), call('b')])];
  const result = record('tool_result', [response(undefined, 'which?')]);
  // Keeping `a` and `b` open leaves the unmatched result as the last update and its diagnostic as
  // the only one.
  const { updates } = replay([...asked, result], {
    onDiagnostic,
    skipFinalizeCallIds: new Set(['a', 'b']),
  });
  expect(updates.map(describe).at(-1)).toContain(`tarn-replay-tool:${result.uuid}:result`);
  expect(diagnostics).toMatchObject([{ code: 'ambiguous_tool_call_correlation' }]);
  // With a single open call the same result has just one place to go.
  const only = replay([record('assistant', [call('a')]), result]).updates;
  expect(only.map(describe).at(-1)).toBe('tool_call_update a completed which?');
});
