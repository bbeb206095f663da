/*
 * Runs an OpenAIContentGenerator over real HTTP against a local server that plays a script. A test
 * hands its steps to `createGenerator`, reads streams to their end with `ask`, and then checks the
 * collected answer, the error, or the requests that the server recorded. Steps are used up in
 * order, one for each request unless `times` says otherwise, so the number and order of questions
 * in a test must fit its script. The server sits in one variable of the module, which the hook
 * after each test closes.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { ModelScript, ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, describe, expect, test } from 'vitest';
import { parseAndFormatApiError } from '../../utils/errors/apiErrorText.ts';
import { isAbortError } from '../../utils/errors/errors.ts';
import { classifyStreamError } from '../chat/streamFailures.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type {
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { getTransportCode } from '../retry/errorClassification.ts';
import { isWorthRetrying } from '../retry/retryLoop.ts';
import { OpenAIContentGenerator } from './openaiContentGenerator.ts';

/**
 * There is room for one server, so a test may call `createGenerator` only once: a second call
 * would overwrite the first server, and the hook would no longer reach it.
 */
let server: ModelServer | undefined;
afterEach(() => server?.close());

async function createGenerator(
  script: ModelScript | ModelStep[],
  config: Partial<ContentGeneratorConfig> = {},
): Promise<{ generator: OpenAIContentGenerator; server: ModelServer }> {
  server = await startModelServer(script);
  // `config` is spread last, so a test can replace any of these defaults, even `baseUrl`, as the
  // test with its own slow server does.
  const generator = new OpenAIContentGenerator(
    { authType: 'openai', model: 'm', apiKey: 'k', baseUrl: server.baseUrl, ...config },
    {
      getCliVersion: () => '1.2.3',
      getProxy: () => undefined,
      getResolvedModelConfig: () => undefined,
      getSessionId: () => 'session',
      getOutboundAllowDynamicHeaderValues: () => false,
    },
  );
  return { generator, server };
}

interface Answer {
  text: string;
  thoughts: string;
  calls: Part['functionCall'][];
  last: GenerateContentResponse | undefined;
}

/**
 * Reads one stream to its end and sorts its parts. If the stream fails, the promise rejects and
 * the text gathered so far is lost, so the tests of failures see the error alone.
 */
async function ask(
  generator: OpenAIContentGenerator,
  request: Partial<GenerateContentRequest> = {},
): Promise<Answer> {
  const answer: Answer = { text: '', thoughts: '', calls: [], last: undefined };
  const given = { model: 'm', contents: 'Hello', ...request };
  for await (const chunk of await generator.generateContentStream(given, 'p')) {
    // StreamedAnswer sets the finish reason and the usage in `end`, not in `push`, so they have to
    // be looked for in the last response.
    answer.last = chunk;
    for (const part of chunk.candidates?.[0]?.content?.parts ?? []) {
      // Calls are sorted out first because such a part carries no text: further down, the word
      // "undefined" would be added to the answer.
      if (part.functionCall) answer.calls.push(part.functionCall);
      else if (part.thought) answer.thoughts += part.text;
      else answer.text += part.text;
    }
  }
  return answer;
}

const PIXEL = { inlineData: { mimeType: 'image/png', data: 'AAAA' } };

// Characters of the emoji take four bytes each in UTF-8, so pieces of three bytes must cut them.
// Decoding has to keep the bytes of an unfinished character until the next piece comes.
test('text cut anywhere, thoughts and usage arrive whole', async () => {
  const { generator } = await createGenerator([
    {
      thoughts: ['Hm, ', 'grüß dich'],
      text: ['Hallo 👩‍👩‍👧 ', '世界'],
      splitBytes: 3,
      usage: { input: 10, output: 5, cached: 4, thoughts: 2 },
    },
  ]);
  const { text, thoughts, last } = await ask(generator);
  expect({ text, thoughts }).toEqual({ text: 'Hallo 👩‍👩‍👧 世界', thoughts: 'Hm, grüß dich' });
  expect(last?.candidates?.[0]?.finishReason).toBe('STOP');
  // The total is 10 + 5. Cached tokens and thoughts are reported beside it and not added again.
  expect(last?.usageMetadata).toEqual({
    promptTokenCount: 10,
    candidatesTokenCount: 5,
    totalTokenCount: 15,
    cachedContentTokenCount: 4,
    thoughtsTokenCount: 2,
  });
});

