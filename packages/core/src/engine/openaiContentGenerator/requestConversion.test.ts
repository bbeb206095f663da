/*
 * Checks how a history becomes wire messages, how a tool's response becomes text, and how tool
 * schemas are rewritten. Most cases go through a helper that prints each message as one line, so a
 * table row can show a whole conversation. The cases share one context and change single fields of
 * it where they need to.
 */
import { describe, expect, test } from 'vitest';
import type { Content, FunctionResponse, Part } from '../content/contentTypes.ts';
import { createRequestContext } from './requestContext.ts';
import {
  convertLlmRequestToOpenAI,
  createToolMessage,
  extractTextFromContentUnion,
} from './requestConversion.ts';
import { convertLlmToolsToOpenAI } from './toolConversion.ts';

/**
 * Images are accepted here; the other settings come from the defaults, so tool media is split off
 * and tool results stay lists of parts.
 */
const context = createRequestContext({ modalities: { image: true } }, 'm', 0);
const user = (...parts: Part[]): Content => ({ role: 'user', parts });
const model = (...parts: Part[]): Content => ({ role: 'model', parts });
/**
 * A missing id leaves the key out entirely, as spreading undefined adds nothing.
 */
const call = (id: string | undefined, name = 'read'): Part => ({
  functionCall: { ...(id && { id }), name, args: {} },
});
/**
 * The output repeats the id, which shows in an expectation which answer landed where. Without an
 * id it reads "of undefined".
 */
const answer = (id: string | undefined, parts?: Part[]): Part => ({
  functionResponse: { ...(id && { id }), name: 'read', response: { output: `of ${id}` }, parts },
});
const PIXEL: Part = { inlineData: { mimeType: 'image/png', data: 'AAAA', displayName: 'p.png' } };

/** Each message in one line. */
function convert(contents: Content[], changes: Partial<typeof context> = {}): string[] {
  const request = { model: 'm', contents };
  return convertLlmRequestToOpenAI(request, { ...context, ...changes }).map(message => {
    const { role, content, tool_calls: calls, tool_call_id: id } = message;
    // Brackets mark content that is a list of parts, and a bare text marks a string, so the
    // expectations tell the two forms apart.
    const said = Array.isArray(content)
      ? `[${content.map(part => (part.type === 'text' ? part.text : part.type)).join(' | ')}]`
      : content;
    // Null content and missing ids or calls are filtered out: an assistant message with nothing
    // but call c prints as "assistant c".
    return [role, id, said, calls?.map(it => it.id).join()].filter(Boolean).join(' ');
  });
}

describe('messages', () => {
  // In the second row b has no answer, the second answer to a is a duplicate and x was never
  // called, so only a survives. The last turn goes completely, since a thought alone isn't
  // content. In the third row the unanswered call x disappears while the texts around it stay.
  test.each<[string, Content[], string[]]>([
    [
      'answers stand behind their calls, before what the user said',
      [
        user({ text: 'Go' }),
        model({ text: 'So' }, call('a'), call('b')),
        user({ text: 'and' }, answer('b'), answer('a'), { text: 'more' }),
      ],
      ['user Go', 'assistant So a,b', 'tool b [of b]', 'tool a [of a]', 'user and\nmore'],
    ],
    [
      'calls without answers and answers without calls go',
      [
        user({ text: 'Go' }),
        model({ text: 'So' }, call('a'), call('b')),
        user(answer('a'), answer('a'), answer('x')),
        model(call('c')),
        user({ text: 'Stop' }, answer('c'), answer('a')),
        model({ text: 'Hm', thought: true }, call('d')),
      ],
      ['user Go', 'assistant So a', 'tool a [of a]', 'assistant c', 'tool c [of c]', 'user Stop'],
    ],
    [
      'model turns side by side become one',
      [user({ text: 'Go' }), model({ text: 'A' }), model(call('x')), model({ text: 'B' })],
      ['user Go', 'assistant A\nB'],
    ],
    [
      'calls without ids find their answers',
      [user({ text: 'Go' }), model(call(undefined)), user(answer(undefined))],
      ['user Go', 'assistant call_1_0', 'tool call_1_0 [of undefined]'],
    ],
  ])('%s', (_name, contents, messages) => {
    expect(convert(contents)).toEqual(messages);
  });

  test('media of tools', () => {
    const contents = [model(call('a')), user(answer('a', [PIXEL]), { text: 'Look' })];
    // The image and the user's words share one message, which stays a list because an image can't
    // be joined into a string.
    const media = 'user [Media returned by the tool read: | image_url | Look]';
    expect(convert(contents)).toEqual(['assistant a', 'tool a [of a]', media]);
    // Index 1 is the tool message. Without splitting, the image stays in it.
    expect(convert(contents, { splitToolMedia: false })[1]).toBe('tool a [of a | image_url]');
    expect(convert(contents, { toolResultContentFormat: 'string' })[1]).toBe('tool a of a');
    // An image the model can't take is replaced by a text, so it isn't split off and remains in
    // the tool message.
    expect(convert(contents, { modalities: {} })[1]).toContain('[Unsupported image file: "p.png".');
  });
});

