/*
 * Tests web search from the tool down to the HTTP request, with a local server in the place of the
 * provider. createConfig starts that server and sets the key, each test supplies the answer, and
 * afterEach clears both away. The later tests send no search: they check when the tool is offered
 * and how provider addresses are judged.
 */
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { ToolRegistryHost } from '../base/toolRegistry.ts';
import { ToolRegistry } from '../base/toolRegistry.ts';
import { registerBuiltinTools } from '../builtinTools.ts';
import { classifyLumeriBaseUrl, findSearchEndpoint } from './searchEndpoints.ts';
import { WebSearchTool } from './webSearchTool.ts';

/**
 * Stays undefined until a test calls createConfig, hence the optional calls in afterEach.
 */
let server: Server | undefined;
afterEach(() => {
  // Closing alone waits for active connections to end, so they are cut first.
  server?.closeAllConnections();
  server?.close();
  // Deleted, not set to undefined, which process.env would store as the string "undefined".
  delete process.env['TEST_SEARCH_KEY'];
});

async function createConfig(listener: RequestListener): Promise<Config> {
  // Port 0 lets the system choose a free port, which can be read only after the listening event.
  server = createServer(listener).listen(0, '127.0.0.1');
  await new Promise(resolve => server?.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  process.env['TEST_SEARCH_KEY'] = 'secret-key';
  const baseUrl = `http://127.0.0.1:${port}/v1/`;
  return new Config({
    webSearchSettings: { baseUrl, apiKeyEnv: 'TEST_SEARCH_KEY', model: 'finder' },
  });
}

const search = (config: Config) =>
  new WebSearchTool(config).build({ query: 'tide tables' }).execute(new AbortController().signal);

/**
 * The blank line ends an event in a server-sent stream.
 */
const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`;
/**
 * One finished search with one source. Two tests build on it, and without a count from the
 * provider it stands for one search.
 */
const CALL = event({
  type: 'response.output_item.done',
  item: {
    type: 'web_search_call',
    action: { sources: [{ url: 'https://a.example', title: 'Tides', snippet: 'High at 9' }] },
  },
});

test('findings come as data, and the provider knows best how often it searched', async () => {
  const config = await createConfig((request, response) => {
    expect(request.headers.authorization).toBe('Bearer secret-key');
    response.setHeader('content-type', 'text/event-stream');
    // The stream holds one search but reports three, so "Did 3 searches" shows that the reported
    // number wins.
    const usage = { x_tools: { web_search: { count: 3 } } };
    response.end(
      CALL +
        event({ type: 'response.output_text.delta', delta: 'High tide is at 9.' }) +
        event({ type: 'response.completed', response: { usage } }),
    );
  });
  const { llmContent, returnDisplay } = await search(config);
  expect(llmContent).toContain(
    '```\n1. Tides\n   https://a.example\n   High at 9\n\nHigh tide is at 9.\n```',
  );
  // The duration varies from run to run, so only its form is checked.
  expect(returnDisplay).toMatch(/^Did 3 searches in \d\.\ds$/);
});

test('a stream that breaks leaves what was found, and says so', async () => {
  const config = await createConfig((_request, response) => {
    response.setHeader('content-type', 'text/event-stream');
    // Destroyed in the callback of write, once the chunk has been handed on. No completed event
    // follows, so the count comes from the one call seen.
    response.write(CALL, () => response.destroy());
  });
  const { llmContent, returnDisplay } = await search(config);
  expect(llmContent).toMatch(/https:\/\/a\.example[\s\S]*\[Partial result: /);
  expect(returnDisplay).toMatch(/^Did 1 search in \d\.\ds \(partial result\)$/);
});

test('a refusal is told without the key', async () => {
  const config = await createConfig((_request, response) => {
    response.writeHead(401).end(JSON.stringify({ error: { message: 'Wrong key' } }));
  });
  // Comparing the whole message also proves that the key is not in it.
  expect((await search(config)).error?.message).toBe('The search failed: HTTP 401: Wrong key');
});

test('the tool comes and goes with the provider', async () => {
  const config = await createConfig(() => {});
  const host: ToolRegistryHost = config;
  const registry = new ToolRegistry(host);
  await registerBuiltinTools(config, registry);
  // Asks the same registry anew each time, so a change of config must show without registering
  // again.
  const isOffered = () => registry.getAllToolNames().includes('web_search');
  expect(isOffered()).toBe(true);
  // With neither search settings nor a generator config, no provider is left.
  config.webSearchSettings = undefined;
  expect(isOffered()).toBe(false);
  const generator = { authType: 'openai' as const, model: 'm', apiKey: 'k' };
  config.contentGeneratorConfig = { ...generator, baseUrl: 'https://api.lumeri.example/v1' };
  expect(isOffered()).toBe(true);
  config.contentGeneratorConfig = { ...generator, baseUrl: 'https://api.openai.com/v1' };
  expect(isOffered()).toBe(false);
});

// Case, a subdomain and a final dot are accepted, and undefined means no objection. The last row
// shows that the host must match at a dot: evilapi merely ends in api.
test.each([
  ['nonsense', 'invalid'],
  ['http://api.lumeri.example', 'insecure'],
  ['https://eu.API.lumeri.example./v1', undefined],
  ['https://evilapi.lumeri.example', 'unknown-host'],
])('%s is %s', (url, kind) => expect(classifyLumeriBaseUrl(url)).toBe(kind));

test('the key of a known provider is found by any of its addresses', () => {
  const find = (baseUrl: string) => {
    const webSearchSettings = { baseUrl, model: 'finder' };
    // The environment is passed as an object, so process.env stays untouched. No apiKeyEnv is
    // given, so the key can be found only through the host.
    return findSearchEndpoint(new Config({ webSearchSettings }), { MINIMAX_API_KEY: 'k' });
  };
  expect(find('https://API.minimaxi.com/v1/')?.apiKey).toBe('k');
  expect(find('https://nowhere.example')).toBeUndefined();
});
