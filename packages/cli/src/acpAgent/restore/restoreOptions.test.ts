/*
 * Pins down which stored records a client is shown, what a window carries over from before it, and
 * when a page size is accepted. One helper builds the records and uses the uuid as their text too,
 * so an expected selection can be written as a string of letters. The functions are called
 * directly, without a session or a store.
 */
import { EMPTY_GOAL_SNAPSHOT } from '@tarn-code/core/goals/goalState';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { expect, test } from 'vitest';
import { readLoadReplayOptions, selectRecordsToShow } from './restoreOptions.ts';

const record = (uuid: string, fields: object = {}): ChatRecord => ({
  uuid,
  parentUuid: null,
  sessionId: 's',
  timestamp: '',
  type: 'user',
  cwd: '',
  version: '',
  message: { role: 'user', parts: [{ text: uuid }] },
  ...fields,
});
const forkedFrom = { sessionId: 'parent', messageUuid: 'x' };
const sideTask = {
  type: 'system',
  subtype: 'session_source',
  message: undefined,
  systemPayload: { sourceType: 'side_task' },
};

// In the case of the tool result, a limit of 1 would start the window at `c`. That is a
// `tool_result`, so the start steps back to `b` and two records are shown.
test.each([
  ['all', [record('a'), record('b')], {}, 'ab'],
  ['the newest one', [record('a'), record('b')], { limit: 1 }, 'b'],
  [
    'a result with its call',
    [record('a'), record('b', { type: 'assistant' }), record('c', { type: 'tool_result' })],
    { limit: 1 },
    'bc',
  ],
  ['without the parent', [record('a', { forkedFrom }), record('b')], { isHidden: true }, 'b'],
  [
    'only what a task on the side has said itself',
    [record('a', { forkedFrom }), record('s', sideTask), record('b', { forkedFrom }), record('c')],
    {},
    'sc',
  ],
])('a client is shown %s', (_what, records, { limit, isHidden = false }: Options, shown) => {
  const options = { isBulk: true, hideInheritedHistory: isHidden, ...(limit && { limit }) };
  expect(
    selectRecordsToShow(records, options)
      .records.map(({ uuid }) => uuid)
      .join(''),
  ).toBe(shown);
});

test('a window begins with the goal of before', () => {
  const snapshot = { ...EMPTY_GOAL_SNAPSHOT, goal: null };
  const payload = { v: 2, cause: 'clear', snapshot };
  const goal = {
    type: 'system',
    subtype: 'goal_state',
    message: undefined,
    systemPayload: payload,
  };
  const records = [record('g', goal), record('a'), record('b')] as ChatRecord[];
  const select = (limit: number) =>
    selectRecordsToShow(records, { isBulk: true, hideInheritedHistory: false, limit });
  expect(select(1).initialState).toEqual({ v: 1, goalState: snapshot, goalCause: 'clear' });
  // The goal record has no message, so it does not count towards the limit. Even with 5 the window
  // starts at the first record that has one, `a`, and `g` stays outside.
  expect(select(5)).toMatchObject({ records: [{ uuid: 'a' }, { uuid: 'b' }] });
});

interface Options {
  limit?: number;
  isHidden?: boolean;
}

test('a page size counts for a daemon only, and has to be one', () => {
  const read = (size: unknown, loadReplay: boolean) =>
    readLoadReplayOptions({
      _meta: {
        'tarn.session.loadReplay': loadReplay,
        'tarn.session.loadReplayPageSize': size,
      },
    });
  expect(read(5, true).limit).toBe(5);
  expect(read(5, false).limit).toBeUndefined();
  expect(read('5', false).limit).toBeUndefined();
  // The text '5' is refused here but ignored above, where no replay in one piece is asked for and
  // the size is never read.
  for (const size of [0, 2.5, 501, '5']) {
    expect(() => read(size, true)).toThrow('expected 1..500');
  }
});
