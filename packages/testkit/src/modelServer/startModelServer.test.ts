/*
 * Starts a model server for each test, speaks to it over HTTP in three protocols, and compares the
 * responses with the script and with what the server recorded. Builders make the messages of each
 * protocol, so that a row in a table shows little more than the order of calls and results. The
 * server is kept in one shared variable: a test has to call start before it asks for anything, and
 * the server is closed after each test.
 */
import { afterEach, expect, test } from 'vitest';
import type { ModelScript, ModelStep } from './scriptTypes.ts';
import { type ModelServer, startModelServer } from './startModelServer.ts';

/**
 * One variable is enough because the tests of this file run one after the other.
 */
let model: ModelServer;
afterEach(() => model.close());

const user = { role: 'user', content: 'hi' };
/**
 * Complete but for the id, with arguments that are valid JSON, so that a refusal can only come
 * from the order or the ids.
 */
const call = (id: string) => ({
  id,
  type: 'function',
  function: { name: 'read', arguments: '{}' },
});
/**
 * The null content is allowed because of the calls beside it.
 */
const calls = (...ids: string[]) => ({
  role: 'assistant',
  content: null,
  tool_calls: ids.map(call),
});
const result = (id: string) => ({ role: 'tool', tool_call_id: id, content: 'done' });

test.each([
  [
    'a call without its answer',
    [user, calls('a', 'b'), result('a'), user],
    'did not have response messages: b',
  ],
  ['a call answered twice', [user, calls('a'), result('a'), result('a')], 'Duplicate value'],
  ['an answer in the wrong place', [user, calls('a'), user, result('a')], 'did not have response'],
  [
    'an answer nobody asked for',
    [user, result('a')],
    "messages with role 'tool' must be a response",
  ],
  ['half a character', [{ ...user, content: 'cut \ud83d' }], 'could not parse'],
  ['an empty assistant message', [user, { role: 'assistant', content: '' }], 'non-empty'],
  ['a sound history', [user, calls('a', 'b'), result('b'), result('a')], undefined],
])('chat completions: %s', async (_, messages, refusal) => {
  await start([{ text: 'fine' }]);
  const response = await chat({ messages });
  expect(response.status).toBe(refusal ? 400 : 200);
  expect(await response.text()).toContain(refusal ?? 'fine');
  // A refused request must not use up a step, so the only one is still there after a refusal and
  // gone after an answer.
  expect(model.unansweredSteps).toHaveLength(refusal ? 1 : 0);
});

/**
 * In this protocol calls and results are blocks inside the content, and the results come in a user
 * message.
 */
const use = (...ids: string[]) => ({
  role: 'assistant',
  content: ids.map(id => ({ type: 'tool_use', id, name: 'read', input: {} })),
});
const answers = (...ids: string[]) => ({
  role: 'user',
  content: ids.map(id => ({ type: 'tool_result', tool_use_id: id, content: 'done' })),
});

// Where c is the unexpected result, a is answered properly, so nothing else can cause the refusal.
// The signature "y" cannot be a real one, as sign() gives 44 characters.
test.each([
  ['a tool use without its result', [user, use('a', 'b'), answers('a')], 'immediately after: b'],
  ['a result nobody asked for', [user, use('a'), answers('a', 'c')], 'unexpected `tool_use_id`'],
  ['two user turns in a row', [user, user], 'roles must alternate'],
  [
    'a thought that was changed',
    [
      user,
      { role: 'assistant', content: [{ type: 'thinking', thinking: 'x', signature: 'y' }] },
      user,
    ],
    'Invalid `signature`',
  ],
  ['a sound history', [user, use('a', 'b'), answers('a', 'b')], undefined],
])('messages: %s', async (_, messages, refusal) => {
  await start([{ text: 'fine' }]);
  const response = await fetch(`${model.url}/v1/messages`, {
    method: 'POST',
    headers: { 'x-api-key': 'k', 'anthropic-version': '2023-06-01' },
    body: JSON.stringify({ model: 'm', max_tokens: 100, messages }),
  });
  expect(response.status).toBe(refusal ? 400 : 200);
  expect(await response.text()).toContain(refusal ?? 'fine');
});

