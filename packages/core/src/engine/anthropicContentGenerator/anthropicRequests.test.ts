/*
 * Runs the generator against a scripted model server and checks both what it sends and what it
 * gives back. `connect` starts the server, with a proxy in front when the generator is to take it
 * for Anthropic's own endpoint, and `ask` sends one conversation and collects the streamed chunks.
 * The server answers from the listed steps and records each request, along with its reason where
 * it refused one. A refused request uses up no step, so the retry gets the answer meant for it.
 * The generator remembers what a refusal taught it, so the order of questions within a test
 * matters.
 */
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { afterEach, expect, test } from 'vitest';
import { appendAnswerPart } from '../chat/answerParts.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type {
  GenerateContentConfig,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { AnthropicContentGenerator, type AnthropicHost } from './anthropicContentGenerator.ts';

const endings: Array<() => Promise<unknown>> = [];
afterEach(async () => {
  // The splice empties the list, so the next test does not end the same things again. Reversed,
  // the proxy closes before the server it leads to.
  for (const end of endings.splice(0).reverse()) await end();
});

const MODEL = 'claude-sonnet-4-5';

/**
 * Only glm-5 gets this entry from the host below, which is why it is told to stop thinking while
 * glm-4 is sent nothing.
 */
const SWITCHED = { thinking: true, disableField: 'thinking', toggleOnly: true } as const;

/** Anthropic's own endpoint, or a gateway that speaks as it does. */
async function connect(
  steps: ModelStep[],
  { isNative = true, ...settings }: Partial<ContentGeneratorConfig> & { isNative?: boolean } = {},
): Promise<{ server: ModelServer; generator: AnthropicContentGenerator }> {
  const server = await startModelServer(steps);
  endings.push(server.close);
  // The generator decides by hostname whether an endpoint is native, so it has to be given
  // Anthropic's name. The proxy is handed the port of the local server, and the requests end up
  // there.
  const proxy = isNative ? await startConnectProxy(Number(new URL(server.url).port)) : undefined;
  if (proxy) endings.push(proxy.close);
  const host: AnthropicHost = {
    getCliVersion: () => '1.2.3',
    getProxy: () => proxy?.url,
    getSessionId: () => 'session',
    getOutboundAllowDynamicHeaderValues: () => false,
    // Has to be the beginning of a test's system prompt for that part to be marked as shared.
    getStaticSystemPrefix: () => 'You are an agent.',
    getResolvedModelConfig: (authType, id) => ({
      authType,
      id,
      name: id,
      baseUrl: server.url,
      generationConfig: {},
      capabilities: id === 'glm-5' ? { reasoning: SWITCHED } : {},
    }),
  };
  // For a gateway the server's own address is used, and no proxy is reported.
  const baseUrl = isNative ? 'http://api.anthropic.com' : server.url;
  const generator = new AnthropicContentGenerator(
    { authType: 'anthropic', model: MODEL, apiKey: 'test-key', baseUrl, ...settings },
    host,
  );
  return { server, generator };
}

const user = (...parts: Part[]): Content => ({ role: 'user', parts });
const model = (...parts: Part[]): Content => ({ role: 'model', parts });
const call = (id: string, name = 'read_file'): Part => ({ functionCall: { id, name, args: {} } });
const result = (id: string, name = 'read_file'): Part => ({
  functionResponse: { id, name, response: { output: 'done' } },
});

async function ask(
  generator: AnthropicContentGenerator,
  contents: Content[],
  config?: GenerateContentConfig,
): Promise<GenerateContentResponse[]> {
  const chunks: GenerateContentResponse[] = [];
  const request = { model: MODEL, contents, config };
  for await (const chunk of await generator.generateContentStream(request)) chunks.push(chunk);
  return chunks;
}

const partsOf = (chunks: GenerateContentResponse[]) =>
  chunks.flatMap(({ candidates }) => candidates?.[0]?.content?.parts ?? []);

/** A conversation of another provider, cut off in the middle of its calls. */
const FOREIGN_HISTORY: Content[] = [
  user({ text: 'look' }),
  model({ text: 'Hm.', thought: true }, call('functions.read:0'), call('b'), call('c')),
  user(result('functions.read:0'), result('b')),
  user({ text: 'go on' }),
  model({ text: 'I think', thought: true }, { text: ' ' }, call('b')),
  user(result('b'), { text: 'and now?' }),
];

