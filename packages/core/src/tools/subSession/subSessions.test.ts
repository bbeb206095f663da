import { expect, test } from 'vitest';
import { awaitSentCompletionAcceptance, escapeXmlWithinBudget } from './completionDelivery.ts';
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
