/*
 * Checks which way requests take into the network, by a local TLS server that says hello and a
 * local CONNECT proxy that records host names and credentials. The proxy leads each tunnel to that
 * server, so invented names such as api.example.test get an answer, and the recorded tunnels tell
 * whether the proxy was passed. Pools outlive a test, as do the configured proxy and the global
 * dispatcher, so tests that change the latter two put them back.
 */
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { startTlsServer } from '@tarn-code/testkit/network/startTlsServer';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  createDispatcherFetch,
  getModelDispatcher,
  getOrCreateMcpDispatcher,
  getOrCreateSharedDispatcher,
  networkFetch,
  resolveProxy,
} from './dispatchers.ts';
import { loadHttpClient } from './httpClient.ts';

const closers: Array<() => Promise<void>> = [];

beforeEach(() => {
  // A proxy set on the machine that runs the tests would change the routes. Both spellings go,
  // since the lower-case one is read first.
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'NO_PROXY']) {
    vi.stubEnv(name, undefined);
    vi.stubEnv(name.toLowerCase(), undefined);
  }
});

afterEach(async () => {
  vi.unstubAllEnvs();
  // `splice(0)` empties the list as it hands it over, so the next test doesn't close the same
  // servers again.
  for (const close of closers.splice(0)) await close();
});

async function startNetwork() {
  const server = await startTlsServer((_, response) => response.end('hello'));
  const proxy = await startConnectProxy(server.port);
  closers.push(proxy.close, server.close);
  return { server, proxy };
}

test('requests go through the configured proxy, but not to this machine', async () => {
  const { server, proxy } = await startNetwork();
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  // The `%40` keeps the @ of the password apart from the one before the host; the proxy must
  // receive it decoded, as `p@ss`.
  const withUser = proxy.url.replace('//', '//me:p%40ss@');
  const fetch = createDispatcherFetch(() => getModelDispatcher(withUser));

  const answer = await fetch('https://api.example.test/v1');
  expect(await answer.text()).toBe('hello');
  expect(proxy.tunnels).toEqual(['api.example.test:443']);
  expect(proxy.credentials).toEqual(['me:p@ss']);

  await (await fetch(new Request(`https://127.0.0.1:${server.port}/`))).text();
  expect(proxy.tunnels).toHaveLength(1);
});

test('without a configured proxy the environment decides, also with a bare host and port', async () => {
  const { proxy } = await startNetwork();
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  vi.stubEnv('HTTPS_PROXY', proxy.url.replace('http://', ''));
  await (await networkFetch('https://api.example.test/')).text();
  expect(proxy.tunnels).toEqual(['api.example.test:443']);
});

test('a certificate that nobody signed is refused, but not in insecure mode', async () => {
  const { server, proxy } = await startNetwork();
  const request = createDispatcherFetch(() => getModelDispatcher(proxy.url))(
    'https://api.example.test/',
  );
  // The client's own "fetch failed" is dropped: its cause, the TLS error, becomes the cause of the
  // `NetworkError`.
  await expect(request).rejects.toMatchObject({ cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' } });

  // The explicit `true` counts without the environment variable. The two addresses cover both
  // settings: TLS inside a tunnel, and TLS on a direct connection.
  const insecureFetch = createDispatcherFetch(() => getOrCreateSharedDispatcher(proxy.url, true));
  for (const url of ['https://api.example.test/', `https://127.0.0.1:${server.port}/`]) {
    expect(await (await insecureFetch(url)).text()).toBe('hello');
  }
});

test('there is one pool for each proxy and way of checking, shared with tool servers', async () => {
  // Nothing connects to this address, as pools are only made and compared here.
  const url = 'http://127.0.0.1:9';
  const shared = await getOrCreateSharedDispatcher(url);
  const [again, insecure] = await Promise.all([
    getOrCreateSharedDispatcher(url),
    getOrCreateSharedDispatcher(url, true),
  ]);
  expect(again).toBe(shared);
  expect(insecure).not.toBe(shared);

  const direct = await getOrCreateMcpDispatcher();
  expect(direct).not.toBe(shared);
  expect(await getOrCreateMcpDispatcher()).toBe(direct);
  const { getGlobalDispatcher, setGlobalDispatcher } = await loadHttpClient();
  const before = getGlobalDispatcher();
  // The tests of other files run in the same process.
  onTestFinished(async () => {
    // Without a URL this clears the configured proxy but leaves the global dispatcher alone, hence
    // the next line.
    await resolveProxy(undefined, undefined);
    setGlobalDispatcher(before);
  });
  await resolveProxy(undefined, url);
  expect(await getOrCreateMcpDispatcher()).toBe(shared);
  expect(await getOrCreateMcpDispatcher(true)).toBe(insecure);
});

test("the proxy serves the platform's own fetch too", async () => {
  const { proxy } = await startNetwork();
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  const { getGlobalDispatcher, setGlobalDispatcher } = await loadHttpClient();
  const before = getGlobalDispatcher();
  onTestFinished(async () => {
    await resolveProxy(undefined, undefined);
    setGlobalDispatcher(before);
  });
  // Whether certificates are checked is decided when the pool is picked here, so the variable has
  // to be stubbed before.
  expect(await resolveProxy(undefined, proxy.url)).toBe(proxy.url);
  expect(await (await fetch('https://some.example.test/')).text()).toBe('hello');
  expect(proxy.tunnels).toEqual(['some.example.test:443']);
});
