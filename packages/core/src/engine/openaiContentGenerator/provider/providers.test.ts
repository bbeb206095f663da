/*
 * Checks provider selection and the requests and headers that come out of it, mostly through
 * `selectProvider` and a stub host, so that choice and adaptation are tested together. Most cases
 * pass a configuration and a partial request to `build` and compare what is left of the body. The
 * knob cleaning and the request timeout are called directly. Nothing is sent over the network.
 */
import { expect, test } from 'vitest';
import type { ContentGeneratorConfig } from '../../contentGenerator/contentGeneratorConfig.ts';
import { resolveRequestTimeout } from '../../transport/requestTimeout.ts';
import type { WireRequest } from '../wireTypes.ts';
import type { ProviderHost } from './defaultProvider.ts';
import { withoutNullishThinkingKnobs } from './lumeriProvider.ts';
import { selectProvider } from './selectProvider.ts';

const host: ProviderHost = {
  // Without a version the user agent says 'unknown', which the last test expects.
  getCliVersion: () => undefined,
  getProxy: () => undefined,
  getResolvedModelConfig: () => undefined,
  getSessionId: () => 'session',
  getOutboundAllowDynamicHeaderValues: () => false,
};

/**
 * Builds a request with the provider that the configuration selects. The model is left out of the
 * result, and so are empty messages, so a table row needs to name only the fields it is about.
 */
function build(
  config: Partial<ContentGeneratorConfig>,
  request: Partial<WireRequest>,
): Partial<WireRequest> {
  // The configuration is spread last, so a case can replace the `authType`.
  const provider = selectProvider({ authType: 'openai', ...config }, host);
  const { model, messages, ...rest } = provider.buildRequest(
    { model: 'm', messages: [], ...request },
    'p',
  );
  return messages.length > 0 ? { ...rest, messages } : rest;
}

// The rows also pin how hosts are matched: a subdomain counts and case doesn't matter, but
// 'notapi.deepseek.com' fails because no dot precedes the domain. 'no url' names no known host, so
// there the model name decides, again regardless of case.
test.each([
  ['https://api.lumeri.example/v1', 'm', 'Lumeri'],
  ['https://eu.API.hubbley.example/v1', 'm', 'Hubbley'],
  ['https://api.deepseek.com', 'm', 'DeepSeek'],
  ['https://notapi.deepseek.com', 'm', 'Default'],
  ['https://open.bigmodel.cn/api', 'm', 'Zai'],
  ['https://api.minimaxi.com/v1', 'm', 'MiniMax'],
  ['https://api.mistral.ai/v1', 'm', 'Mistral'],
  ['https://api.cerebras.ai/v1', 'm', 'Cerebras'],
  ['no url', 'MiMo-7b', 'MiMo'],
  [undefined, 'm', 'Default'],
])('%s with the model %s is served by %s', (baseUrl, model, name) => {
  const provider = selectProvider({ authType: 'openai', baseUrl, model }, host);
  // Compares class names as strings, so renaming a provider class breaks this test.
  expect(provider.constructor.name).toBe(`${name}OpenAICompatibleProvider`);
});

/**
 * Puts an effort into the nested `reasoning` record, with room for other fields beside it.
 */
const nested = (effort: string, rest = {}) => ({ reasoning: { effort, ...rest } });
const GPT = { model: 'gpt-5.2' };
const DEEPSEEK = { baseUrl: 'https://api.deepseek.com' };
const ZAI = { baseUrl: 'https://api.z.ai/v4' };
const SUMMARY = { summary: 'auto' };

// The last column is the whole body apart from model and messages, so a leftover `reasoning`
// record fails the case. When DeepSeek is 'told otherwise', the top-level 'low' stays, although a
// nested 'low' would have become 'high'.
test.each<[string, Partial<ContentGeneratorConfig>, Partial<WireRequest>, object]>([
  ['a tier that nobody knows', {}, nested('max'), nested('high')],
  [
    "OpenAI's own models",
    {},
    { ...GPT, ...nested('high', SUMMARY) },
    { reasoning_effort: 'high', reasoning: SUMMARY },
  ],
  [
    'OpenRouter',
    { baseUrl: 'https://openrouter.ai/api/v1' },
    { ...GPT, ...nested('high') },
    nested('high'),
  ],
  [
    'a record of the user',
    { extra_body: nested('low') },
    { ...GPT, ...nested('high') },
    nested('low'),
  ],
  ['DeepSeek, medium', DEEPSEEK, nested('medium'), { reasoning_effort: 'high' }],
  ['DeepSeek, xhigh', DEEPSEEK, nested('xhigh'), { reasoning_effort: 'max' }],
  [
    'DeepSeek, told otherwise',
    DEEPSEEK,
    { ...nested('high'), reasoning_effort: 'low' },
    { reasoning_effort: 'low' },
  ],
  ['Z.ai', ZAI, nested('medium'), { reasoning_effort: 'medium' }],
])('effort for %s', (_name, config, request, body) => {
  expect(build(config, request)).toEqual(body);
});

