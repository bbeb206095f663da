/*
 * Lets the Google library renew a token against a local server, reached by a proxy that only
 * `resolveProxy` knows. The library finds the account through an environment variable and sends
 * its request with the `fetch` that `createGoogleAuth` hands it.
 */
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { startTlsServer } from '@tarn-code/testkit/network/startTlsServer';
import { expect, onTestFinished, test, vi } from 'vitest';
import { resolveProxy } from './dispatchers.ts';
import { createGoogleAuth } from './googleAuth.ts';
import { loadHttpClient } from './httpClient.ts';

const home = useTestHome();

test('tokens are renewed by the proxy of the settings', async () => {
  const server = await startTlsServer(async (request, response) => {
    const form = new URLSearchParams(await text(request));
    response.setHeader('content-type', 'application/json');
    // The token repeats the refresh token that was sent, so `for moss` proves that the form came
    // through the tunnel whole.
    response.end(JSON.stringify({ access_token: `for ${form.get('refresh_token')}` }));
  });
  const proxy = await startConnectProxy(server.port);
  const { getGlobalDispatcher, setGlobalDispatcher } = await loadHttpClient();
  const before = getGlobalDispatcher();
  onTestFinished(async () => {
    // The configured proxy and the global dispatcher belong to the process and would outlast this
    // test.
    await resolveProxy(undefined, undefined);
    setGlobalDispatcher(before);
    await proxy.close();
    await server.close();
    vi.unstubAllEnvs();
  });
  const file = join(home.home, 'account.json');
  const account = { client_id: 'id', client_secret: 'secret', refresh_token: 'moss' };
  // For an account of this type the library trades the refresh token for an access token, which
  // causes the request.
  home.write(file, { type: 'authorized_user', ...account });
  vi.stubEnv('GOOGLE_APPLICATION_CREDENTIALS', file);
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  for (const name of ['HTTPS_PROXY', 'https_proxy']) vi.stubEnv(name, undefined);
  await resolveProxy(undefined, proxy.url);
  expect(await (await createGoogleAuth('mail')).getAccessToken()).toBe('for moss');
  expect(proxy.tunnels).toEqual(['oauth2.googleapis.com:443']);
});
