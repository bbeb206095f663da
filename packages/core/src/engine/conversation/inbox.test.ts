/*
 * Checks which notifications a full queue keeps, how waiting entries are handed out, and in which
 * async context listeners run. The admission tests pass a hand-made queue to a pure function. The
 * others drive a real Inbox, whose take methods remove what they return, so the order of calls
 * matters.
 */
import { expect, test } from 'vitest';
import { getInvocationContext, runWithInvocationContext } from '../../runtime/asyncContexts.ts';
import {
  decideNotificationAdmission,
  Inbox,
  type InboxEntry,
  isProtectedNotification,
} from './inbox.ts';

/**
 * Without `interim` the entry counts as a result, which is protected from eviction.
 */
const notice = (taskId: string, interim = false): InboxEntry => ({
  kind: 'monitor',
  taskId,
  interim,
  modelText: taskId,
  displayText: taskId,
});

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
  // With nothing protected, the waiting result becomes a candidate, so the decision gets past
  // "all-protected" and depends on whether the newcomer is a pulse.
  const options = { max: 1, isProtected: () => false };
  const decide = (incoming: InboxEntry) =>
    decideNotificationAdmission([notice('a')], incoming, options);
  expect(decide(notice('b', true))).toEqual({ kind: 'drop', reason: 'superseded-pulse' });
  expect(decide(notice('b'))).toEqual({ kind: 'evict', index: 0 });
});

test('what finds no place is counted, but for the pulse of a monitor that was stopped', () => {
  const queue = new Inbox({ max: 1, isMonitorCancelled: taskId => taskId === 'stopped' });
  // "running" evicts "stopped", uncounted because its monitor is cancelled; then "result" evicts
  // "running", which makes the count 1.
  for (const item of [notice('stopped', true), notice('running', true), notice('result')]) {
    queue.add(item);
  }
  // The only place holds a protected result, so this one is turned away and the count becomes 2.
  expect(queue.add(notice('late'))).toBe(false);
  expect([queue.takeDroppedCount(), queue.takeDroppedCount()]).toEqual([2, 0]);
  expect(queue.takeForNextTurn().map(({ taskId }) => taskId)).toEqual(['result']);
});

test('what waits is served by its kind', () => {
  const inbox = new Inbox();
  const add = (kind: InboxEntry['kind'], modelText: string) =>
    inbox.add({ kind, modelText, displayText: modelText });
  add('schedule', "nine o'clock");
  add('schedule', "ten o'clock");
  add('shell', 'built');
  add('teammate', 'hello');
  const read = (entries: readonly InboxEntry[]) => entries.map(({ modelText }) => modelText);
  expect(read(inbox.takeForResults(false))).toEqual(['hello']);
  // A run without a user goes on for a schedule, but not for a command that has ended.
  expect(read(inbox.takeForNextTurn(true))).toEqual(["nine o'clock"]);
  // Shell ranks before schedule, so it goes first although it was added later.
  expect(read(inbox.takeForNextTurn())).toEqual(['built']);
  expect(read(inbox.takeForNextTurn())).toEqual(["ten o'clock"]);
  expect(inbox.takeForNextTurn()).toEqual([]);
});

test('a turn for news does not run in the name of the prompt that brought them', () => {
  const inbox = new Inbox();
  const seen: unknown[] = [];
  // The context is captured here, so subscribing inside the run below would yield the prompt's
  // context instead.
  inbox.subscribe(() => seen.push(getInvocationContext()));
  runWithInvocationContext({ sessionId: 's', promptId: 'p' }, () => inbox.add(notice('built')));
  expect(seen).toEqual([undefined]);
});
