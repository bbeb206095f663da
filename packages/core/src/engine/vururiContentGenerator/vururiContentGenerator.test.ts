/*
 * Runs the content generator against a scripted model server and checks both ends: the answers
 * that come back, and the bodies and headers that the server has recorded. Most tests begin with
 * connect, which starts the server with its steps and builds the generator through
 * buildVururiClientOptions, so the client options are tested along the way. The server sits in a
 * module variable, where the tests read its requests and afterEach closes it. The last two tests
 * need no server: one watches a stream being closed, the other asks for a token without an
 * account.
 */
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, expect, test, vi } from 'vitest';
import type { Content } from '../content/contentTypes.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { createApplicationTokenSource } from './applicationCredentials.ts';
import { buildVururiClientOptions } from './clientOptions.ts';
import { LlmContentGenerator, observeLlmStream } from './vururiContentGenerator.ts';

let server: ModelServer;
afterEach(async () => {
  vi.unstubAllEnvs();
  // A test that starts no server may run alone, and then the variable is still unset.
  await server?.close();
});

/**
 * The settings are spread last, so a test can replace the key or the base URL as well as add to
 * them.
 */
async function connect(
  steps: ModelStep[],
  settings: Partial<ContentGeneratorConfig> = {},
): Promise<LlmContentGenerator> {
  server = await startModelServer(steps);
  const config: ContentGeneratorConfig = {
    authType: 'vururi',
    apiKey: 'test-key',
    baseUrl: server.url,
    ...settings,
  };
  // One object plays two parts: it gives the version and the proxy to the client options, and the
  // session id to the generator's headers.
  const host = {
    getCliVersion: () => '1.2.3',
    getProxy: () => undefined,
    getSessionId: () => 'session-1',
    getOutboundAllowDynamicHeaderValues: () => true,
  };
  return new LlmContentGenerator(buildVururiClientOptions(config, host), config, host);
}

test('a signature of another provider is left out once it was refused', async () => {
  const generator = await connect([{ text: 'a' }, { text: 'b' }]);
  const parts = [
    { text: 'Hm.', thought: true, thoughtSignature: 'foreign' },
    { thought: true, hiddenThought: 'foreign' },
    { text: 'Yes.' },
  ];
  const contents: Content[] = [
    { role: 'user', parts: [{ text: 'a' }] },
    { role: 'model', parts },
    { role: 'user', parts: [{ text: 'b' }] },
  ];
  await generator.generateContent({ model: 'm', contents });
  await generator.generateContent({ model: 'm', contents });
  // Two calls make three requests. The first is refused for the signature "foreign" and repeated
  // without it; the second call leaves it out from the start, because the generator remembers it.
  expect(server.requests.map(({ refusal }) => Boolean(refusal))).toEqual([true, false, false]);
  // Only the signature goes, while the text of the thought stays in the history.
  expect(server.requests[2]?.bodyText).toContain('Hm.');
});

test('records travel as they are, but for names and recordings of tools', async () => {
  const call = { name: 'read', arguments: { a: 1 }, id: 'x' };
  const steps = [{ thoughts: 'Hm.', text: 'Hi', toolCalls: [call] }, { text: 'Done.' }];
  const generator = await connect(steps, {
    reasoning: { effort: 'max' },
    customHeaders: { 'x-session': '${session_id}', 'X-Own': 'a' },
  });
  const model = 'm';
  const parts = [];
  let finishReason: string | undefined;
  for await (const { candidates } of await generator.generateContentStream({
    model,
    contents: 'hi',
  })) {
    parts.push(...(candidates?.[0]?.content?.parts ?? []));
    // Each chunk overwrites the reason, so the one of the last chunk is compared below.
    finishReason = candidates?.[0]?.finishReason;
  }
  expect(parts).toEqual([
    { text: 'Hm.', thought: true },
    { text: 'Hi' },
    {
      functionCall: { id: 'x', name: 'read', args: { a: 1 } },
      thoughtSignature: expect.any(String),
    },
  ]);
  expect(finishReason).toBe('STOP');

  // The same recording is sent twice, once by the user and once inside a tool's response, because
  // the two places are treated differently.
  const recording = { mimeType: 'audio/wav', data: 'AAAA', displayName: 'clip.wav' };
  const contents: Content[] = [
    { role: 'user', parts: [{ inlineData: recording }] },
    { role: 'model', parts },
    {
      role: 'user',
      parts: [
        {
          functionResponse: {
            id: 'x',
            name: 'read',
            response: { output: 'ok' },
            parts: [{ inlineData: recording }],
          },
        },
      ],
    },
  ];
  // The wish of the single request has to beat the configured effort.
  const thinkingConfig = { includeThoughts: false };
  const whole = await generator.generateContent({ model, contents, config: { thinkingConfig } });
  expect(whole.candidates?.[0]?.content?.parts).toEqual([{ text: 'Done.' }]);

  const [first, second] = server.requests;
  // The effort "max" goes out as "HIGH". As toEqual allows no further members, this also shows
  // that the custom headers did not slip into the body.
  expect(first?.body['config']).toEqual({
    thinkingConfig: { includeThoughts: true, thinkingLevel: 'HIGH' },
  });
  // The placeholder was filled from getSessionId, and "X-Own" is found in lower case, as Node
  // lists received headers.
  expect(first?.headers).toMatchObject({
    'x-api-key': 'test-key',
    'x-session': 'session-1',
    'x-own': 'a',
  });
  expect(second?.body['config']).toMatchObject({ thinkingConfig: { includeThoughts: false } });
  // From the tool the recording becomes a sentence that keeps the file name; from the user it
  // travels as data and loses only its display name.
  expect(second?.bodyText).toContain('Unsupported media type for Vururi: audio/wav (clip.wav).');
  expect(second?.bodyText).toContain('{"inlineData":{"mimeType":"audio/wav","data":"AAAA"}}');
});

