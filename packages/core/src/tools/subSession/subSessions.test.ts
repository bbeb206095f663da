/*
 * Checks how a sub-session is named and how the news of its end reaches the parent: tried again
 * after a refusal, given up at the deadline, and broken off by the stop signal.
 */
import { expect, test } from 'vitest';
import { awaitSentCompletionAcceptance } from './completionDelivery.ts';
import { subSessionName } from './subSessionName.ts';

// In the last case 78 + 2 + 1 units make 81, one too many. The cut after 79 splits the emoji, and
// its left half is dropped too.
test.each([
  ['  Fix \u001b[31mthe\u001b[0m\n tests ', '🧵 Fix the tests'],
  ['\u001b[2J \n', '🧵 '],
  [`${'x'.repeat(78)}😀y`, `🧵 ${'x'.repeat(78)}…`],
])('the name of %j is short and has no control characters', (label, name) => {
  expect(subSessionName(label)).toBe(name);
});

test('an end is sent until the parent has it, and not for ever', async () => {
  const ids = { parentId: 'p', taskId: 't' };
  // The three deliveries use these up in order: the first takes two, with a real pause of 500 ms
  // between them, the others one each.
  const answers = [{ accepted: false }, { accepted: true }, { accepted: false }, undefined];
  const parent = { enqueueBackgroundNotification: async () => answers.shift() };
  const { signal } = new AbortController();
  const deliver = (ms: number) =>
    awaitSentCompletionAcceptance(parent, ids, {}, { signal, deadline: Date.now() + ms });
  expect(await deliver(60_000)).toBe('accepted');
  // Even with no time left the parent is asked once, which takes the third answer.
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