test.each([true, false])(
  'goes on with a conversation of another provider, at the native endpoint: %s',
  async isNative => {
    const steps = [{ text: 'Fine.' }, { text: 'Still.' }];
    // An empty reasoning object switches thinking on with the default effort; leaving it out would
    // not ask for thinking at all.
    const { server, generator } = await connect(steps, { isNative, reasoning: {} });
    expect(partsOf(await ask(generator, FOREIGN_HISTORY))).toEqual([{ text: 'Fine.' }]);
    // A gateway that checks signatures is known after its first refusal.
    expect(server.requests.map(it => Boolean(it.refusal))).toEqual(
      isNative ? [false] : [true, false],
    );
    await ask(generator, FOREIGN_HISTORY);
    // The last two requests are the accepted ones of both questions. At the gateway this skips the
    // refused first attempt.
    const [first, second] = server.requests.slice(-2);
    // The repaired history has to come out the same each time, replaced call ids included, or the
    // provider could not reuse the beginning it has cached.
    expect(second?.bodyText).toBe(first?.bodyText);
    expect(first?.bodyText).toContain('No result: the call was interrupted.');
    // The last turn is at its tool calls, but its thought has no signature and cannot open it. So
    // the turn is finished without thinking, although reasoning is configured.
    expect(first?.body['thinking']).toBeUndefined();
  },
);

// The three calls cover arguments that come in fragments of three characters, arguments that are
// empty, and arguments cut off in the middle of the JSON.
test('thoughts go back as they came, and calls only when they are whole', async () => {
  const { server, generator } = await connect(
    [
      {
        thoughts: ['Let me ', 'see.'],
        text: ['One ', 'moment.'],
        toolCalls: [
          { name: 'read_file', arguments: { path: 'a' }, fragmentLength: 3, id: 'x' },
          { name: 'list', arguments: '', id: 'y' },
          { name: 'write', arguments: '{"path": "a', id: 'z' },
        ],
        usage: { input: 1000, output: 20, cached: 800 },
      },
      { text: 'Done.' },
    ],
    { reasoning: { effort: 'low' } },
  );
  const chunks = await ask(generator, [user({ text: 'hi' })]);
  const parts = partsOf(chunks);
  // Text is passed on piece by piece, while a signature comes once its block is whole, as a
  // thought with empty text. Empty arguments become {}, and broken ones also give {} but with
  // argsError, so that the call is not lost.
  expect(parts).toEqual([
    { text: 'Let me ', thought: true },
    { text: 'see.', thought: true },
    { text: '', thought: true, thoughtSignature: expect.any(String) },
    { text: 'One ' },
    { text: 'moment.' },
    { functionCall: { id: 'x', name: 'read_file', args: { path: 'a' } } },
    { functionCall: { id: 'y', name: 'list', args: {} } },
    { functionCall: { id: 'z', name: 'write', args: {}, argsError: expect.anything() } },
  ]);
  // The 800 cached tokens are part of the 1000, so the total is 1000 + 20 = 1020.
  expect(chunks.at(-1)).toMatchObject({
    candidates: [{ finishReason: 'STOP' }],
    usageMetadata: { promptTokenCount: 1000, cachedContentTokenCount: 800, totalTokenCount: 1020 },
  });

  const [signature] = parts.flatMap(part => part.thoughtSignature ?? []);
  // The pieces are joined by hand, as a signature belongs to the whole text of its thought.
  const thought = { text: 'Let me see.', thought: true, thoughtSignature: signature };
  const history = [
    user({ text: 'hi' }),
    model(thought, { text: 'One moment.' }, call('x'), call('y', 'list'), call('z', 'write')),
    user(result('x'), result('y', 'list'), result('z', 'write')),
  ];
  expect(partsOf(await ask(generator, history))).toEqual([{ text: 'Done.' }]);
  // Low effort wants 2048 tokens, which fit under the output limit with enough left for the
  // answer. The field would be missing if the signed thought had been lost on the way, because the
  // turn could then not go on thinking.
  expect(server.requests[1]?.body['thinking']).toEqual({ type: 'enabled', budget_tokens: 2048 });
});

