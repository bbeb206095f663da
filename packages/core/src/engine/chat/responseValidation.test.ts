/*
 * Checks which answers count as usable, how a stream is held back while it may still turn out to
 * be the placeholder, and when tool call markup counts as leaked. The tables pair an input with
 * its expected verdict. For streams, each part becomes a response of its own, so the cases also
 * decide where the text is split.
 */
import { expect, test } from 'vitest';
import type { Part } from '../content/contentTypes.ts';
import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';
import {
  hasLeakedToolCallTags,
  isValidResponse,
  rejectDegradedPlaceholderResponse,
  UPSTREAM_DEGRADED_PLACEHOLDER,
} from './responseValidation.ts';

const response = (...parts: Part[]): GenerateContentResponse => ({
  candidates: [{ content: { role: 'model', parts } }],
});

test.each<[string, GenerateContentResponse, boolean]>([
  ['usage alone', { usageMetadata: {} }, true],
  ['a finish reason alone', { candidates: [{ finishReason: 'STOP' }] }, true],
  ['no parts', response(), false],
  ['an empty text', response({ text: '' }), false],
  ['a signature without text', response({ text: '', thoughtSignature: 's' }), true],
])('%s', (_, value, isValid) => {
  expect(isValidResponse(value)).toBe(isValid);
});

// Nothing may get lost while pieces are held. The text "[tarn: " is held as a possible beginning,
// and "hello]" releases both; half of the placeholder is released only when the stream ends.
test.each<[string, Part[]]>([
  ['a text that begins like the placeholder', [{ text: '[tarn: ' }, { text: 'hello]' }]],
  ['half of the placeholder', [{ text: UPSTREAM_DEGRADED_PLACEHOLDER.slice(0, 9) }]],
  [
    'a call before the placeholder',
    [{ functionCall: {} }, { text: UPSTREAM_DEGRADED_PLACEHOLDER }],
  ],
  ['thoughts alone', [{ text: 'hm', thought: true }]],
  ['blanks', [{ text: ' ' }, { text: '\n' }]],
])('%s is passed on whole', async (_, parts) => {
  const responses = parts.map(part => response(part));
  const passed: GenerateContentResponse[] = [];
  for await (const each of rejectDegradedPlaceholderResponse(stream(responses))) passed.push(each);
  expect(passed).toEqual(responses);
});

test('the placeholder fails the stream, whatever its pieces and blanks', async () => {
  // Spreading the string gives one response per character. That the first call of next already
  // rejects proves that no piece got out before.
  const pieces = [' ', ...UPSTREAM_DEGRADED_PLACEHOLDER, '\n'].map(text => response({ text }));
  const passed = rejectDegradedPlaceholderResponse(stream(pieces));
  await expect(passed.next()).rejects.toMatchObject({ type: 'degraded_placeholder' });
});

// A closing tag counts only right behind a bracket outside quotes, so the third text, with both
// inside a string, is no leak.
test.each([
  ['{"name": "ls"}\n</tool_call>', true],
  ['[{"name": "ls"}]</function_calls>', true],
  ['{"text": "}</tool_call>"}', false],
  ['Use </tool_call> to end it.', false],
  ['function f() { return [1]; }', false],
])('%s', (text, isLeaked) => {
  expect(hasLeakedToolCallTags(text)).toBe(isLeaked);
});

async function* stream<T>(items: readonly T[]): AsyncGenerator<T, void, void> {
  yield* items;
}