const parts = (role: string, ...list: object[]) => ({ role, parts: list });
const question = parts('user', { text: 'hi' });
const functionCall = { name: 'read', args: {} };

test.each([
  ['a call without its response', [question, parts('model', { functionCall }), question]],
  [
    'a signature that was changed',
    [question, parts('model', { functionCall, thoughtSignature: 'x' })],
  ],
  ['a content without parts', [parts('user')]],
])('Vururi refuses %s', async (_, contents) => {
  await start([]);
  expect((await askVururi('generateContent', contents)).status).toBe(400);
  // A script without steps ends in status 400 as well, so the status alone would prove nothing.
  // The recorded refusal has to be about the request itself.
  expect(model.requests[0]?.refusal).not.toContain('no step left');
});

test.each(['generateContent', 'generateContentStream'])('Vururi answers to %s', async operation => {
  const isStream = operation.endsWith('Stream');
  // The first step would fit any request. The second one must win because its conditions fit,
  // which also shows that stream and tools are read correctly from the request.
  await start([
    { text: 'wrong' },
    {
      when: { stream: isStream, tools: false },
      text: ['fi', 'ne'],
      toolCalls: [{ name: 'read', arguments: { path: 'x' }, fragmentLength: 2 }],
    },
  ]);
  const text = await (await askVururi(operation, [question])).text();
  // A stream is cut at its blank lines and freed of "data: "; a whole answer becomes a list of
  // one. The checks below then fit both.
  const chunks: VururiChunk[] = isStream
    ? text
        .trim()
        .split('\n\n')
        .map(event => JSON.parse(event.slice('data: '.length)))
    : [JSON.parse(text)];
  const candidates = chunks.flatMap(chunk => chunk.candidates);
  const received = candidates.flatMap(({ content }) => content.parts);
  expect(received.map(part => part.text ?? '').join('')).toBe('fine');
  // The script cuts the arguments into fragments of 2 characters, yet here they must arrive as one
  // call with an object.
  const call = received.at(-1);
  expect(call).toMatchObject({ functionCall: { name: 'read', args: { path: 'x' } } });
  expect(candidates.at(-1)?.finishReason).toBe('STOP');

  // What the server signed it takes back.
  const response = { functionResponse: { name: 'read', response: { output: 'text' } } };
  // Sends the call back just as it came, with anything the server attached to it. The step with
  // conditions is used up by now, so the first step answers, and only the status matters.
  const contents = [question, parts('model', call!), parts('user', response)];
  expect((await askVururi(operation, contents)).status).toBe(200);
});

// Slices of 3 bytes cannot hold the fish, which has 4, so a cut is sure to go through it, and the
// texts must still come out whole.
test('streams pieces, fragments and usage as they are scripted', async () => {
  await start([
    {
      thoughts: 'hm',
      text: ['a 🐟', ' b'],
      toolCalls: [
        { name: 'read', arguments: { path: 'x' }, fragmentLength: 5, index: 3, id: null },
      ],
      usage: { input: 7, output: 2 },
      splitBytes: 3,
    },
  ]);
  const events = await readEvents(
    await chat({ stream: true, stream_options: { include_usage: true } }),
  );
  const deltas = events.flatMap(({ choices }) => choices).map(({ delta }) => delta);
  // The delta at position 0 comes before the scripted pieces and is not compared.
  expect(deltas.slice(1, 4)).toEqual([
    { reasoning_content: 'hm' },
    { content: 'a 🐟' },
    { content: ' b' },
  ]);
  const fragments = deltas.flatMap(({ tool_calls = [] }) => tool_calls);
  // The arguments have 12 characters and are cut into 5, 5 and 2. The scripted index 3 is kept,
  // and an id of null means that none is sent.
  expect(fragments[0]).toEqual({ index: 3, function: { name: 'read', arguments: '{"pat' } });
  expect(fragments.map(fragment => fragment.function.arguments).join('')).toBe('{"path":"x"}');
  // Usage has a last chunk of its own without choices, with 7 + 2 = 9 tokens, so the finish reason
  // is in the chunk before it.
  expect(events.at(-1)).toMatchObject({ choices: [], usage: { total_tokens: 9 } });
  expect(events.at(-2)!.choices[0]).toMatchObject({ finish_reason: 'tool_calls' });
});

