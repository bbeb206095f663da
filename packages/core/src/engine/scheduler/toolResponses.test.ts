/*
 * Pins how the output of a tool becomes the function response that the model reads, and what a
 * failure, a time-out or an image looks like in it. The tables compare whole results, so a field
 * too many or too few shows up as a failure. The last block runs the hook helpers of
 * `postToolBatch.ts` over parts built with the same `image` and `own` fixtures.
 */
import { describe, expect, test } from 'vitest';
import type { Part, PartUnion } from '../content/contentTypes.ts';
import { appendContextToResponsePart, summarizeBatchResponsePart } from './postToolBatch.ts';
import {
  convertToFunctionErrorResponse,
  convertToFunctionResponse,
  createToolTimeoutResult,
  extractTextFromPartListUnion,
  producerInputDropsStructuredContent,
} from './toolResponses.ts';

const image: Part = { inlineData: { mimeType: 'image/png', data: 'AAAA' } };
/**
 * Name and id differ from the `look` and `id1` given to the converters, so the expected results
 * also prove that the identity of the call replaces that of the tool.
 */
const own = (response: Record<string, unknown>, parts?: Part[]): Part => ({
  functionResponse: { name: 'other', id: 'x', response, ...(parts && { parts }) },
});

test.each<[string, PartUnion, object]>([
  ['text', 'a', { response: { output: 'a' } }],
  ['nothing', '', { response: { output: 'Done. The tool gave no text.' } }],
  [
    'texts and an image',
    [{ text: 'a' }, image, 'b'],
    { response: { output: 'a\nb' }, parts: [image] },
  ],
  [
    'a response of the tool',
    own({ output: 'a', more: 1 }, [image]),
    { response: { output: 'a', more: 1 }, parts: [image] },
  ],
  ['only other fields', own({ content: 'c' }), { response: { content: 'c' } }],
])('%s becomes one function response', (_case, content, expected) => {
  expect(convertToFunctionResponse('look', 'id1', content)).toEqual([
    { functionResponse: { id: 'id1', name: 'look', ...expected } },
  ]);
});

test('an error takes the text of the tool, or the fallback when it said nothing', () => {
  const errorOf = (content: PartUnion) =>
    convertToFunctionErrorResponse('look', 'id1', content, 'failed')[0]?.functionResponse?.response;
  expect(errorOf('half')).toEqual({ error: 'half' });
  expect(errorOf('')).toEqual({ error: 'failed' });
  expect(errorOf(own({ error: 'e', output: 'o' }))).toEqual({ error: 'e' });
});

// Seconds begin at exactly 1,000. 1,500 / 1,000 is 1.5 and 2,500 / 1,000 is 2.5, and `Math.round`
// takes both halves up.
test.each([
  [999, '999ms'],
  [1_000, '1s'],
  [1_500, '2s'],
  [2_500, '3s'],
])('a time-out of %i ms reads as %s', (ms, duration) => {
  expect(createToolTimeoutResult(ms).error?.message).toContain(`after ${duration}.`);
});

test('media have no text', () => {
  // In a list, the image and the function response each count as an empty string but keep their
  // place, hence three line breaks between `a` and `b`. A function response gives its text only
  // when it stands alone, as in the next check.
  expect(extractTextFromPartListUnion(['a', image, own({ output: 'x' }), { text: 'b' }])).toBe(
    'a\n\n\nb',
  );
  expect(extractTextFromPartListUnion(own({ error: 'e' }))).toBe('e');
  expect(extractTextFromPartListUnion(image)).toBe('');
});

test.each<[PartUnion | undefined, boolean]>([
  [undefined, false],
  ['a', false],
  [['a'], false],
  [['a', { text: 'b' }, image], false],
  [[{ text: 'a', thought: true }, 'b'], true],
  [own({ output: 'a' }), false],
  [own({ content: [1] }), true],
  [[own({ output: 'a' }), 'b'], true],
])('%j loses structure: %s', (content, loses) => {
  expect(producerInputDropsStructuredContent(content)).toBe(loses);
});

describe('what hooks see and add', () => {
  test('no image data, at any depth', () => {
    // One image hangs on the response itself and one on a response nested in it, so two
    // placeholders must appear.
    const summary = summarizeBatchResponsePart(own({}, [image, own({}, [image])]));
    expect(JSON.stringify(summary)).not.toContain('AAAA');
    expect(JSON.stringify(summary).match(/<binary omitted>/g)).toHaveLength(2);
  });

  test.each([
    [
      { output: 'a', n: 1 },
      { output: 'a\n\n+', n: 1 },
    ],
    [{ output: { x: 1 } }, { output: '{"x":1}\n\n+' }],
    [{ error: 'e' }, { error: 'e\n\n+' }],
    [{ x: 1 }, { x: 1, error: '{"x":1}\n\n+' }],
  ])('%j with context is %j', (response, amended) => {
    expect(appendContextToResponsePart(own(response), '+').functionResponse?.response).toEqual(
      amended,
    );
  });
});
