import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { ServeRoutes } from '../app/serveRoutes.ts';
import { singleTokenCredentials } from '../gates/bearerAuth.ts';
import { hostAllowlist } from '../gates/hostGate.ts';
import { MutableOriginAllowlist } from '../gates/originAllowlist.ts';
import { createUpgradeGates } from '../gates/upgradeAdmission.ts';
import { SocketRoutes } from '../http/socketRoutes.ts';
import { endHostedServices } from '../services/hostedService.ts';
import { createWorkspaceGenerationGuard } from '../workspaces/generationGuard.ts';
import { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { onSocket, pluralWorkspaceRawSelector } from './onSocket.ts';

const registry = new WorkspaceRegistry();
const add = (workspaceId: string, workspaceCwd: string, trusted: boolean) => {
  // Holds just a part of a runtime, which the cast hides: code under test that reads another field
  // finds undefined.
  const runtime = {
    workspaceId,
    workspaceCwd,
    provenance: workspaceId === 'own' ? 'boot' : 'registered',
    primary: workspaceId === 'own',
    registrationIds: [],
    trusted,
    generationGuard: createWorkspaceGenerationGuard(),
  } as unknown as WorkspaceRuntime;
  registry.add(runtime, '1');
  return runtime;
};
add('own', '/own', true);
add('strange', '/strange', false);
/**
 * Kept in a variable because the last test ends it, so tests that connect to it must come before
 * that one. The blank in its path makes encoding necessary in the selector.
 */
const leaving = add('leaving', '/leaving place', true);

const server = createServer();
let port = 0;
const allowlist = new MutableOriginAllowlist({ allowAny: false, origins: new Set(['https://ok']) });
/**
 * The port is passed as a function, since it is known only once the server listens.
 */
const host = hostAllowlist('127.0.0.1', () => port);
const sockets = new SocketRoutes(
  createUpgradeGates(host, allowlist, singleTokenCredentials('abc')),
);

beforeAll(async () => {
  server.on('upgrade', (...request) => sockets.upgrade(...request));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  ({ port } = server.address() as AddressInfo);
  const operators = { tokenConfigured: true, trustedLoopbackMode: true, requireAuth: false };
  const routes = { sockets, daemon: { registry } as ServeDaemon, operators } as ServeRoutes;
  onSocket(routes, '/notes/:id', { isStrict: true, needsTrust: true }, ({ socket, ...call }) =>
    socket.send(`${call.runtime.workspaceId} ${call.params['id']}`),
  );
});
afterAll(() => server.close());

/**
 * Browsers cannot set an `Authorization` header on a WebSocket, so the token may come as a
 * subprotocol. Base64url keeps it to characters that are allowed there.
 */
const bearer = (token: string) => `tarn-bearer.${Buffer.from(token).toString('base64url')}`;

// A string is the message expected from an open socket, a number the status of a refusal. The
// slash in `?x=/y` must not count as a path segment, and a `Basic` header must not hide the token
// among the subprotocols.
test.each<[string, Record<string, string>, string[], string | number]>([
  ['/workspace/notes/a%20b', {}, ['tarn', bearer('abc')], 'own a b'],
  ['/workspaces/own/notes/1/', { Authorization: 'bearer abc' }, [], 'own 1'],
  ['/workspaces/%2Fleaving%20place/notes/1?x=/y', {}, ['tarn', bearer('abc')], 'leaving 1'],
  ['/workspace/notes/1', { Authorization: 'Basic x' }, ['tarn', bearer('abc')], 'own 1'],
  ['/workspace/notes/1', { Origin: 'https://ok' }, ['tarn', bearer('abc')], 'own 1'],
  ['/workspace/notes/1', { Host: 'evil.example' }, ['tarn', bearer('abc')], 403],
  ['/workspace/notes/1', { Origin: 'http://evil.example' }, ['tarn', bearer('abc')], 403],
  ['/workspace/notes/1', { Origin: 'null' }, ['tarn', bearer('abc')], 403],
  ['/workspace/notes/1', {}, ['tarn', bearer('abd')], 401],
  ['/workspace/notes/1', { Authorization: 'Bearer  ' }, [], 401],
  ['/workspace/notes/1', {}, [], 401],
  ['/workspace/notes', {}, ['tarn', bearer('abc')], 404],
  ['/workspaces/strange/notes/1', {}, ['tarn', bearer('abc')], 403],
  ['/workspaces/nobody/notes/1', {}, ['tarn', bearer('abc')], 400],
])('%s with %j and %j: %s', async (path, headers, protocols, expected) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, protocols, { headers });
  // `ws` reports a refused handshake as `unexpected-response`. A plain connection error makes
  // `once` reject, so the test fails instead of hanging.
  const outcome = await Promise.race([
    once(socket, 'message').then(([data]) => String(data)),
    once(socket, 'unexpected-response').then(([, answer]: IncomingMessage[]) => answer?.statusCode),
  ]);
  expect(outcome).toBe(expected);
  // Never the token.
  expect(socket.protocol).toBe(typeof expected === 'string' && protocols[0] ? 'tarn' : '');
  // Ending a socket that never opened emits an error, which Node would throw if nobody listened.
  socket.on('error', () => {}).terminate();
});

// The selector is returned still encoded, yet `%2E%2E` is recognised as `..` and refused. In
// `/workspaces/acp` the prefix and the suffix share a slash: 15 characters are fewer than 12 + 4,
// so no selector fits between them.
test.each([
  ['/workspaces/x/acp/', 'x'],
  ['/workspaces/%2Fa/acp', '%2Fa'],
  ['/workspaces/%2E%2E/acp', undefined],
  ['/workspaces/a/b/acp', undefined],
  ['/workspaces/a\\b/acp', undefined],
  ['/workspaces//acp', undefined],
  ['/workspaces/acp', undefined],
])('the workspace in %s: %s', (path, selector) => {
  expect(pluralWorkspaceRawSelector(path, '/acp')).toBe(selector);
});

test('sockets end with their workspace', async () => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/workspaces/leaving/notes/1`, [
    'tarn',
    bearer('abc'),
  ]);
  // The message shows that the socket is open and handled before its workspace ends.
  await once(socket, 'message');
  // Not awaited, so that the listener for `close` is in place right away. 1001 is the WebSocket
  // code for an endpoint that is going away.
  void endHostedServices(leaving, () => {});
  expect((await once(socket, 'close'))[0]).toBe(1001);
});
