/*
 * Checks when the open steps are shown above the prompt and in what order. Each case builds a
 * small history from the helpers below and asks only whether a list comes back. The order is
 * tested apart from that, on the same open list.
 */
import { expect, test } from 'vitest';
import type { HistoryItemContent } from '../history/historyItem.ts';
import { getOrderedStickyTodos, getStickyTodos } from './stickyTodos.ts';

const todo = (content: string, status = 'pending') => ({ id: content, content, status });

function update(todos: unknown, flags: object = {}): HistoryItemContent {
  const resultDisplay = { type: 'todo_list', todos, ...flags } as const;
  const tool = { callId: '1', name: 'todo_write', description: '', status: 'Success' } as const;
  return { type: 'tool_group', tools: [{ ...tool, resultDisplay }] };
}

/**
 * "later" stands before "now" on purpose, so the last test can pass only if the steps are
 * reordered.
 */
const OPEN = [todo('done', 'completed'), todo('later'), todo('now', 'in_progress')];
const answer = (text: string): HistoryItemContent => ({ type: 'vururi', text });
const user = (sentToModel = true): HistoryItemContent => ({ type: 'user', text: 'x', sentToModel });
/**
 * Two entries are just enough to push a list out of the recent ones: at index 0 of 3 it is below 3
 * - 2 = 1, while with one answer 0 is not below 0.
 */
const SAID = [answer('a'), answer('b')];

test.each([
  ['open steps above newer entries', [update(OPEN), ...SAID], [], true],
  ['a list that can still be seen', [update(OPEN), answer('a')], [], false],
  ['a list from before the last prompt', [update(OPEN), user(), ...SAID], [], false],
  ['a command of the user behind it', [update(OPEN), user(false), ...SAID], [], true],
  [
    'a newer list that says only that it is the same',
    [update(OPEN), update([], { unchanged: true }), ...SAID],
    [],
    true,
  ],
  ['a newer list on its way', [update(OPEN), ...SAID], [update([])], false],
  ['a list that is done', [update([todo('x', 'completed')]), ...SAID], [], false],
  ['no list', SAID, [], false],
])('%s', (_, history, pending, isShown) => {
  expect(getStickyTodos(history, pending) !== undefined).toBe(isShown);
});

test('what is being done comes first, and what is done is gone', () => {
  expect(getOrderedStickyTodos(OPEN).map(({ content }) => content)).toEqual(['now', 'later']);
});