test('a call that could not be run does not spoil the requests after it', async () => {
  const generator = await connect([{ text: 'Fine.' }]);
  // The engine notes argsError and wasOutputTruncated on a call itself. They stay in the history
  // and must be stripped from each request that carries it.
  const argsError = { reason: 'MALFORMED_JSON', text: '{"a' };
  const functionCall = { id: 'x', name: 'read', args: {}, argsError, wasOutputTruncated: true };
  const functionResponse = { id: 'x', name: 'read', response: { error: 'not run' } };
  const contents: Content[] = [
    { role: 'user', parts: [{ text: 'hi' }] },
    { role: 'model', parts: [{ functionCall }] },
    { role: 'user', parts: [{ functionResponse }] },
  ];
  const { candidates } = await generator.generateContent({ model: 'm', contents });
  expect(candidates?.[0]?.content?.parts).toEqual([{ text: 'Fine.' }]);
});

// The configured temperature 0.2 beats the 1 of the request. For the output the smaller limit
// counts: 900 where the request names none, 50 where it asks for 50.
test('configured sampling values count, up to the limit of a small request', async () => {
  const samplingParams = { temperature: 0.2, top_p: 0.9, max_tokens: 900 };
  const generator = await connect([{ text: 'a', times: 2 }], { samplingParams });
  await generator.generateContent({ model: 'm', contents: 'hi', config: { temperature: 1 } });
  await generator.generateContent({ model: 'm', contents: 'hi', config: { maxOutputTokens: 50 } });
  const sent = server.requests.map(({ body }) => body['config']);
  expect(sent).toEqual([
    { temperature: 0.2, topP: 0.9, maxOutputTokens: 900 },
    { temperature: 0.2, topP: 0.9, maxOutputTokens: 50 },
  ]);
});

test('a refusal keeps its status and its headers, and texts are embedded one by one', async () => {
  const generator = await connect([
    { status: 429, headers: { 'retry-after': '7' }, error: { message: 'Too fast' } },
  ]);
  // The catch turns the rejection into a value, so that status, message and headers can be checked
  // on one error.
  const error = await generator.generateContent({ model: 'm', contents: 'hi' }).catch(it => it);
  expect(error).toMatchObject({ status: 429, message: expect.stringContaining('Too fast') });
  expect(error.headers.get('retry-after')).toBe('7');
  const { embeddings } = await generator.embedContent({ model: 'm', contents: ['a', 'bcd'] });
  // The first values equal the lengths of "a" and "bcd", so each text got its own vector and the
  // order was kept.
  expect(embeddings.map(({ values }) => values[0])).toEqual([1, 3]);
});

test('whoever stops reading closes the stream', async () => {
  let isClosed = false;
  const source = (async function* () {
    try {
      yield {};
      yield {};
    } finally {
      isClosed = true;
    }
  })();
  // The break calls return on the wrapper, which has to pass it on; otherwise the finally of the
  // source would not run and isClosed would stay false.
  for await (const _ of observeLlmStream(source, undefined)) break;
  expect(isClosed).toBe(true);
});

test('a machine without a cloud account says how to get one', async () => {
  // Together the stubs hide any account of the machine that runs the test: no metadata server is
  // looked for, no key file is named, and the home folders hold no stored login.
  vi.stubEnv('METADATA_SERVER_DETECTION', 'none');
  vi.stubEnv('GOOGLE_APPLICATION_CREDENTIALS', undefined);
  for (const home of ['HOME', 'APPDATA']) vi.stubEnv(home, '/nowhere');
  await expect(createApplicationTokenSource()()).rejects.toThrow('gcloud auth');
});
