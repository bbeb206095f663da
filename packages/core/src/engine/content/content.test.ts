/*
 * Exercises the helpers that turn prompts, answers, tool results and inline media into text, calls
 * or parts. Small literal parts stand in for real messages, and `answer` wraps them as the first
 * candidate, which is where the readers look. Several cases sit right at a limit, where one byte
 * or one more call changes the outcome.
 */
import { expect, test } from 'vitest';
import { getFunctionCalls, getResponseText, getToolResponseDisplayText } from './content.ts';
import type { Part } from './contentTypes.ts';
import { approxBase64Bytes, clampInlineMediaPart, inlineImageParts } from './inlineMedia.ts';
import { appendToLastTextPart, partToString, TOOL_SUCCEEDED_OUTPUT, toParts } from './parts.ts';

const image: Part = { inlineData: { mimeType: 'image/png', data: 'AAAA' } };
const answer = (...parts: Part[]) => ({
  candidates: [{ content: { role: 'model' as const, parts } }],
});

test('a prompt is normalised, nonsense is refused', () => {
  expect(toParts(['a', image])).toEqual([{ text: 'a' }, image]);
  expect(() => toParts([])).toThrow('partOrString cannot be an empty array');
  // The casts let wrongly typed values past the compiler to reach the checks made at run time.
  expect(() => toParts(7 as never)).toThrow('partOrString must be a Part object, string, or array');
  expect(() => toParts([{ nothing: 1 } as never])).toThrow('element in PartUnion');
});

test('text is added where the prompt has text, else beside its media', () => {
  expect(appendToLastTextPart(['a'], 'b')).toEqual(['a\n\nb']);
  expect(appendToLastTextPart([image], 'b')).toEqual([image, { text: '\n\nb' }]);
});

test('reasoning is no answer, and shows only when asked for', () => {
  const parts: Part[] = [{ text: 'hm', thought: true }];
  expect(getResponseText(answer(...parts))).toBe('');
  // No parts at all gives undefined, while an answer of reasoning alone gives an empty string.
  expect(getResponseText({})).toBeUndefined();
  expect(partToString(parts)).toBe('hm');
  expect(partToString(parts, { verbose: true })).toBe('[Thought: hm]');
});

test('a call that arrives as name and arguments apart is one call', () => {
  const name = { functionCall: { id: '1', name: 'ls', args: {} } };
  const args = { functionCall: { args: { path: '.' } } };
  expect(getFunctionCalls(answer(name, args))).toEqual([{ name: 'ls', args: { path: '.' } }]);
  // Only a pair is joined; with three calls it is not clear which belong together, so they stay as
  // they came.
  expect(getFunctionCalls(answer(name, args, args))).toHaveLength(3);
});

test('a result without output shows its media alone', () => {
  const response = { output: TOOL_SUCCEEDED_OUTPUT };
  const parts = [{ functionResponse: { name: 'shot', response, parts: [image] } }];
  expect(getToolResponseDisplayText(parts)).toBe('<media: image/png>');
});

test('media is measured without decoding and clamped just above the limit', () => {
  expect(approxBase64Bytes('data:image/png;base64,')).toBe(0);
  expect(approxBase64Bytes('AAAAAA==')).toBe(4);
  // 'AAAA' stands for 3 bytes: a limit of 3 returns the same object, a limit of 2 replaces it.
  expect(clampInlineMediaPart(image, 3)).toBe(image);
  expect(clampInlineMediaPart(image, 2).text).toContain('Media omitted: image/png');
});

test('images are found in responses too', () => {
  const nested: Part = { functionResponse: { name: 'x', response: {}, parts: [image] } };
  // The same image counts twice, once directly and once inside the response.
  expect([...inlineImageParts([{ role: 'user', parts: [image, nested] }])]).toHaveLength(2);
});
