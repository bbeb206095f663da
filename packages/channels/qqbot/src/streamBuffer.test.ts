/*
 * Checks that the parts sent early and the rest sent at the end together give the answer once.
 * Each test feeds a buffer by hand, flushes or drops the session, and compares the texts that a
 * fake `send` has collected.
 */
import { expect, test } from 'vitest';
import { StreamBuffer } from './streamBuffer.ts';

const segment = {
  segmentId: 'segment',
  runId: 'run',
  sessionId: 'session',
  target: { channelName: 'qq', senderId: 'ann', chatId: 'ann', isGroup: false },
};

/**
 * The idle time of a minute keeps the timer out of the tests, so parts go out early only through
 * `flushSession`. With `isFailing` just the first send fails.
 */
function openBuffer({ maxParts = 3, isFailing = false } = {}) {
  const sent: string[] = [];
  let isBroken = isFailing;
  const buffer = new StreamBuffer({
    async send(_, text) {
      await new Promise(setImmediate);
      if (isBroken) {
        isBroken = false;
        throw new Error('The line is dead.');
      }
      sent.push(text);
    },
    mayFlush: () => sent.length < maxParts,
    log: () => {},
    idleMs: 60_000,
  });
  return { buffer, sent };
}

test('what was said before a question arrives, and once', async () => {
  const { buffer, sent } = openBuffer();
  buffer.add(segment, 'abc');
  await buffer.end(segment, 'abc');
  expect(sent).toEqual(['abc']);
});

// In the second case the failed 'one' is put back before ' two' with a blank line between; in the
// third nothing went out, so the whole text is sent.
test.each([
  ['while a part is sent', {}, ['one', 'two']],
  ['after a part that did not arrive', { isFailing: true }, ['one\n\n two']],
  ['when no more parts are taken', { maxParts: 0 }, ['one two']],
])('the end comes %s', async (_, options, expected) => {
  const { buffer, sent } = openBuffer(options);
  buffer.add(segment, 'one');
  buffer.flushSession('session');
  buffer.add(segment, ' two');
  await buffer.end(segment, 'one two');
  expect(sent).toEqual(expected);
});

test('a note before the answer is no part of the stream, and is told all the same', async () => {
  const { buffer, sent } = openBuffer();
  buffer.add(segment, 'Hello');
  buffer.flushSession('session');
  // 'Hello' is found at index 35, and what stands before it is sent, trimmed.
  await buffer.end(segment, 'Our earlier conversation is lost.\n\nHello');
  expect(sent).toEqual(['Hello', 'Our earlier conversation is lost.']);
});

test('nothing comes after the work was stopped', async () => {
  const { buffer, sent } = openBuffer();
  buffer.add(segment, 'one');
  buffer.drop('session');
  buffer.flushSession('session');
  await new Promise(setImmediate);
  expect(sent).toEqual([]);
});