test('messages take the form of their endpoint', () => {
  const image = { type: 'image_url' as const, image_url: { url: 'u' } };
  // An image between two texts shows that flattening keeps the order and puts a placeholder where
  // the image was.
  const texts = [{ type: 'text' as const, text: 'a' }, image, { type: 'text' as const, text: 'b' }];
  const messages: WireRequest['messages'] = [
    { role: 'user', content: texts },
    { role: 'assistant', content: 'c', reasoning_content: 't' },
    { role: 'assistant', content: 'd' },
  ];
  // Sends the same three messages each time, so the indexes below mean: 0 the mixed content, 1 the
  // assistant with reasoning, 2 the assistant without.
  const send = (config: Partial<ContentGeneratorConfig>, model = 'm') =>
    build(config, { model, messages }).messages;
  expect(send(DEEPSEEK)?.[0]?.content).toBe('a\n\n[Unsupported content type: image_url]\n\nb');
  expect(send({ baseUrl: 'https://api.mistral.ai' })?.[1]).toEqual({
    role: 'assistant',
    content: 'c',
  });
  // The official endpoint doesn't get the reasoning field either.
  expect(send({ baseUrl: 'https://api.openai.com/v1' })?.[1]).not.toHaveProperty(
    'reasoning_content',
  );
  expect(send({ model: 'mimo-x' })?.[2]?.reasoning_content).toBe('');
  // On a local server this model gets the thoughts under `reasoning` too.
  expect(send({ baseUrl: 'http://localhost/v1' }, 'tarn3-max')?.[1]?.['reasoning']).toBe('t');
  // Messages in `extra_body` replace the conversation instead of being added to it.
  expect(send({ extra_body: { messages: [messages[2]] } })).toEqual([messages[2]]);
});

test('some endpoints take only ids of one form, which others want back as they were', () => {
  // 46 characters long, over the limit of 40 that the default endpoint's ids are held to; 'short'
  // is within it.
  const id = 'chatcmpl-tool-0123456789abcdef0123456789abcdef';
  const messages: WireRequest['messages'] = [
    {
      role: 'assistant',
      content: null,
      tool_calls: [id, 'short'].map(id => ({
        id,
        type: 'function',
        function: { name: 'read', arguments: '{}' },
      })),
    },
    { role: 'tool', tool_call_id: id, content: 'a' },
    { role: 'tool', tool_call_id: 'short', content: 'b' },
  ];
  const [calls, first, second] = build({}, { messages }).messages ?? [];
  expect(first?.tool_call_id).toMatch(/^.{1,40}$/);
  // The call must carry the same new id as its answer, or the two no longer belong together.
  expect(calls?.tool_calls?.map(call => call.id)).toEqual([first?.tool_call_id, 'short']);
  expect(second?.tool_call_id).toBe('short');
  // A local server gets the messages back exactly as they were, long id included.
  expect(build({ baseUrl: 'http://localhost/v1' }, { messages }).messages).toEqual(messages);

  const [call, answer] = build({ baseUrl: 'https://api.mistral.ai' }, { messages }).messages ?? [];
  // The long id comes out as nine characters, again the same in call and answer.
  expect(answer?.tool_call_id).toMatch(/^[a-z\d]{9}$/i);
  expect(call?.tool_calls?.[0]?.id).toBe(answer?.tool_call_id);
});

/**
 * This `authType` alone leads to the Lumeri provider, without a base URL.
 */
const LUMERI: Partial<ContentGeneratorConfig> = { authType: 'tarn-oauth' };
const withEffort = (effort: 'low' | 'max', rest: Partial<ContentGeneratorConfig> = {}) => ({
  ...LUMERI,
  reasoning: { effort },
  ...rest,
});