// Call `b` begins an object of its own while `a` is open, so the parser puts it at index 1 and
// redirects the provider's index 0 there. The third piece follows that redirection and makes `b`
// whole. A whole call takes no more text, so the fourth piece goes back to `a`.
test('two calls, interleaved under one index and with their ids only once', async () => {
  const { generator } = await createGenerator([
    {
      pieces: [
        { toolCall: { index: 0, id: 'a', name: 'read', arguments: '{"path":' } },
        { toolCall: { index: 0, id: 'b', name: 'read', arguments: '{"path":' } },
        { toolCall: { index: 0, arguments: '"b.txt"}' } },
        { toolCall: { index: 0, arguments: '"a.txt"}' } },
      ],
    },
  ]);
  expect((await ask(generator)).calls).toEqual([
    { id: 'a', name: 'read', args: { path: 'a.txt' } },
    { id: 'b', name: 'read', args: { path: 'b.txt' } },
  ]);
});

// The text stops inside a string with one brace open. `hasIncompleteToolCalls` sees that, and its
// MAX_TOKENS takes the place of the provider's "stop".
test('arguments that the output limit cut are refused, whatever reason the provider gives', async () => {
  const { generator } = await createGenerator([
    { toolCalls: [{ id: 'a', name: 'write', arguments: '{"path":"a.t' }], finishReason: 'stop' },
  ]);
  const { calls, last } = await ask(generator);
  expect(last?.candidates?.[0]?.finishReason).toBe('MAX_TOKENS');
  // The cut text is kept in the error while `args` is empty, so half a path can't be taken for a
  // whole one.
  const argsError = { reason: 'MALFORMED_JSON', text: '{"path":"a.t' };
  expect(calls).toEqual([{ id: 'a', name: 'write', args: {}, argsError }]);
});

// The missing reason must stay visible: a made-up STOP would make half an answer look like a whole
// one.
test('an answer that ends without a reason gets none', async () => {
  const { generator } = await createGenerator([{ text: 'Half', ending: 'unfinished' }]);
  const { text, last } = await ask(generator);
  expect(text).toBe('Half');
  expect(last?.candidates?.[0]?.finishReason).toBeUndefined();
});