test('a scripted failure waits for the request it is meant for', async () => {
  await start([
    { when: { tools: false }, status: 500 },
    { when: { path: '/models' }, status: 503 },
  ]);
  const headers = { authorization: 'Bearer k' };
  const list = async () => (await fetch(`${model.baseUrl}/models`, { headers })).status;
  // The requests run from left to right. The first list gets the 503 although that step is second
  // in the script, the next list finds no step for it and is an ordinary one, and the 500 has
  // waited for the chat.
  expect([await list(), await list(), (await chat({})).status]).toEqual([503, 200, 500]);
});

test('side requests leave the main script alone, and its end is a refusal', async () => {
  await start([
    { text: 'first' },
    { when: { system: '/title/i' }, times: 'always', text: 'A title' },
  ]);
  const title = { messages: [{ role: 'system', content: 'Make a Title' }, user] };
  expect(await (await chat(title)).text()).toContain('A title');
  expect(await (await chat({})).text()).toContain('first');
  // The title step is there for good but does not fit, and "first" is spent. With the title
  // request counted, this is the request at index 2.
  expect((await chat({})).status).toBe(400);
  expect(model.requests[2]?.refusal).toContain('no step left');
});

test('a broken connection, a held answer and a client that leaves', async () => {
  await start([
    { ending: 'reset' },
    { text: 'half', ending: 'close' },
    { pieces: [{ text: 'one' }, { hold: 'rest' }, { text: 'two' }] },
    { text: 'last', ending: 'silence' },
  ]);
  // Without any piece the reset comes before the headers, so fetch itself fails. After "half" the
  // headers are out, so fetch succeeds and reading the text fails.
  await expect(chat({ stream: true })).rejects.toThrow();
  await expect((await chat({ stream: true })).text()).rejects.toThrow();

  // Resolves with the headers, before the answer is complete. Reading the text ahead of the
  // release would wait for something that comes after it.
  const held = await chat({ stream: true });
  model.release('rest');
  expect(await held.text()).toContain('two');

  const client = new AbortController();
  await chat({ stream: true }, client.signal);
  expect(model.requests[3]?.closedEarlyAt).toBeUndefined();
  client.abort();
  // The server hears of the abort a little later, so the test waits for the mark instead of
  // looking at once.
  expect(await model.waitUntil(() => model.requests[3]?.closedEarlyAt)).toBeGreaterThan(0);
  // Connections that the script broke do not count as closed by the client; only the request that
  // was aborted has the mark.
  expect(model.requests.map(({ closedEarlyAt }) => closedEarlyAt !== undefined)).toEqual([
    false,
    false,
    false,
    true,
  ]);
});

async function start(script: ModelScript | ModelStep[]) {
  model = await startModelServer(script);
}

/**
 * The given body is spread last, so a test can replace the model or the messages; an empty object
 * sends one plain user message.
 */
function chat(body: object, signal?: AbortSignal): Promise<Response> {
  return fetch(`${model.baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${model.env.OPENAI_API_KEY}` },
    body: JSON.stringify({ model: 'test-model', messages: [user], ...body }),
    signal: signal ?? null,
  });
}

function askVururi(operation: string, contents: object[]): Promise<Response> {
  return fetch(`${model.vururiEnv.TARN_VURURI_BASE_URL}/v1/${operation}`, {
    method: 'POST',
    headers: { 'x-api-key': model.vururiEnv.VURURI_API_KEY },
    body: JSON.stringify({ model: 'test-model', contents }),
  });
}

interface VururiChunk {
  candidates: { content: { parts: { text?: string }[] }; finishReason?: string }[];
}

interface ChunkDelta {
  content?: string;
  tool_calls?: { function: { arguments: string } }[];
}

/**
 * The text ends with a separator, which leaves an empty piece behind. Without the filter pop()
 * would take that one and not the end mark. Each event then loses the 6 characters of "data: ".
 */
async function readEvents(response: Response) {
  const events = (await response.text()).split('\n\n').filter(Boolean);
  expect(events.pop()).toBe('data: [DONE]');
  return events.map((event): { choices: { delta: ChunkDelta }[] } => JSON.parse(event.slice(6)));
}
