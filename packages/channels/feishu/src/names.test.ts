/*
 * Tests the token and the name lookups over real HTTP. A local server answers from a map keyed by
 * path and notes the path of each request, so the tests prove sharing and caching by counting
 * requests. Before each test the api, the token answer and the notes are renewed, while answers
 * for other paths stay until a test replaces them.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { ObservedContacts } from '@tarn-code/channel-base/contacts/observedContactStore';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FeishuApi } from './feishuApi.ts';
import { ObservedNames } from './observedNames.ts';

const calls: string[] = [];
const answers = new Map<string, { status?: number; body: object }>();
const server = createServer((request, response) => {
  // Prefix and query are cut off, so that the keys are the paths as the callers of the api write
  // them.
  const path = request.url?.replace('/open-apis', '').split('?')[0] ?? '';
  calls.push(path);
  const { status = 200, body } = answers.get(path) ?? { status: 404, body: {} };
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
});
const [tokenPath, userPath] = [
  '/auth/v3/tenant_access_token/internal',
  '/contact/v3/users/basic_batch',
];
const log = vi.fn();
let api: FeishuApi;

beforeEach(async () => {
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const port = typeof address === 'object' ? address?.port : undefined;
  const app = { clientId: 'a', clientSecret: 'b', collapsible: false, collapsibleThreshold: 500 };
  api = new FeishuApi({ ...app, origin: `http://127.0.0.1:${port}` }, log);
  answers.set(tokenPath, { body: { code: 0, tenant_access_token: 't', expire: 120 } });
  calls.length = 0;
  log.mockClear();
});
afterEach(async () => {
  vi.useRealTimers();
  // Connections that are kept alive would hold back the close event awaited below.
  server.closeAllConnections();
  server.close();
  await once(server, 'close');
});

test('a token is shared, and used until a minute before its end', async () => {
  // Only the date is faked: timers have to stay real for the requests to run.
  vi.useFakeTimers({ toFake: ['Date'] });
  expect(await Promise.all([api.token.get(), api.token.get()])).toEqual(['t', 't']);
  // Shorter lives than five minutes count as that.
  vi.setSystemTime(Date.now() + 239_000);
  // The 120 seconds count as 300, less 60 gives 240: after 239 the token still holds, after 241 it
  // is asked for again.
  await api.token.get();
  expect(calls).toHaveLength(1);
  vi.setSystemTime(Date.now() + 2_000);
  await api.token.get();
  expect(calls).toHaveLength(2);
});

test('only those who need a token to work tell the operator that there is none', async () => {
  answers.set(tokenPath, { status: 500, body: {} });
  expect(await api.token.get({ silent: true })).toBeUndefined();
  expect(log).not.toHaveBeenCalled();
  // The silent call starts the request and the other joins it, which is enough for a report, but
  // for only one.
  await Promise.all([api.token.get({ silent: true }), api.token.get()]);
  expect(log.mock.calls).toEqual([['getTenantAccessToken failed: HTTP 500']]);
});

test('names come from the file or the platform, which is asked once', async () => {
  const seen = (id: string, label: string, day: number) => ({
    id,
    label,
    lastObservedAt: `2026-01-0${day}T00:00:00.000Z`,
  });
  const user = { channelName: 'team', ...seen('ou_1', 'Old', 1) };
  const group = { channelName: 'team', ...seen('oc_1', 'oc_1', 1) };
  const contacts: ObservedContacts = {
    users: [user],
    groups: [{ ...group, users: [seen('ou_1', 'New', 1), seen('ou_1', 'ou_1', 2)] }],
  };
  const names = new ObservedNames(api, () => contacts);
  names.hydrate();
  // Of the labels for ou_1, "New" beats "Old" as the later of two with the same time, and the
  // newest is no name, because it equals the id.
  expect(await names.findUser('ou_1')).toBe('New');
  expect(calls).toEqual([]);

  answers.set(userPath, { status: 401, body: {} });
  expect(await names.findUser('ou_2')).toBeUndefined();
  answers.set(userPath, { body: { code: 0, data: { users: [{ name: ' [Ann] ' }] } } });
  expect(await Promise.all([names.findUser('ou_2'), names.findUser('ou_2')])).toEqual([
    'Ann',
    'Ann',
  ]);
  // One request was answered with 401 and forgotten, the other was shared by both callers.
  expect(calls.filter(path => path === userPath)).toHaveLength(2);
  // The app may not read it, and that stays so.
  answers.set(userPath, { status: 403, body: {} });
  expect([await names.findUser('ou_3'), await names.findUser('ou_3')]).toEqual([
    undefined,
    undefined,
  ]);
  expect(calls.filter(path => path === userPath)).toHaveLength(3);
});