describe('failures', () => {
  // `toMatchObject` compares just the fields named here. The first error comes after text, when
  // the HTTP status has long been sent, so its status 429 has to come from the code in the error
  // object. In the page of the proxy, runs of blanks and line breaks shrink to one blank each.
  test.each<[string, ModelStep, object]>([
    [
      'an error object inside the stream',
      { text: 'So', ending: { error: { message: 'Slow down', code: 429 } } },
      { name: 'ProviderError', message: 'Slow down', code: 429, status: 429 },
    ],
    [
      'an answer whose finish reason is a failure',
      { text: 'So', finishReason: 'error' },
      { name: 'ProviderError', status: 502 },
    ],
    [
      'a page of a proxy',
      { status: 200, body: '<html><body>Please   log in\n</body></html>' },
      {
        name: 'NonSSEResponseError',
        status: 200,
        bodyPrefix: '<html><body>Please log in </body></html>',
      },
    ],
    ['a wrong key', { status: 401, error: { message: 'Bad key' } }, { message: '401 Bad key' }],
  ])('%s', async (_name, step, error) => {
    const { generator, server } = await createGenerator([step]);
    await expect(ask(generator)).rejects.toMatchObject(error);
    // The generator reports the failure and doesn't send the request again by itself, not even
    // after a 429.
    expect(server.requests).toHaveLength(1);
  });

  test('silence ends a stream, signs of life and a slow reader do not', async () => {
    // Four waits of 100 ms make 400 ms without any text, more than the limit of 250 ms. The stream
    // survives because each comment starts the count anew.
    const waits = Array.from({ length: 4 }, () => [{ waitMs: 100 }, { comment: 'thinking' }]);
    const { generator } = await createGenerator(
      [{ pieces: [...waits.flat(), { text: 'a' }] }, { text: 'a', ending: 'silence' }],
      { streamIdleTimeoutMs: 250 },
    );
    expect((await ask(generator)).text).toBe('a');
    await expect(ask(generator)).rejects.toMatchObject({
      name: 'StreamInactivityTimeoutError',
      code: 'ETIMEDOUT',
      idleMs: 250,
      chunksReceived: 2,
    });
  });

  test('a reset connection is passed on with its code', async () => {
    const { generator } = await createGenerator([{ text: 'a', ending: 'reset' }]);
    // `catch` turns the error into a plain value. Which code it has is left open, only that there
    // is one.
    expect(getTransportCode(await ask(generator).catch(error => error))).toBeDefined();
  });
});

test('a reader who leaves, or an abort, closes the connection', async () => {
  const stop = new AbortController();
  const { generator, server } = await createGenerator([
    { text: ['a'], ending: 'silence', times: 2 },
  ]);
  const request = { model: 'm', contents: 'Hello', config: { abortSignal: stop.signal } };
  // Leaving the loop calls `return` on the iterator. The signal isn't aborted yet, so this alone
  // has to close the first connection.
  for await (const _chunk of await generator.generateContentStream(request, 'p')) break;
  await server.waitUntil(() => server.requests[0]?.closedEarlyAt);

  // Not awaited here, since the server stays silent after its text: the abort has to come while
  // this read is hanging.
  const reading = ask(generator, request);
  // Without this wait the abort could hit a request that has no answer yet, which is another case.
  await server.waitUntil(() => server.requests[1]?.answeredAt);
  const abortedAt = Date.now();
  stop.abort();
  expect(isAbortError(await reading.catch(error => error))).toBe(true);
  const closedAt = await server.waitUntil(() => server.requests[1]?.closedEarlyAt);
  // The narrow bound tells a connection closed by the abort from one that some timeout closes
  // later.
  expect(closedAt - abortedAt).toBeLessThan(100);
});