test('a system instruction made of parts arrives whole', () => {
  // The empty string in the middle must not leave a blank line.
  const systemInstruction = [{ text: 'A' }, '', { text: 'B' }];
  const request = { model: 'm', contents: 'Hi', config: { systemInstruction } };
  expect(convertLlmRequestToOpenAI(request, context)).toEqual([
    { role: 'system', content: 'A\nB' },
    { role: 'user', content: 'Hi' },
  ]);
  // A call has no text of its own and adds nothing.
  expect(extractTextFromContentUnion({ parts: ['x', call('a'), { text: 'y' }] })).toBe('x\ny');
});

const circle: Record<string, unknown> = {};
// JSON.stringify throws on an object that contains itself, which forces the last fallback.
circle['self'] = circle;
// A text output wins over an error. An output that is an object isn't unpacked; the whole response
// is serialised instead. An empty response with an empty part ends as an empty string, not as an
// empty list.
test.each<[Partial<Record<keyof FunctionResponse, unknown>>, unknown]>([
  [{ response: { output: 'o', error: 'e' } }, [{ type: 'text', text: 'o' }]],
  [{ response: { error: 'e' } }, [{ type: 'text', text: 'e' }]],
  [{ response: { output: { a: 1 } } }, [{ type: 'text', text: '{"output":{"a":1}}' }]],
  [{ response: 42 }, [{ type: 'text', text: '42' }]],
  [{ response: circle }, [{ type: 'text', text: '[object Object]' }]],
  [{ response: '', parts: [{ text: '' }] }, ''],
])('a tool that returned %o', (functionResponse, content) => {
  // The cast lets in responses that the declared type forbids, such as 42.
  const given = { name: 'read', ...functionResponse } as FunctionResponse;
  expect(createToolMessage(given, context)).toEqual({ role: 'tool', tool_call_id: '', content });
});

test('schemas for endpoints that know only OpenAPI 3.0', async () => {
  // Two properties are named like the keywords "const" and "type", so a rewrite that took property
  // names for keywords would fail here.
  const parametersJsonSchema = {
    $schema: 'x',
    type: 'object',
    properties: {
      const: { const: 'a' },
      type: { type: ['string', 'null'] },
      list: { type: 'array', items: { anyOf: [{ type: 'number' }, { type: 'null' }] } },
      either: { type: ['string', 'number'] },
    },
  };
  const tools = [{ functionDeclarations: [{ name: 'x', parametersJsonSchema }] }];
  const [asIs, rewritten] = await Promise.all([
    convertLlmToolsToOpenAI(tools, 'auto'),
    convertLlmToolsToOpenAI(tools, 'openapi'),
  ]);
  const { $schema: _dialect, ...rest } = parametersJsonSchema;
  expect(asIs[0]?.function.parameters).toEqual(rest);
  // A type list with null becomes nullable, a list of two real types becomes anyOf, and a constant
  // becomes an enum of one value.
  expect(rewritten[0]?.function.parameters?.['properties']).toEqual({
    const: { enum: ['a'] },
    type: { type: 'string', nullable: true },
    list: { type: 'array', items: { type: 'number', nullable: true } },
    either: { anyOf: [{ type: 'string' }, { type: 'number' }] },
  });
});
