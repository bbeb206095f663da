import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { expect, onTestFinished, test } from 'vitest';
import { loadHttpClient, normalizeProxyUrl, resolveProxy, resolveProxyUrl } from './proxy.ts';

test.each([
  [undefined, undefined],
  ['  ', undefined],
  [' proxy.corp:8080 ', 'http://proxy.corp:8080'],
  ['HTTPS://proxy.corp', 'HTTPS://proxy.corp'],
])('%j becomes %j', (value, url) => {
  expect(normalizeProxyUrl(value)).toBe(url);
});

test('SOCKS is refused with the reason; the command line goes before the settings', () => {
  expect(() => normalizeProxyUrl('Socks5h://localhost:1080')).toThrow(
    /^SOCKS proxy is not supported\./,
  );
  expect(resolveProxyUrl('a:1', 'b:2')).toBe('http://a:1');
  expect(resolveProxyUrl(' ', 'b:2')).toBe('http://b:2');
});

test("the proxy serves the platform's own fetch too", async () => {
  const server = await startModelServer();
  const proxy = await startConnectProxy(Number(new URL(server.url).port));
  const { getGlobalDispatcher, setGlobalDispatcher } = await loadHttpClient();
  const before = getGlobalDispatcher();
  onTestFinished(() => setGlobalDispatcher(before));
  expect(await resolveProxy(undefined, proxy.url)).toBe(proxy.url);
  expect((await fetch('http://some.example.test/', { method: 'HEAD' })).status).toBe(200);
  expect(proxy.tunnels).toEqual(['some.example.test:80']);
  await proxy.close();
  await server.close();
});