test('what the last request has marked is marked again', async () => {
  const { server, generator } = await connect([{ text: 'a' }, { text: 'b' }]);
  // Twelve calls and twelve results put 24 blocks between the old mark and the new one. A provider
  // looks back only a limited number of blocks from a mark, so the old place needs its own again.
  const ids = Array.from({ length: 12 }, (_, at) => `c${at}`);
  const history = [user({ text: 'look' }), model(...ids.map(id => call(id)))];
  await ask(generator, [user({ text: 'look' })]);
  await ask(generator, [...history, user(...ids.map(id => result(id)))]);
  const marked = server.requests.map(({ body }) =>
    body.messages?.map(({ content }) => JSON.stringify(content).includes('cache_control')),
  );
  // The first message was the end of the first request. In the second it keeps its mark, and the
  // new last message gets another.
  expect(marked).toEqual([[true], [true, false, true]]);
});

// The turn is at a tool call without any thought before it, which adaptive models may still
// continue with thinking. Undefined reasoning sends no field, whereas false sends `disabled` only
// to models that have to be told. Both adaptive rows use the native endpoint, so the summarized
// display depends on the model alone.
test.each([
  ['claude-opus-5-6', {}, { type: 'adaptive', display: 'summarized' }],
  ['claude-opus-5-6', undefined, undefined],
  ['claude-opus-5-6', false, { type: 'disabled' }],
  ['claude-fable-5-2', false, undefined],
  ['claude-opus-4-8', false, undefined],
  ['glm-5', false, { type: 'disabled' }],
  ['glm-4', false, undefined],
  ['claude-sonnet-4-6', {}, { type: 'adaptive' }],
] as const)('%s takes reasoning %j in the middle of a turn', async (id, reasoning, thinking) => {
  const { server, generator } = await connect([{ text: 'Fine.' }], { reasoning, model: id });
  const contents = [user({ text: 'look' }), model(call('a')), user(result('a'))];
  // Sampling values do not go together with thinking; buildAnthropicSettings removes this one
  // where thinking is sent or the model decides for itself.
  const config = { temperature: 0 };
  const { candidates } = await generator.generateContent({ model: id, contents, config });
  expect(candidates?.[0]?.content?.parts).toEqual([{ text: 'Fine.' }]);
  expect(server.requests[0]?.body['thinking']).toEqual(thinking);
});

test('thoughts that another endpoint has signed are left out once they were refused', async () => {
  const { server, generator } = await connect([{ text: 'a' }, { text: 'b' }], { reasoning: {} });
  const thought = { text: 'Hm.', thought: true, thoughtSignature: 'foreign' };
  const history = [user({ text: 'a' }), model(thought, { text: 'b' }), user({ text: 'c' })];
  await ask(generator, history);
  await ask(generator, history);
  // The first question takes two requests, the refused one and its retry. The second leaves the
  // foreign thought out from the start and passes at once.
  expect(server.requests.map(it => Boolean(it.refusal))).toEqual([true, false, false]);
});

