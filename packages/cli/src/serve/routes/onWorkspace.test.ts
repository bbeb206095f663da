import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { ServeRoutes } from '../app/serveRoutes.ts';
import { toMiddleware } from '../gates/gate.ts';
import { createMutationGate } from '../gates/mutationGate.ts';
import type { SocketRoutes } from '../http/socketRoutes.ts';
import { createSessionGuards } from '../sessions/sessionGuards.ts';
import { createWorkspaceGenerationGuard } from '../workspaces/generationGuard.ts';
import { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { onWorkspace } from './onWorkspace.ts';

const registry = new WorkspaceRegistry();
const add = (workspaceId: string, trusted: boolean) =>
  registry.add(
    {
      workspaceId,
      workspaceCwd: `/${workspaceId}`,
      provenance: workspaceId === 'own' ? 'boot' : 'registered',
      primary: workspaceId === 'own',
      registrationIds: [],
      trusted,
      generationGuard: createWorkspaceGenerationGuard(),
      bridge: {
        hasSession: (id: string) => id === `session-of-${workspaceId}`,
        knownClientIds: () => new Set(['me']),
      },
    } as unknown as WorkspaceRuntime,
    '1',
  );
add('own', true);
const strange = add('strange', false);
const leaving = add('leaving', true);

const app = express();
const server = createServer(app);
let url = '';

beforeAll(async () => {
  const operators = { tokenConfigured: false, trustedLoopbackMode: true, requireAuth: false };
  const log = { debug() {}, info() {}, warn() {}, error() {} };
  const daemon = { registry, log } as unknown as ServeDaemon;
  const routes: ServeRoutes = {
    app,
    sockets: {} as SocketRoutes,
    daemon,
    operators,
    guards: createSessionGuards(daemon, operators),
    requireOperator: toMiddleware(createMutationGate(operators)({ isStrict: true })),
  };
  app.use(express.json());
  onWorkspace(
    routes,
    'post',
    '/notes',
    { isStrict: true, needsTrust: true },
    ({ runtime, body, response, clientId, assertOpen }) => {
      if (body['end']) runtime.generationGuard.close();
      assertOpen();
      response.status(202);
      return { workspace: runtime.workspaceId, text: body['text'], clientId };
    },
  );
  onWorkspace(routes, 'get', '/notes', { forms: 'qualified' }, () => {
    throw new Error('a secret path');
  });
  const restrict = routes.guards.withRestrictedMutableSession;
  app.post(
    '/session/:id/cd',
    restrict('POST /session/:id/cd', ({ runtime, sessionId }) => [runtime.workspaceId, sessionId]),
  );
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

async function call(method: string, path: string, body?: object, headers: object = {}) {
  const response = await fetch(url + path, {
    method,
    headers: { 'Content-Type': 'application/json', ...headers },
    ...(body && { body: JSON.stringify(body) }),
  });
  return [response.status, await response.json()];
}

test('one handler answers for the project of the daemon and for each one by name', async () => {
  const text = { text: 'hi' };
  expect(await call('POST', '/workspace/notes', text, { 'X-Tarn-Client-Id': 'me' })).toEqual([
    202,
    { workspace: 'own', text: 'hi', clientId: 'me' },
  ]);
  expect(await call('POST', '/workspaces/%2Fown/notes', text)).toMatchObject([
    202,
    { workspace: 'own' },
  ]);
});

test.each<[string, string, object, object, number, string | undefined]>([
  ['POST', '/workspaces/strange/notes', {}, {}, 403, 'untrusted_workspace'],
  ['POST', '/workspaces/nowhere/notes', {}, {}, 400, 'workspace_mismatch'],
  ['POST', '/workspace/notes', {}, { 'X-Tarn-Client-Id': 'other' }, 400, 'invalid_client_id'],
  ['POST', '/workspace/notes', {}, { 'X-Forwarded-For': '1.2.3.4' }, 401, 'token_required'],
  ['GET', '/workspaces/own/notes', {}, {}, 500, undefined],
  ['POST', '/session/session-of-strange/cd', {}, {}, 403, 'untrusted_workspace'],
  ['POST', '/session/session-of-own/cd', {}, { Forwarded: 'for=1.2.3.4' }, 401, 'token_required'],
])('%s %s %j %j: %s %s', async (method, path, body, headers, status, code) => {
  const [answered, answer] = await call(method, path, method === 'GET' ? undefined : body, headers);
  expect([answered, answer.code]).toEqual([status, code]);
  expect(JSON.stringify(answer)).not.toContain('secret');
});

test('a workspace that is restarted serves nothing, and what began before changes nothing', async () => {
  expect(await call('POST', '/session/session-of-own/cd')).toEqual([
    200,
    ['own', 'session-of-own'],
  ]);
  const path = '/workspaces/leaving/notes';
  expect(await call('POST', path, { end: true })).toMatchObject([
    503,
    { code: 'workspace_generation_closed' },
  ]);
  leaving.state = 'transitioning';
  expect(await call('POST', path, {})).toMatchObject([
    503,
    { code: 'workspace_runtime_unavailable' },
  ]);
  expect(strange.state).toBe('active');
});
