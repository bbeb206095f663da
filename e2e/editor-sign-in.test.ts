/** An editor signs its user in, without a terminal. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type OAuthServer,
  startOAuthServer,
} from '@tarn-code/testkit/oauthServer/startOAuthServer';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';

const scene = useAcpScene();
let service: OAuthServer;

beforeEach(async () => {
  service = await startOAuthServer();
});
afterEach(() => service.close());

test('the user gets a page to confirm on, and is signed in from then on', async () => {
  const { server, home } = scene;
  // The names of the model server's variables are kept but blanked. Later spreads win, so the
  // sign-in service and the base URL still get their values.
  const keyless = Object.fromEntries(Object.keys(server.env).map(name => [name, '']));
  const env = { ...keyless, ...service.env, TARN_LUMERI_BASE_URL: server.baseUrl };
  const client = await scene.connect({ env });
  await expect(client.newSession(home.project)).rejects.toMatchObject({ code: -32000 });
  await expect(client.request('authenticate', { methodId: 'x' })).rejects.toMatchObject({
    code: -32602,
  });

  const controller = new AbortController();
  const givenUp = client.connection.agent.request(
    'authenticate',
    { methodId: 'tarn-oauth' },
    { cancellationSignal: controller.signal },
  );
  // The sign-in is given up only once the service has been polled, so there is something to stop.
  await service.waitForLog('poll');
  controller.abort();
  await expect(givenUp).rejects.toThrow();
  const { length } = service.log;
  // The log must not grow during this pause, which shows that the polling ended along with the
  // request.
  await new Promise(resolve => setTimeout(resolve, 400));
  expect(service.log).toHaveLength(length);

  // This request ends only after the user confirms, so the page has to arrive as a message while
  // it is still open.
  const signedIn = client.request('authenticate', { methodId: 'tarn-oauth' });
  const findPage = () => client.frames.findLast(({ method }) => method === 'authenticate/update');
  await client.waitFor(() => findPage() !== undefined);
  expect(findPage()?.['params']._meta.authUri).toContain('user_code=MOSS-FERN');
  service.confirm();
  await signedIn;
  // The same call was refused with -32000 before. Now it works in the running process, without a
  // restart.
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Welcome.' });
  await client.prompt(sessionId, 'Hello');
  expect(client.text()).toBe('Welcome.');
  // The choice must also be in the settings file, where a later start can find it.
  const settings = JSON.parse(readFileSync(join(home.tarnHome, 'settings.json'), 'utf8'));
  expect(settings.security.auth.selectedType).toBe('tarn-oauth');
});
