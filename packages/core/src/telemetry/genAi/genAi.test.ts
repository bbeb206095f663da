/*
 * Checks how requests and answers of model providers become span attributes, by calling the
 * converters directly with small values, without a span or a network. Requests of three protocols
 * go through the attribute and content extractors and are held against shared expected results, so
 * a protocol that drifts from the others fails. The JSON, data URI and address helpers are tried
 * at their edges. The last test feeds one answer in pieces to a new accumulator for each case,
 * because an accumulator keeps state between calls.
 */
import { expect, test } from 'vitest';
import {
  extractAnthropicContent,
  extractLlmContent,
  extractOpenAiContent,
} from './genAiContent.ts';
import { jsonValue, stringifyGenAiJson } from './genAiJson.ts';
import { dataUriBlob, isValidUri } from './genAiParts.ts';
import { GenAiOutputAccumulator } from './outputAccumulator.ts';
import {
  extractAnthropicRequestAttributes,
  extractLlmRequestAttributes,
  extractOpenAiRequestAttributes,
} from './requestAttributes.ts';

// A limit given under two names counts only when both agree, so 100 with 200 yields no attribute,
// while a null second name does not matter. A single unusable value such as 1.5 or 'hot' drops its
// own attribute and leaves the others. One choice is not reported, two are.
test.each([
  [{ max_tokens: 100, max_completion_tokens: 100 }, { max_tokens: 100 }],
  [{ max_tokens: 100, max_completion_tokens: 200 }, {}],
  [{ max_tokens: 100, max_new_tokens: null }, { max_tokens: 100 }],
  [{ max_tokens: 1.5 }, {}],
  [{ n: 1, temperature: 'hot', top_p: 0.5 }, { top_p: 0.5 }],
  [
    { n: 2, stop: 'END' },
    { 'choice.count': 2, stop_sequences: ['END'] },
  ],
])('a request with %j is described by %j', (request, expected) => {
  const entries = Object.entries(expected).map(([name, value]) => [
    `gen_ai.request.${name}`,
    value,
  ]);
  expect(extractOpenAiRequestAttributes(request)).toEqual(Object.fromEntries(entries));
});

test('each protocol has names of its own', () => {
  const expected = { 'gen_ai.request.max_tokens': 9, 'gen_ai.request.top_p': 0.5 };
  expect(extractAnthropicRequestAttributes({ max_tokens: 9, top_p: 0.5 })).toEqual(expected);
  // The candidate count of 1 must leave no trace, or the result would differ from the Anthropic
  // one.
  const config = { maxOutputTokens: 9, topP: 0.5, candidateCount: 1 };
  expect(extractLlmRequestAttributes({ config })).toEqual(expected);
  expect(extractLlmRequestAttributes({})).toEqual({});
});

test('the same conversation is the same in all protocols', () => {
  const call = { type: 'tool_call', id: '1', name: 'ls' };
  // The arguments are matched loosely because their form differs: OpenAI gives the text '{}', the
  // other two an object. For the call without `args` further down, `llmPart` fills in an empty
  // object, which this matcher needs, as it refuses undefined.
  const expected = [
    { role: 'user', parts: [{ type: 'text', content: 'hi' }] },
    { role: 'assistant', parts: [{ ...call, arguments: expect.anything() }] },
    { role: 'tool', parts: [{ type: 'tool_call_response', id: '1', response: 'a.txt' }] },
  ];
  const openAi = extractOpenAiContent({
    messages: [
      { role: 'user', content: [{ type: 'text', text: 'hi' }] },
      { role: 'assistant', tool_calls: [{ id: '1', function: { name: 'ls', arguments: '{}' } }] },
      { role: 'tool', tool_call_id: '1', content: 'a.txt' },
    ],
    tools: [
      { type: 'function', function: { name: 'ls', parameters: {} } },
      { type: 'web', name: 'w' },
    ],
  });
  expect(openAi.inputMessages).toEqual(expected);
  expect(openAi.toolDefinitions).toEqual([
    { type: 'function', name: 'ls', parameters: {} },
    { type: 'web', name: 'w' },
  ]);
  const anthropic = extractAnthropicContent({
    system: 'Be kind.',
    messages: [
      { role: 'user', content: 'hi' },
      { role: 'assistant', content: [{ type: 'tool_use', id: '1', name: 'ls', input: {} }] },
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: '1', content: 'a.txt' }] },
    ],
  });
  expect(anthropic.inputMessages).toEqual(expected);
  expect(anthropic.systemInstructions).toEqual([{ type: 'text', content: 'Be kind.' }]);
  const llm = extractLlmContent({
    contents: [
      { role: 'user', parts: [{ text: 'hi' }] },
      { role: 'model', parts: [{ functionCall: { id: '1', name: 'ls' } }] },
      { role: 'user', parts: [{ functionResponse: { id: '1', response: 'a.txt' } }] },
    ],
    config: {
      tools: [{ functionDeclarations: [{ name: 'ls', parameters: {}, parametersJsonSchema: {} }] }],
    },
  });
  expect(llm.inputMessages).toEqual(expected);
  // Both schema fields are set in the declaration, so neither is taken and `parameters` is
  // missing.
  expect(llm.toolDefinitions).toEqual([{ type: 'function', name: 'ls' }]);
});

