/*
 * Pins what becomes of notices, team messages and steering prompts when there is no room or the
 * request ends. The admission rule is tested alone before the queue that carries it out, and small
 * fakes note what was recorded or put back.
 */
import { expect, test, vi } from 'vitest';
import {
  type BackgroundNotification,
  decideNotificationAdmission,
  isProtectedNotification,
  NotificationQueue,
} from './notificationQueue.ts';
import { prepareSteerInput, resolveWithAbort } from './steerInput.ts';
import { settleBoundaryTeammates, type TeammateEntry } from './teammateMessages.ts';

const notice = (taskId: string, interim = false): BackgroundNotification => ({
  ...{ kind: 'task', taskId, interim },
  ...{ modelText: taskId, displayText: taskId },
});

// In the last row `a` is older but protected, so the first pulse goes: `b` at index 1, not the
// newer `c`.
test.each([
  ['a free place', [notice('a')], notice('b'), 2, { kind: 'push' }],
  ['nothing that may go', [notice('a')], notice('b'), 1, { kind: 'drop', reason: 'all-protected' }],
  [
    'the oldest pulse',
    [notice('a'), notice('b', true), notice('c', true)],
    notice('d'),
    3,
    { kind: 'evict', index: 1 },
  ],
] as const)('a notification finds %s', (_name, queue, incoming, max, decision) => {
  const options = { max, isProtected: isProtectedNotification };
  expect(decideNotificationAdmission(queue, incoming, options)).toEqual(decision);
});

test('without a pulse to replace, a new pulse waits for the next one', () => {
  // With nothing protected, even a result may be evicted, so the choice turns on the incoming
  // notice alone: a pulse is dropped, a result takes index 0.
  const options = { max: 1, isProtected: () => false };
  const decide = (incoming: BackgroundNotification) =>
    decideNotificationAdmission([notice('a')], incoming, options);
  expect(decide(notice('b', true))).toEqual({ kind: 'drop', reason: 'superseded-pulse' });
  expect(decide(notice('b'))).toEqual({ kind: 'evict', index: 0 });
});

test('what finds no place is kept, but for the pulse of a monitor that was stopped', () => {
  const dropped: Array<string | undefined> = [];
  const queue = new NotificationQueue({
    max: 1,
    recordDropped: ({ taskId }) => void dropped.push(taskId),
    isMonitorCancelled: taskId => taskId === 'stopped',
  });
  // With one place, `running` evicts `stopped`, which is not recorded because its monitor was
  // cancelled. `result` then evicts `running`, which is recorded, and `late` meets a protected
  // notice and is turned away.
  for (const item of [notice('stopped', true), notice('running', true), notice('result')]) {
    queue.admit(item);
  }
  expect(queue.admit(notice('late'))).toBe(false);
  expect(dropped).toEqual(['running', 'late']);
  expect(queue.takeAll().map(({ taskId }) => taskId)).toEqual(['result']);
});

// The entries were taken in generation 1. In generation 2 the team is another one, so they are
// neither recorded nor put back.
test.each([
  [true, 1, { recorded: 'a; b', queue: 0 }],
  [true, 2, { recorded: undefined, queue: 0 }],
  [false, 1, { recorded: undefined, queue: 2 }],
  [false, 2, { recorded: undefined, queue: 0 }],
])('messages of a team, accepted %s, in generation %i', (isAccepted, now, expected) => {
  const queue: TeammateEntry[] = [];
  let recorded: string | undefined;
  const entries = ['a', 'b'].map(text => ({ modelText: text, display: text }));
  const source = {
    getGeneration: () => now,
    take: () => [],
    putBack: (back: readonly TeammateEntry[]) => void queue.push(...back),
  };
  settleBoundaryTeammates({ entries, generation: 1 }, isAccepted, source, (_, text) => {
    recorded = text;
  });
  expect({ recorded, queue: queue.length }).toEqual(expected);
});

test('prompts for a running turn go back when they can not be read or the turn ends', async () => {
  const messages = [{ text: 'a', key: '1' }];
  const putBack = vi.fn();
  const { signal } = new AbortController();
  const fail = () => Promise.reject(new Error('No such file.'));
  expect(await prepareSteerInput(messages, signal, { resolve: fail, putBack })).toBeUndefined();
  expect(putBack).toHaveBeenLastCalledWith(messages);

  const accept = vi.fn();
  const resolve = async () => ({ parts: [{ text: 'a' }], restoreMessages: messages, accept });
  const input = await prepareSteerInput(messages, signal, { resolve, putBack });
  input?.accept();
  input?.restore();
  // The one `putBack` comes from the failed read above; `restore` after `accept` gives nothing
  // back, or the prompt would be told twice.
  expect([accept.mock.calls.length, putBack.mock.calls.length]).toEqual([1, 1]);

  const run = vi.fn(() => new Promise(() => {}));
  // A signal that is already aborted must win before `run` starts.
  await expect(resolveWithAbort(AbortSignal.abort('stop'), run)).rejects.toThrow('Mid-turn');
  expect(run).not.toHaveBeenCalled();
});