// The hidden piece lies between a text and another thought, so any reordering or merging across it
// would change the answer that the server compares.
test('thoughts between the texts of an answer keep their places, hidden ones too', async () => {
  const pieces = [
    { thought: 'First.' },
    { text: 'Looking.' },
    { thought: '', isHidden: true },
    { thought: 'Then.' },
    { toolCall: { index: 0, id: 'x', name: 'read_file', arguments: '{}' } },
  ];
  const { server, generator } = await connect([{ pieces }, { text: 'a' }, { text: 'b' }], {
    reasoning: {},
  });
  const parts: Part[] = [];
  // The parts are gathered by appendAnswerPart, so the test also covers the joining of streamed
  // pieces into a history.
  for (const part of partsOf(await ask(generator, [user({ text: 'hi' })]))) {
    appendAnswerPart(parts, part);
  }
  // A summary is acknowledged right before the answer that stays word for word.
  const summary = [user({ text: 'Summary' }), model({ text: 'Got it.' })];
  await ask(generator, [...summary, model(...parts), user(result('x'))]);
  // Moving the answer behind a summary is allowed, because its own blocks are unchanged.
  expect(server.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([]);

  // Here a text is put in front within the same answer, which alters the turn that its signatures
  // belong to.
  const changed = [user({ text: 'hi' }), model({ text: 'Well.' }, ...parts), user(result('x'))];
  await ask(generator, changed);
  expect(server.requests[2]?.refusal).toContain('cannot be modified');
  // The word must be absent altogether: the retry drops plain and redacted thoughts, and with them
  // the thinking setting, as the turn no longer begins with a thought.
  expect(server.requests[3]?.bodyText).not.toContain('thinking');
});

// A stream that merely breaks off ends quietly, while an error event makes the reading throw. In
// both cases the missing finish reason is how a caller can tell half an answer from a whole one.
test.each([
  ['unfinished', undefined],
  [{ error: { type: 'overloaded_error', message: 'Overloaded' } }, 'Overloaded'],
  [
    {
      error: {
        type: 'api_error',
        message: 'Streaming error: 404: Rate limit exceeded on Anthropic API.',
      },
    },
    'Rate limit',
  ],
] as const)('an answer that ends with %j has no finish reason', async (ending, message) => {
  const { generator } = await connect([{ text: 'Half', ending }]);
  // The chunks are kept outside the reading function, as `ask` would lose those that came before
  // an error.
  const chunks: GenerateContentResponse[] = [];
  const read = async () => {
    const request = { model: MODEL, contents: 'hi' };
    for await (const chunk of await generator.generateContentStream(request)) chunks.push(chunk);
  };
  if (message) await expect(read()).rejects.toThrow(message);
  else await read();
  expect(partsOf(chunks)).toEqual([{ text: 'Half' }]);
  expect(chunks.some(({ candidates }) => candidates?.[0]?.finishReason)).toBe(false);
});

// The configured header has odd case, blanks, an empty entry and a flag that the generator adds
// itself. It must go out merged, with the flag there once.
test('the beginning that all sessions share is marked, and the flag for it sent', async () => {
  const { server, generator } = await connect([{ text: 'a' }, { text: 'b' }], {
    customHeaders: {
      'Anthropic-Beta': ' one, prompt-caching-scope-2026-01-05 ,',
      'user-agent': 'me',
    },
  });
  const tools = [{ functionDeclarations: [{ name: 'a' }, { name: 'b' }] }];
  const systemInstruction = [{ text: 'You are an agent.' }, { text: 'Today is Monday.' }];
  const contents = [user({ text: 'hi' })];
  // Both sampling values are given, but only temperature is taken when the two compete.
  await ask(generator, contents, { systemInstruction, tools, temperature: 0.5, topP: 0.9 });
  const whole = await generator.generateContent({
    model: MODEL,
    contents,
    config: { systemInstruction: 'Another one.' },
  });
  expect(partsOf([whole])).toEqual([{ text: 'b' }]);

  const [first, second] = server.requests;
  // No limit is configured, so the default applies, which is capped at 32,000. The system prompt
  // is split after the static prefix: that part is shared globally, and the rest, which may differ
  // by session, gets an ordinary mark.
  expect(first?.body).toMatchObject({
    max_tokens: 32_000,
    temperature: 0.5,
    system: [
      { text: 'You are an agent.', cache_control: { scope: 'global' } },
      { text: '\nToday is Monday.', cache_control: { type: 'ephemeral' } },
    ],
    tools: [{ name: 'a' }, { name: 'b' }],
  });
  expect(first?.headers).toMatchObject({
    'anthropic-beta': 'one,prompt-caching-scope-2026-01-05',
    'user-agent': 'me',
  });
  // This system prompt does not begin with the static prefix, so nothing in it may be shared.
  expect(second?.bodyText).not.toContain('global');
});

test('other endpoints get a bearer token and no shared scope', async () => {
  const { server, generator } = await connect([{ text: 'a' }], { isNative: false });
  // The prompt does begin with the static prefix, so it is the endpoint alone that prevents the
  // shared scope.
  await ask(generator, [user({ text: 'hi' })], { systemInstruction: 'You are an agent. Hi.' });
  const [request] = server.requests;
  expect(request?.headers).toMatchObject({
    authorization: 'Bearer test-key',
    'user-agent': 'claude-cli/1.2.3 (external, cli)',
    'x-app': 'cli',
  });
  expect(request?.headers).not.toHaveProperty('x-api-key');
  expect(request?.headers).not.toHaveProperty('anthropic-beta');
  expect(request?.bodyText).not.toContain('global');
});

test('a history with calls names their tools, also where none are offered', async () => {
  const { server, generator } = await connect([{ text: 'Summary.' }]);
  const history = [
    user({ text: 'look' }),
    model(call('a'), call('b')),
    user(result('a'), result('b')),
  ];
  await ask(generator, [...history, user({ text: 'Sum it up.' })]);
  // The protocol wants tools declared when the history contains calls. The name is taken from the
  // calls, once although it was called twice, with the least schema that is valid.
  expect(server.requests[0]?.body.tools).toEqual([
    { name: 'read_file', input_schema: { type: 'object' } },
  ]);
});
