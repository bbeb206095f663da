/*
 * Checks where the line runs between a failure that may be retried and one that reaches the
 * reader. Scripted generators stand in for the provider, and the tests look at what the opening
 * rejects with, what a reader receives and whether the source gets closed.
 */
import { expect, test } from 'vitest';
import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';
import { openVisibleStream } from './visibleStream.ts';

const EMPTY: GenerateContentResponse = { candidates: [{ content: { role: 'model', parts: [] } }] };
const say = (text: string): GenerateContentResponse => ({
  candidates: [{ content: { role: 'model', parts: [{ text }] } }],
});

function play(steps: Array<GenerateContentResponse | Error>, onClosed?: () => void) {
  return async () =>
    (async function* () {
      try {
        for (const step of steps) {
          if (step instanceof Error) throw step;
          yield step;
        }
      } finally {
        onClosed?.();
      }
    })();
}

test('only what breaks before something was shown fails the opening', async () => {
  // Neither an empty part list nor an empty text shows anything, so the error still belongs to the
  // opening.
  const reset = new Error('reset');
  await expect(openVisibleStream(play([EMPTY, say(''), reset]))).rejects.toBe(reset);

  const received: GenerateContentResponse[] = [];
  // The opening stops at 'a'. The two chunks held back are replayed first, then 'b' and the error
  // come straight from the source.
  const stream = await openVisibleStream(play([EMPTY, say('a'), say('b'), reset]));
  const reading = (async () => {
    for await (const response of stream) received.push(response);
  })();
  await expect(reading).rejects.toBe(reset);
  expect(received).toEqual([EMPTY, say('a'), say('b')]);
});

test('leaving early closes the source, also before the first chunk was taken', async () => {
  const closed: string[] = [];
  const first = await openVisibleStream(play([say('a'), say('b')], () => closed.push('first')));
  // Opening has already pulled 'a', so the generator is suspended inside its `try` and `return`
  // runs the `finally`.
  await first[Symbol.asyncIterator]().return?.();
  const second = await openVisibleStream(play([say('a'), say('b')], () => closed.push('second')));
  for await (const _ of second) break;
  expect(closed).toEqual(['first', 'second']);
});
