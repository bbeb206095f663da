/*
 * Drives the reader through a real stream and looks at the messages it hands on and the first
 * error it reports. The helper `read` writes pieces, takes each message at once and waits for the
 * end, so the queue doesn't fill up there. The test of the full queue builds its own reader and
 * takes messages by hand. Most rules for single lines are in one table of texts and expected
 * problems.
 */
import { PassThrough } from 'node:stream';
import { inspect } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { JsonRpcMessage } from './jsonRpcShape.ts';
import { BoundedInboundRequestLedger, BoundedOutstandingRequestLedger } from './ndJsonLedgers.ts';
import { NdJsonReader, type NdJsonReaderOptions } from './ndJsonStream.ts';

/**
 * With messages this small, the limit of 10 messages is reached long before that of 10,000 bytes.
 */
const LIMITS = { maxFrameBytes: 1_024, maxQueuedMessages: 10, maxQueuedBytes: 10_000 };
const notice = (params: unknown = {}) =>
  `{"jsonrpc":"2.0","method":"m","params":${JSON.stringify(params)}}`;
/**
 * Brings its own line break, unlike `notice`.
 */
const toLine = (message: object) => `${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`;

// Keeps whatever is written to stderr out of the test output.
beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true));
afterEach(() => vi.restoreAllMocks());

/** Reads the pieces to their end. The requests 1 and 2 are unanswered. */
async function read(pieces: Array<string | Buffer>, options: Partial<NdJsonReaderOptions> = {}) {
  const messages: JsonRpcMessage[] = [];
  const errors: Error[] = [];
  const outstanding = new BoundedOutstandingRequestLedger(LIMITS);
  // Makes answers to 1 and 2 legal; an answer to any other id has no request it could belong to.
  for (const id of [1, 2]) outstanding.admit(id, 100);
  const input = new PassThrough();
  const reader = new NdJsonReader(input, {
    limits: LIMITS,
    outstanding,
    inbound: new BoundedInboundRequestLedger(LIMITS),
    onTransportError: error => errors.push(error),
    ...options,
  });
  const ended = reader.read(message => {
    messages.push(message);
    // Frees the place in the queue at once.
    reader.take(message);
  });
  for (const piece of pieces) {
    input.write(piece);
    // Each piece arrives by itself.
    await new Promise(setImmediate);
  }
  input.end();
  await ended;
  // A transport error doesn't reject `ended`, so it has to be returned beside the messages. Only
  // the first is of interest.
  return { messages, error: errors[0] };
}

test('messages arrive whole and in order, however the pipe cuts them', async () => {
  const bytes = Buffer.from(`${notice('€ one')}\n \t\r\n\u00a0\n${notice('two')}\n`);
  // The euro sign takes three bytes. The first piece ends behind its first byte, the second is its
  // middle byte alone, and the third begins with its last, so decoding each piece by itself would
  // spoil it.
  const cut = bytes.indexOf('€') + 1;
  const pieces = [bytes.subarray(0, cut), bytes.subarray(cut, cut + 1), bytes.subarray(cut + 1)];
  const { messages, error } = await read(pieces);
  // The lines between the two messages hold only white space, among it a no-break space, and are
  // skipped without an error.
  expect(messages.map(({ params }) => params)).toEqual(['€ one', 'two']);
  expect(error).toBeUndefined();
  // Logs show no content.
  expect(inspect(messages)).not.toContain('one');
});

/**
 * Fills up with blanks, which JSON allows behind a value. The line break is the last of the
 * `bytes`, since the limit includes it.
 */
const padded = (bytes: number) => `${notice('').padEnd(bytes - 1)}\n`;
/**
 * Lists within each other, the innermost empty: `nested(3)` is `[[[]]]`. The message itself is
 * depth 1 and `params` depth 2, so `nested(127)` ends at depth 128 with an empty list, which is
 * still allowed. With 128, the list at that depth has a child.
 */
const nested = (depth: number) => JSON.parse('['.repeat(depth) + ']'.repeat(depth));

