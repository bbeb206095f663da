import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { ModelsConfig } from '../../models/modelsConfig.ts';
import { setStartupEventRecorder } from '../../runtime/startupEvents.ts';
import { withTimeout } from './deferredTask.ts';
import { getPreconnectTargetUrl, startEarlyStartupPrefetches } from './preconnect.ts';
import { buildRuntimeFetchOptions } from './runtimeFetch.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  setStartupEventRecorder(undefined);
});

test.each([
  ['openai', 'HTTPS://api.openai.com/v1/', 'HTTPS://api.openai.com/v1/'],
  ['openai', 'https://api.openai.com/v1/beta', 'https://api.openai.com/v1/beta'],
  ['openai', 'https://api.openai.com/v12', undefined],
  ['openai', 'http://localhost:11434/v1', undefined],
  ['anthropic', undefined, 'https://api.anthropic.com'],
  [undefined, undefined, undefined],
] as const)('with %s and %s the connection goes to %s', (authType, baseUrl, target) => {
  expect(getPreconnectTargetUrl(authType, baseUrl)).toBe(target);
});

test('the first request finds an open connection; a failure harms nobody', async () => {
  const requests: string[] = [];
  let connections = 0;
  const server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url}`);
    response.end();
  });
  server.on('connection', () => connections++);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}/v1`;

  const events: string[] = [];
  setStartupEventRecorder(name => events.push(name));
  const start = (serviceUrl: string) => {
    vi.stubEnv('TARN_LUMERI_BASE_URL', serviceUrl);
    const modelsConfig = new ModelsConfig({ initialAuthType: 'tarn-oauth' });
    const config = { getModelsConfig: () => modelsConfig, getProxy: () => undefined };
    startEarlyStartupPrefetches(config);
    startEarlyStartupPrefetches(config);
  };
  start(url);
  await vi.waitFor(() => expect(events.at(-1)).toBe('startup_prefetch_completed'));
  start('http://127.0.0.1:1');
  await vi.waitFor(() => expect(events.at(-1)).toBe('startup_prefetch_failed'));

  await (await buildRuntimeFetchOptions(undefined).fetch(`${url}/chat`)).text();
  expect(requests).toEqual(['HEAD /v1', 'GET /v1/chat']);
  expect(connections).toBe(1);
  server.closeAllConnections();
  server.close();
});

test('a result that comes too late is disposed of as well', async () => {
  let finish: () => void = () => {};
  const operation = new Promise<void>(resolve => {
    finish = resolve;
  });
  const cleanUp = vi.fn();
  await expect(withTimeout(operation, 'probe', 5, cleanUp)).rejects.toThrow(
    'probe timed out after 5ms',
  );
  finish();
  await vi.waitFor(() => expect(cleanUp).toHaveBeenCalledTimes(2));
  await expect(withTimeout(Promise.resolve(1), 'probe', 5, cleanUp)).resolves.toBe(1);
  expect(cleanUp).toHaveBeenCalledTimes(2);
});
