import { expect, test } from 'vitest';
import {
  awaitRecoveredParentNotification,
  awaitSentCompletionAcceptance,
  escapeXmlWithinBudget,
} from './completionDelivery.ts';
import { subSessionName } from './subSessionName.ts';

test.each([
  ['a<b', 6, 'a&lt;b'],
  ['a<b', 5, ''],
  ['a<b', 0, ''],
  ['<'.repeat(20), 21, '&lt;&lt; [truncated]'],
  ['🧵'.repeat(20), 17, '🧵🧵 [truncated]'],
])('%s in %i characters becomes "%s"', (value, budget, escaped) => {
  expect(escapeXmlWithinBudget(value, budget)).toBe(escaped);
});

test.each([
  ['  Fix \u001b[31mthe\u001b[0m\n tests ', '🧵 Fix the tests'],
  ['\u001b[2J \n', '🧵 '],
  [`${'x'.repeat(78)}😀y`, `🧵 ${'x'.repeat(78)}…`],
])('the name of %j is short and has no control characters', (label, name) => {
  expect(subSessionName(label)).toBe(name);
});

test('an end is sent until the parent has it, and not for ever', async () => {
  const ids = { parentId: 'p', taskId: 't' };
  const answers = [{ accepted: false }, { accepted: true }, { accepted: false }, undefined];
  const parent = { enqueueBackgroundNotification: async () => answers.shift() };
  const { signal } = new AbortController();
  const deliver = (ms: number) =>
    awaitSentCompletionAcceptance(parent, ids, {}, { signal, deadline: Date.now() + ms });
  expect(await deliver(60_000)).toBe('accepted');
  await expect(deliver(0)).rejects.toThrow('Parent p did not durably accept');
  expect(await deliver(0)).toBe('missing');
});

test('a parent that hangs does not hold a delivery that is stopped', async () => {
  const stop = new AbortController();
  const parent = { enqueueBackgroundNotification: () => new Promise<never>(() => {}) };
  const ids = { parentId: 'p', taskId: 't' };
  const options = { signal: stop.signal, deadline: Date.now() + 60_000 };
  const delivery = awaitSentCompletionAcceptance(parent, ids, {}, options);
  stop.abort(new Error('The daemon ends'));
  await expect(delivery).rejects.toThrow('The daemon ends');
});

const notice = (taskId: string) => ({
  type: 'session_update',
  data: { update: { _meta: { source: 'background_notification', backgroundTask: { taskId } } } },
});
const end = { type: 'background_notification_turn_complete' };

test.each([
  ['its own turn has ended', [notice('other'), end, notice('t'), end], true],
  ['only another one has', [notice('other'), end, notice('t')], false],
  ['it came without a turn', [end, notice('t')], false],
])('a restored parent has told of the end when %s', async (_case, events, isTold) => {
  const parent = {
    async *subscribeEvents() {
      yield* events;
    },
  };
  const { signal } = new AbortController();
  const ids = { parentId: 'p', taskId: 't' };
  expect(await awaitRecoveredParentNotification(parent, ids, { signal })).toBe(isTold);
});
