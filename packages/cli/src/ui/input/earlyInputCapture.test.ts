/*
 * Feeds text and cut-off sequences through the early capture and checks what comes out as typed,
 * what is held back as the start of an answer, and what an `InputDecoder` makes of both. The
 * capture keeps its state in the module, so one test's leftovers would reach the next unless they
 * are taken out.
 */
import { PassThrough } from 'node:stream';
import { afterEach, expect, test } from 'vitest';
import {
  filterTerminalResponses,
  getAndClearCapturedInput,
  startEarlyInputCapture,
  stopAndGetCapturedInput,
  takePartialTerminalResponse,
} from './earlyInputCapture.ts';
import { InputDecoder } from './inputDecoder.ts';

// Stopping matters as much as emptying: while a capture is still on, the next
// `startEarlyInputCapture` returns at once and never listens to the new stream.
afterEach(() => {
  stopAndGetCapturedInput();
  takePartialTerminalResponse();
});

// Each row is input, kept text, pending rest. In the row that ends with `x\x1b`, the last Escape
// may be the first half of `\x1b\\`, so the whole string stays pending.
test.each([
  ['abc\x1b[A', 'abc\x1b[A', ''],
  ['a\x1b]11;rgb:0000/0000/0000\x07b', 'ab', ''],
  ['a\x1b]11;#000\x1b\\b\x1b[?1uc\x1b[<0;1;1Md', 'abcd', ''],
  ['a\x1b', 'a', '\x1b'],
  ['a\x1b[', 'a', '\x1b['],
  ['a\x1b]11;rgb:00', 'a', '\x1b]11;rgb:00'],
  ['a\x1bP>|x\x1b', 'a', '\x1bP>|x\x1b'],
  ['\x1bb\x1bOA', '\x1bb\x1bOA', ''],
])('%j keeps %j', (text, kept, pending) => {
  const { filtered, trailingPartialTerminalResponse } = filterTerminalResponses(Buffer.from(text));
  expect(filtered.toString()).toBe(kept);
  expect(trailingPartialTerminalResponse.toString()).toBe(pending);
});

/** As much of a terminal as the capture needs. */
function createTerminal() {
  const stdin = Object.assign(new PassThrough(), {
    isTTY: true,
    isRaw: false,
    setRawMode(isRaw: boolean) {
      stdin.isRaw = isRaw;
    },
  });
  return stdin;
}

function capture(...chunks: Array<string | Buffer>): void {
  const stdin = createTerminal();
  // @ts-expect-error It lacks what only a real device has.
  startEarlyInputCapture(stdin);
  expect(stdin.isRaw).toBe(true);
  for (const chunk of chunks) stdin.emit('data', Buffer.from(chunk));
}

// The first Escape is pending until `[A` completes it. The last one has nothing behind it, so
// taking the input gives it back as a key.
test('gives what was typed once', () => {
  capture('a\x1b', '[A', 'b\x1b');
  expect(stopAndGetCapturedInput().toString()).toBe('a\x1b[Ab\x1b');
  expect(getAndClearCapturedInput()).toHaveLength(0);
});

test('Enter is the same key before and after the terminal is in raw mode', () => {
  capture('one\n', 'two\r');
  expect(stopAndGetCapturedInput().toString()).toBe('one\rtwo\r');
});

const ANSWER = Buffer.from('\x1b]11;rgb:1010/1010/1010\x1b\\');

// At cut 1 the lone Escape comes back with the typed text, and from cut 2 on the partial response
// carries the beginning. The decoder has to get both before the rest.
test.each(Array.from(ANSWER.keys()))(
  'an answer of the terminal that is cut at byte %i by the hand-over types nothing',
  cut => {
    capture('a', ANSWER.subarray(0, cut));
    const typed: string[] = [];
    const ignore = () => {};
    const decoder = new InputDecoder({
      onKey: key => typed.push(key.sequence),
      onMouse: ignore,
      onFocus: ignore,
      onOverflow: ignore,
    });
    decoder.replay(stopAndGetCapturedInput());
    decoder.replay(takePartialTerminalResponse());
    decoder.read(ANSWER.subarray(cut));
    decoder.read(Buffer.from('b'));
    decoder.close();
    expect(typed).toEqual(['a', 'b']);
  },
);