// The third column is a part of the expected error text, or undefined when the line must be
// accepted. The 12 bytes of the line that is no JSON don't include its line break, while the 38
// bytes of the repeated request do.
test.each<[string, string, string | undefined]>([
  ['a frame of the largest size', padded(1_024), undefined],
  [
    'one byte more',
    padded(1_025),
    'NDJSON received frame exceeds 1024 bytes (observed 1025 bytes)',
  ],
  ['too many blanks', `${' '.repeat(1_024)}\n`, 'exceeds 1024 bytes'],
  ['a line that is too long before it ends', 'x'.repeat(2_000), 'exceeds 1024 bytes'],
  ['an end within a line', `${notice()}\n{}`, 'ended with an incomplete 2-byte frame'],
  ['a blank behind the last line', `${notice()}\n `, 'ended with an incomplete 1-byte frame'],
  ['no JSON', '{"key": oops\n', 'frame of 12 bytes is no JSON'],
  ['a list of messages', `[${notice()}]\n`, 'no acceptable message'],
  ['an answer', toLine({ id: 1, result: null }), undefined],
  ['the same answer twice', toLine({ id: 1, result: 1 }).repeat(2), 'no acceptable message'],
  ['an answer to a text instead of a number', toLine({ id: '1', result: 1 }), 'no acceptable'],
  ['result and error', toLine({ id: 1, result: 1, error: { code: 1, message: '' } }), 'no accept'],
  ['an error without a number', toLine({ id: 1, error: { code: '1', message: '' } }), 'no accept'],
  ['a method with a result', toLine({ id: 1, method: 'm', result: 1 }), undefined],
  ['a method with a long name', toLine({ method: 'm'.repeat(257) }), 'no acceptable message'],
  ['a deep answer', toLine({ id: 1, result: nested(200) }), undefined],
  ['a notice of the largest depth', toLine({ method: 'm', params: nested(127) }), undefined],
  ['a deeper one', toLine({ method: 'm', params: nested(128) }), 'no acceptable message'],
  [
    'a request with the id of an open one',
    toLine({ id: 7, method: 'm' }).repeat(2),
    'inbound_request queue limit exceeded (required 38 bytes, available 0 bytes)',
  ],
])('%s', async (_name, text, problem) => {
  const { error } = await read([text]);
  if (problem) expect(error?.message).toContain(problem);
  else expect(error).toBeUndefined();
});

test('the pipe is not read while the queue is full', async () => {
  // The small buffer makes `write` return false soon after the reader stops reading.
  const input = new PassThrough({ highWaterMark: 100 });
  const messages: JsonRpcMessage[] = [];
  const errors: Error[] = [];
  const reader = new NdJsonReader(input, {
    limits: { ...LIMITS, queueSaturationGraceMs: 50 },
    outstanding: new BoundedOutstandingRequestLedger(LIMITS),
    inbound: new BoundedInboundRequestLedger(LIMITS),
    onTransportError: error => errors.push(error),
  });
  const ended = reader.read(message => messages.push(message));
  let written = 0;
  // Writes at least 16 messages and goes on until the stream reports that its buffer is full, so
  // there is more waiting than the queue can hold.
  for (; input.write(`${notice(written)}\n`) || written < 15; written++) {
    await new Promise(setImmediate);
  }
  expect(messages).toHaveLength(10);
  expect(reader.isFull).toBe(true);
  // Leaves 5 of 10, which is the level at which `MessageQueue` wakes a waiting reader. Five more
  // then fit, 15 in all, and the queue is full again.
  for (const message of messages.slice(0, 5)) reader.take(message);
  await vi.waitFor(() => expect(messages).toHaveLength(15));
  // Nothing is taken any more.
  await ended;
  // After 50 ms without a free place the transport gives up, which also settles `ended`.
  expect(errors[0]?.message).toContain('inbound_message queue limit exceeded');
});

// The last value is one more than the largest safe integer. `read` is async, so the error arrives
// as a rejection wherever in it the limits are checked.
test.each([0, -1, 1.5, 2 ** 53])('a frame limit of %d is refused', async maxFrameBytes => {
  await expect(read([], { limits: { ...LIMITS, maxFrameBytes } })).rejects.toThrow(
    'maxFrameBytes must be a positive safe integer',
  );
});