test('what is not understood is left out as a whole', () => {
  const messages = [
    { role: 'user', content: 'hi' },
    { role: 'user', content: [{ type: 'smell' }] },
  ];
  // The first message is readable, yet the unknown piece in the second removes the whole list. The
  // null tool does the same to the tools.
  expect(extractOpenAiContent({ messages, tools: [null] })).toEqual({});
});

test('only what reads as it is becomes JSON', () => {
  const circle: Record<string, unknown> = {};
  circle['self'] = circle;
  const shared = { a: 1 };
  expect(jsonValue(circle)).toBeUndefined();
  expect(jsonValue([undefined])).toBeUndefined();
  expect(jsonValue({ a: Number.NaN })).toBeUndefined();
  // Seeing `shared` twice is no circle, since only the objects on the way down to a value count.
  // An undefined member is dropped, whereas in an array it spoils everything.
  expect(jsonValue({ a: undefined, b: [shared, shared], c: new Date(0) })).toEqual({
    b: [shared, shared],
    c: '1970-01-01T00:00:00.000Z',
  });
  // The quotes count: five digits and two quotes make 7, which just fits.
  expect(stringifyGenAiJson('12345', 7)).toBe('"12345"');
  expect(stringifyGenAiJson('12345', 6)).toBeUndefined();
  // The text '[]' would fit into 9, so it is the demand for an object that refuses it.
  expect(stringifyGenAiJson([], 9, true)).toBeUndefined();
});

test.each([
  ['data:image/png;BASE64,AA==', 'image/png'],
  ['data:;base64,AA==', 'image/gif'],
  ['data:image/png,AA==', undefined],
  ['data:image/png;base64', undefined],
])('%s holds a picture of type %s', (uri, mimeType) => {
  expect(dataUriBlob(uri, 'image', 'image/gif')?.['mime_type']).toBe(mimeType);
});

test.each([
  ['https://a/b%20c', false, true],
  ['https://a/b c', false, false],
  ['https://a/%zz', false, false],
  ['b/c.png', false, false],
  ['b/c.png', true, true],
])('%s is an address, relative ones allowed: %s, %s', (uri, isRelativeAllowed, expected) => {
  expect(isValidUri(uri, isRelativeAllowed)).toBe(expected);
});

/**
 * No index is given, so the place in the list, 0, names the candidate.
 */
const chunk = (delta: object, finish_reason?: string) => ({ choices: [{ delta, finish_reason }] });

test('an answer in pieces is put together, or left out when it is too long', () => {
  const fill = (output: GenAiOutputAccumulator) => {
    output.recordOpenAiChunk(chunk({ reasoning_content: 'Hm' }));
    output.recordOpenAiChunk(chunk({ content: 'Let me ' }));
    output.recordOpenAiChunk(chunk({ content: 'look.' }));
    // The shared index 0 joins the two pieces of the call; the second has neither id nor name.
    const call = (rest: object) => ({ tool_calls: [{ index: 0, ...rest }] });
    output.recordOpenAiChunk(chunk(call({ id: '1', function: { name: 'ls', arguments: '{"a"' } })));
    output.recordOpenAiChunk(chunk(call({ function: { arguments: ':1}' } }), 'tool_calls'));
    return output.messages;
  };
  expect(fill(new GenAiOutputAccumulator(true, 1_000))).toEqual([
    {
      role: 'assistant',
      parts: [
        { type: 'reasoning', content: 'Hm' },
        { type: 'text', content: 'Let me look.' },
        { type: 'tool_call', id: '1', name: 'ls', arguments: '{"a":1}' },
      ],
      finish_reason: 'tool_calls',
    },
  ]);
  // The reasoning takes 33 for its empty part and 2 for 'Hm', 35 in all. The first text needs 28
  // and 7 more, which makes 70 and passes 50, so nothing is kept, not even the reasoning.
  expect(fill(new GenAiOutputAccumulator(true, 50))).toBeUndefined();
  expect(fill(new GenAiOutputAccumulator(false, 1_000))).toBeUndefined();
});
