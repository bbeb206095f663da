/*
 * Drives the typing indicator with requests that stay open until the test answers them, so that
 * work can end or begin anew while one is on its way. The recorded calls show what the platform
 * would have been told.
 */
import { expect, test } from 'vitest';
import { TypingIndicator } from './typingIndicator.ts';

function openIndicator() {
  const calls: string[] = [];
  // The oldest comes first, so `answer` settles the requests in the order in which they were made.
  const settle: Array<(isTaken: boolean) => void> = [];
  const indicator = new TypingIndicator((chatId, isOn) => {
    calls.push(`${chatId} ${isOn ? 'on' : 'off'}`);
    return new Promise(resolve => settle.push(resolve));
  });
  /** Answers the oldest request. */
  const answer = async (isTaken = true) => {
    settle.shift()?.(isTaken);
    // `setImmediate` runs after the pending promise callbacks, so the indicator has reacted before
    // the test goes on.
    await new Promise(setImmediate);
  };
  return { indicator, calls, answer };
}

test('two sessions of a chat are one indicator', async () => {
  const { indicator, calls, answer } = openIndicator();
  indicator.start('ann', 'one');
  indicator.start('ann', 'two');
  await answer();
  indicator.stop('ann', 'one');
  expect(calls).toEqual(['ann on']);
  indicator.stop('ann', 'two');
  // Stopping the same session again must not send a second "off".
  indicator.stop('ann', 'two');
  expect(calls).toEqual(['ann on', 'ann off']);
});

test.each([
  ['the work ends before the platform answers', true, ['ann on', 'ann off']],
  ['the platform has refused', false, ['ann on']],
])('%s', async (_, isTaken, expected) => {
  const { indicator, calls, answer } = openIndicator();
  indicator.start('ann', 'one');
  indicator.stop('ann', 'one');
  await answer(isTaken);
  expect(calls).toEqual(expected);
});

test('a late answer does not end what has begun since, and nothing happens after the end', async () => {
  const { indicator, calls, answer } = openIndicator();
  indicator.start('ann', 'one');
  indicator.stop('ann', 'one');
  indicator.start('ann', 'two');
  // Answers the request of the first session. The chat is there again by now, so no "off" may
  // follow.
  await answer();
  expect(calls).toEqual(['ann on', 'ann on']);
  indicator.stopAll();
  await answer();
  expect(calls).toEqual(['ann on', 'ann on']);
});