describe('what an endpoint refuses once is left out from then on', () => {
  const noImages = {
    message: 'This model does not support image input',
    type: 'invalid_request_error',
  };
  test.each<[string, ModelStep]>([
    ['with a status', { status: 400, error: noImages }],
    ['inside a stream', { text: '', ending: { error: noImages } }],
  ])('images, refused %s', async (_where, refusal) => {
    const { generator, server } = await createGenerator([refusal, { text: 'a', times: 3 }], {
      modalities: { image: true },
    });
    const contents = [{ role: 'user' as const, parts: [{ text: 'Look' }, PIXEL] }];
    // Two questions make three requests: the refused one, its repetition without the picture, and
    // the second question, which leaves the picture out from the start.
    for (let question = 0; question < 2; question++) await ask(generator, { contents });
    // The first may only have been too large.
    const other = { inlineData: { mimeType: 'image/png', data: 'BBBB' } };
    await ask(generator, { contents: [...contents, { role: 'user', parts: [other] }] });
    const sent = server.requests.map(request => request.bodyText);
    expect(sent.map(text => text.includes('AAAA'))).toEqual([true, false, false, false]);
    expect(sent[2]).toContain('Unsupported image file');
    // The refusal is remembered for the picture and not for the model, so the last request lacks
    // AAAA but still carries BBBB.
    expect(sent[3]).toContain('BBBB');
  });

  test('the thoughts of earlier answers', async () => {
    const refusal = { message: "'messages.1': property 'reasoning_content' is unsupported" };
    const { generator, server } = await createGenerator([
      { status: 400, error: refusal },
      { text: 'a', times: 2 },
    ]);
    const contents: Content[] = [
      { role: 'user', parts: [{ text: 'a' }] },
      { role: 'model', parts: [{ text: 'Hm.', thought: true }, { text: 'b' }] },
      { role: 'user', parts: [{ text: 'c' }] },
    ];
    for (let question = 0; question < 2; question++) await ask(generator, { contents });
    const sent = server.requests.map(request => request.bodyText.includes('Hm.'));
    // The thoughts go out once. The repetition and the next question are sent without them, though
    // `contents` still holds them.
    expect(sent).toEqual([true, false, false]);
  });

  test('the off switch for thinking', async () => {
    const refusal = {
      message: 'The value of the enable_thinking parameter is restricted to True.',
    };
    const { generator, server } = await createGenerator(
      [
        { status: 400, error: refusal },
        { text: 'a', times: 2 },
      ],
      { reasoning: false },
    );
    for (let question = 0; question < 2; question++) await ask(generator, { model: 'tarn-max' });
    const sent = server.requests.map(request => request.body['enable_thinking']);
    // After the refusal the field is missing altogether; it isn't turned to true.
    expect(sent).toEqual([false, undefined, undefined]);
  });
});

// The wish of a single request wins over `extra_body`, which holds for the whole generator.
test('a model that was set up to think can be asked not to', async () => {
  const { generator, server } = await createGenerator([{ text: 'a', times: 2 }], {
    extra_body: { enable_thinking: true },
  });
  await ask(generator);
  await ask(generator, { config: { thinkingConfig: { includeThoughts: false } } });
  const sent = server.requests.map(request => request.body['enable_thinking']);
  expect(sent).toEqual([true, false]);
});

test('whole answers and embeddings', async () => {
  const { generator } = await createGenerator([
    { thoughts: 'Hm', text: 'Yes', toolCalls: [{ name: 'list', arguments: '', id: null }] },
    { status: 200, body: '<html>Log in</html>' },
  ]);
  const request = { model: 'm', contents: 'Hello' };
  const { candidates } = await generator.generateContent(request, 'p');
  // The call came with the id null and empty arguments. It gets an id made from its place, and the
  // empty text counts as an object without fields.
  expect(candidates?.[0]?.content?.parts).toEqual([
    { text: 'Hm', thought: true },
    { text: 'Yes' },
    { functionCall: { id: 'call_1_0', name: 'list', args: {} } },
  ]);
  // The status is 200, so only the body shows the failure. The error has to quote the page.
  await expect(generator.generateContent(request, 'p')).rejects.toThrow('<html>Log in</html>');
  const { embeddings } = await generator.embedContent({ model: 'm', contents: ['a', 'bcd'] });
  // The first value expected for each text is its length, 1 and 3, so results in the wrong order
  // would be noticed.
  expect(embeddings.map(({ values }) => values[0])).toEqual([1, 3]);
});