// Each row goes through the whole path from configured effort to resolved knobs. The configured
// 'max' is clamped to 'xhigh', but the 'max' in `extra_body` is merged after the clamping and
// stays. A request without `reasoning` ignores the configured effort. A budget wins while no
// effort is configured and gives way once there is one.
test.each<[string, Partial<ContentGeneratorConfig>, Partial<WireRequest>, object]>([
  [
    'a tiered model',
    withEffort('max'),
    { model: 'tarn3.8-max', ...nested('max') },
    { reasoning_effort: 'xhigh' },
  ],
  [
    'an effort that the user wrote into the request',
    withEffort('low', { extra_body: { reasoning_effort: 'max', enable_thinking: true } }),
    { model: 'tarn3.8-max', ...nested('low') },
    { reasoning_effort: 'max' },
  ],
  [
    'another model of the maker',
    withEffort('low'),
    { model: 'tarn-plus', ...nested('low') },
    { enable_thinking: true },
  ],
  ['a foreign model', withEffort('low'), { model: 'glm-5', ...nested('low') }, {}],
  [
    'a request that is not to think',
    withEffort('low'),
    { model: 'tarn3.8-max', enable_thinking: false },
    { enable_thinking: false },
  ],
  [
    'a budget',
    { ...LUMERI, extra_body: { thinking_budget: 9, reasoning_effort: 'low' } },
    { model: 'tarn-plus', enable_thinking: false },
    { thinking_budget: 9 },
  ],
  [
    'a budget beside an effort',
    withEffort('low', { extra_body: { thinking_budget: 9 } }),
    { model: 'tarn3.8-max', ...nested('low') },
    { reasoning_effort: 'low' },
  ],
])('Lumeri and thinking: %s', (_name, config, request, body) => {
  expect(build(config, request)).toEqual(body);
});

test('Lumeri marks what its cache shall keep', () => {
  const messages: WireRequest['messages'] = [
    { role: 'system', content: 's' },
    { role: 'user', content: [{ type: 'text', text: 'a' }] },
    { role: 'assistant', content: 'b' },
    { role: 'user', content: 'c' },
  ];
  const tool = { type: 'function' as const, function: { name: 'x' } };
  // Gives one boolean for each message and then for each tool, true where a mark sits at any
  // depth. Here that makes four messages and two tools.
  const marked = (request: Partial<WireRequest>, config = {}) => {
    const body = build({ ...LUMERI, ...config }, { messages, ...request });
    return [...(body.messages ?? []), ...(body.tools ?? [])].map(it =>
      JSON.stringify(it).includes('ephemeral'),
    );
  };
  const tools = [tool, tool];
  // While streaming, the system message, the last message and the last tool are marked.
  const all = [true, false, false, true, false, true];
  expect(marked({ stream: true, tools })).toEqual(all);
  // Without streaming only the system message is, even though tools are sent.
  expect(marked({ tools })).toEqual([true, false, false, false, false, false]);
  expect(marked({ stream: true, tools }, { enableCacheControl: false })).not.toContain(true);
  // Without tools these models get plain texts, which can't carry a mark.
  expect(build(LUMERI, { model: 'glm-5', messages }).messages?.[1]?.content).toBe('a');
});

test('a thinking knob without a value counts as not set', () => {
  const layer = { enable_thinking: null, temperature: 0 };
  expect(withoutNullishThinkingKnobs(layer)).toEqual({ temperature: 0 });
  const other = { top_p: null };
  // `toBe` asks for the same object: `top_p` isn't a thinking knob, so its null stays and no copy
  // is made.
  expect(withoutNullishThinkingKnobs(other)).toBe(other);
});

// Zero gives the longest timeout, not an immediate one. The upper bound is the largest signed
// 32-bit integer, the longest delay that a Node timer takes, and larger values are cut to it.
test.each([
  [undefined, 600_000],
  [0, 2_147_483_647],
  [1e12, 2_147_483_647],
  [5, 5],
])('a timeout of %s becomes %i', (configured, timeout) => {
  expect(resolveRequestTimeout(configured)).toBe(timeout);
});

test('the user agent names program and platform, unless the user names another', () => {
  const create = (config: Partial<ContentGeneratorConfig>) =>
    selectProvider({ authType: 'openai', ...config }, host).buildHeaders();
  // Platform and architecture are read from the running process, so the test holds on any machine.
  const userAgent = `TarnCode/unknown (${process.platform}; ${process.arch})`;
  expect(create({})).toEqual({ 'User-Agent': userAgent });
  expect(create({ customHeaders: { 'User-Agent': 'me' } })).toEqual({ 'User-Agent': 'me' });
  // Only one header is compared, because this provider adds several others.
  expect(create(LUMERI)).toMatchObject({ 'X-Lumeri-AuthType': 'tarn-oauth' });
});
