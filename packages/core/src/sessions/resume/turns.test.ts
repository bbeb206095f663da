/*
 * Tests what is worked out from the records of a transcript: the number of the next prompt, the
 * parents of the turns, the tasks already told of, and the completed turn from which a branch can
 * start. The chains of records are built by a helper that links each one to the one before. The
 * matching of tool responses to open calls and the reading of checkpoints are tested on plain
 * values.
 */
import { expect, test } from 'vitest';
import type { Part } from '../../engine/content/contentTypes.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import {
  closeToolCall,
  findCompletedTurn,
  parseBranchCheckpointPayload,
  toBranchStep,
} from './branchPoints.ts';
import { createNextPromptId, SessionTurnStateAccumulator } from './turnState.ts';

const ID = '3f2b8c1e-9d4a-4b6f-8e21-5a7c9d0b1e23';

/**
 * The id of a record is its position as text, so an expected '1' means the second record of its
 * chain. The fields of a given record are spread last and win over the defaults.
 */
function chain(...records: Array<Partial<ChatRecord>>): ChatRecord[] {
  const base = { sessionId: ID, timestamp: '', type: 'system', cwd: '/', version: '1' } as const;
  return records.map((record, at) => ({
    uuid: `${at}`,
    parentUuid: at > 0 ? `${at - 1}` : null,
    ...base,
    ...record,
  }));
}

const user = (subtype?: string, systemPayload?: object): Partial<ChatRecord> => ({
  type: 'user',
  subtype,
  systemPayload,
  message: { role: 'user', parts: [{ text: 'x' }] },
});
const answer = (...parts: Part[]): Partial<ChatRecord> => ({
  type: 'assistant',
  message: { role: 'model', parts },
});
const result = (id: string): Partial<ChatRecord> => ({
  type: 'tool_result',
  message: { role: 'user', parts: [{ functionResponse: { id, name: 'read', response: {} } }] },
});
const CALL = { functionCall: { id: 'c', name: 'read', args: {} } };

test('the count of turns goes on behind the highest number, or the number of prompts', () => {
  const telemetry = (turn: string) => ({
    subtype: 'ui_telemetry',
    systemPayload: { uiEvent: { prompt_id: turn } },
  });
  // Only two of these four records count as prompts, which is why the next id ends in 3.
  const prompts = chain(user(), user('cron'), user(), user('mid_turn_user_message'));
  // The 7 belongs to this session and leads to 8. The 9 belongs to another session and must not
  // raise the count.
  const messages = [...prompts, ...chain(telemetry(`${ID}########7`), telemetry('other########9'))];
  expect(createNextPromptId(ID, undefined)).toBe(`${ID}########1`);
  expect(createNextPromptId(ID, { conversation: { messages: prompts } })).toBe(`${ID}########3`);
  expect(createNextPromptId(ID, { conversation: { messages } })).toBe(`${ID}########8`);
  // The work on this prompt was cut off right after the files had been kept for it.
  const kept = { snapshots: [{ promptId: `${ID}########9`, trackedFileBackups: {} }] };
  // No prompt or telemetry record carries the 9, only the snapshot does. If it were passed over,
  // the next id would be 8 again.
  messages.push(...chain({ subtype: 'file_history_snapshot', systemPayload: kept }));
  expect(createNextPromptId(ID, { conversation: { messages } })).toBe(`${ID}########10`);
});

test('turns begin behind the record before their prompt; a finished task is told of once', () => {
  const state = new SessionTurnStateAccumulator(ID);
  const notice = user('notification', { backgroundTask: { taskId: 't' } });
  // The prompts are records 0 and 3, so their parents are null and '2'. The notices open no turn,
  // and their common task id is kept once.
  for (const record of chain(user(), notice, notice, user())) state.add(record);
  expect(state.finish()).toEqual({
    initialTurn: 2,
    turnParentUuids: [null, '2'],
    backgroundNotificationTaskIds: ['t'],
  });
});

// A turn is given by the record before its prompt and the record of its answer. In the fourth case
// the prompt at 6 has no answer yet, so the turn of records 2 to 5 is taken: it starts behind '1'
// and ends with '5'.
test.each<[string, ChatRecord[], object | undefined]>([
  ['none yet', chain(user(), answer(CALL)), undefined],
  ['a thought is no answer', chain(user(), answer({ text: 'hm', thought: true })), undefined],
  ['an open call', chain(user(), answer(CALL), answer({ text: 'x' })), undefined],
  [
    'the last one that is complete',
    chain(
      user(),
      answer({ text: 'x' }),
      user(),
      answer(CALL),
      result('c'),
      answer({ text: 'x' }),
      user(),
    ),
    { startExclusiveRecordUuid: '1', assistantRecordUuid: '5' },
  ],
  [
    'after a turn that was interrupted',
    chain(user(), answer(CALL), user(), answer({ text: 'x' })),
    { startExclusiveRecordUuid: '1', assistantRecordUuid: '3' },
  ],
])('the turn to fork from: %s', (_name, records, expected) => {
  expect(findCompletedTurn(records.map(toBranchStep), null)).toEqual(expected);
});

// A response finds its call by id, or else by name. Two open calls with the same name and no id
// leave it undecided, and a call with a different id is not closed by a response that has one.
test.each([
  [[{ id: 'a', name: 'x' }], { id: 'a' }, true],
  [[{ name: 'x' }, { id: 'b', name: 'x' }], { id: 'a', name: 'x' }, true],
  [[{ name: 'x' }, { name: 'x' }], { id: 'a', name: 'x' }, false],
  [[{ id: 'b', name: 'x' }], { id: 'a', name: 'x' }, false],
  [[{ id: 'b', name: 'x' }], { name: 'x' }, true],
])('of %j the response %j closes one: %s', (open, response, isClosed) => {
  // The closed call is taken out of the array itself, so a copy keeps the table row intact for the
  // comparison of lengths.
  const calls = [...open];
  expect(closeToolCall(calls, response)).toBe(isClosed);
  expect(calls).toHaveLength(open.length - (isClosed ? 1 : 0));
});

test('a checkpoint that makes no sense is none', () => {
  const valid = { v: 1, startExclusiveRecordUuid: null, assistantRecordUuid: 'a' };
  const broken = [
    { ...valid, v: '1' },
    { ...valid, startExclusiveRecordUuid: '' },
    { ...valid, assistantRecordUuid: undefined },
    null,
  ];
  // The additional member must be gone from the result, as toEqual would report it.
  expect(parseBranchCheckpointPayload({ ...valid, more: 1 })).toEqual(valid);
  expect(broken.map(parseBranchCheckpointPayload)).toEqual(broken.map(() => undefined));
});