test('a whole answer may take its time while the endpoint shows that it is alive', async () => {
  const slow = createServer(async (_request, response) => {
    response.writeHead(200, { 'content-type': 'application/json' });
    // Five lines at 100 ms each take 500 ms, longer than the idle limit of 300 ms, though no
    // single gap reaches it. JSON allows blanks before its first value, so the line breaks don't
    // spoil the body.
    for (let line = 0; line < 5; line++) {
      response.write('\n');
      await wait(100);
    }
    response.end(JSON.stringify({ choices: [{ message: { content: 'Yes 世' } }] }));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, and `address` knows the port only once the server is listening.
  await once(slow, 'listening');
  const { port } = slow.address() as AddressInfo;
  const baseUrl = `http://127.0.0.1:${port}`;
  const { generator } = await createGenerator([], { baseUrl, streamIdleTimeoutMs: 300 });
  const { candidates } = await generator.generateContent({ model: 'm', contents: 'Hello' }, 'p');
  expect(candidates?.[0]?.content?.parts).toEqual([{ text: 'Yes 世' }]);
  // `close` waits for connections that are still in use, so these are ended first.
  slow.closeAllConnections();
  slow.close();
});

// Listeners that finished requests left on the shared signal would pile up, and Node reports such
// a pile as a process warning.
test('one signal serves a thousand requests', async () => {
  const warnings: Error[] = [];
  const note = (warning: Error) => warnings.push(warning);
  process.on('warning', note);
  const { generator } = await createGenerator([{ text: 'a', times: 'always' }]);
  const config = { abortSignal: new AbortController().signal };
  for (let count = 0; count < 1_000; count++) await ask(generator, { config });
  process.off('warning', note);
  expect(warnings).toEqual([]);
});

// Each row is wrapped in one more array because `test.each` spreads a row into arguments; the
// fourth body is itself an array. In the last one the reason is JSON inside a string, and it has
// to win over the general message around it.
test.each([
  [{ object: 'error', message: 'maximum context length is 4096 tokens', code: 400 }],
  [{ detail: 'maximum context length is 4096 tokens' }],
  [{ error: 'maximum context length is 4096 tokens' }],
  [[{ error: { message: 'maximum context length is 4096 tokens', code: 400 } }]],
  [
    {
      error: {
        message: 'Provider returned error',
        metadata: { raw: '{"error":{"message":"maximum context length is 4096 tokens"}}' },
      },
    },
  ],
])('the reason of a refusal is found wherever an endpoint writes it: %j', async body => {
  const { generator } = await createGenerator([{ status: 400, body }]);
  const error = await ask(generator).catch(error => error);
  expect(parseAndFormatApiError(error)).toBe(
    '[API Error: maximum context length is 4096 tokens (HTTP 400)]',
  );
  expect(classifyStreamError(error).kind).toBe('context_length');
});

test('an error that an endpoint sends bare into its stream is no empty answer', async () => {
  // The event has no `choices`, so `push` would find nothing to show in it and the stream would
  // look like an empty answer.
  const event = { object: 'error', message: 'out of memory', code: 500 };
  const { generator } = await createGenerator([
    {
      status: 200,
      headers: { 'content-type': 'text/event-stream' },
      body: `data: ${JSON.stringify(event)}\n\ndata: [DONE]\n\n`,
    },
  ]);
  await expect(ask(generator)).rejects.toMatchObject({ message: 'out of memory', status: 500 });
});

test('a provider that does not begin to answer in time is worth another try', async () => {
  // The server never begins to answer, so it is `timeout` that strikes here, not the idle limit of
  // a running stream.
  const { generator } = await createGenerator([{ text: 'late', hold: 'never' }], { timeout: 200 });
  const error = await ask(generator).catch(error => error);
  expect(error.message).toContain('did not answer within 200 ms');
  expect(isWorthRetrying(error)).toBe(true);
});

test('arguments and dates in unusual forms spoil no answer', async () => {
  const call = { id: 'x', function: { name: 'read', arguments: { path: 'a' } } };
  // The arguments are an object instead of JSON text, the call has no index, and `created` is
  // larger than the 8.64e15 milliseconds that a Date can hold.
  const chunk = {
    created: 1_797_982_898_000_000_000,
    choices: [{ delta: { tool_calls: [call] }, finish_reason: 'tool_calls' }],
  };
  const headers = { 'content-type': 'text/event-stream' };
  const { generator } = await createGenerator([
    { status: 200, headers, body: `data: ${JSON.stringify(chunk)}\n\n` },
  ]);
  const { calls } = await ask(generator);
  expect(calls).toEqual([{ id: 'x', name: 'read', args: { path: 'a' } }]);
});
