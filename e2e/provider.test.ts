/*
 * Runs a small script as a process of its own against a scripted model server and compares the
 * reports it gives: text parts, retries, errors and the finish reason. The function ask starts the
 * server and leaves it in a shared variable, from which the tests count requests and the proxy
 * learns its port. It therefore has to run in every test, or there is no server to close
 * afterwards.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AskReport } from './support/ask.ts';
import { runForReports } from './support/runScript.ts';

let home: string;
let server: ModelServer;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarn-provider-'));
});
afterEach(async () => {
  await server.close();
  rmSync(home, { recursive: true, force: true });
});

async function ask(steps: ModelStep[], env: Record<string, string> = {}): Promise<AskReport[]> {
  server = await startModelServer(steps);
  // Later entries win, so a test can replace the server's own address by giving OPENAI_BASE_URL.
  return runForReports('e2e/support/ask.ts', ['Hello'], {
    cwd: home,
    env: { PATH: process.env['PATH'], HOME: home, TARN_HOME: home, ...server.env, ...env },
  });
}

const part = (text: string): AskReport => ({ part: { text } });
const STOP: AskReport = { finishReason: 'STOP' };

test('a throttled provider is asked again after the time it names', async () => {
  const refusal = { status: 429, headers: { 'retry-after': '1' }, error: { message: 'Too fast' } };
  // The emoji takes four bytes in UTF-8, so pieces of three bytes cut it, and it must still arrive
  // whole.
  const reports = await ask([refusal, { text: 'Hi 👋', splitBytes: 3 }]);
  expect(reports).toEqual([
    { retry: { message: expect.stringContaining('Too fast'), delayMs: expect.any(Number) } },
    part('Hi 👋'),
    STOP,
  ]);
  const [first, second] = server.requests;
  expect(second!.time - first!.time).toBeGreaterThanOrEqual(1_000);
});

test('a connection that breaks before the first text is replaced, later it is not', async () => {
  const reports = await ask([{ ending: 'reset' }, { text: 'Half', ending: 'reset' }]);
  expect(reports).toMatchObject([{ retry: {} }, part('Half'), { error: {} }]);
  expect(server.requests).toHaveLength(2);
});

test.each<[string, ModelStep, object]>([
  ['a wrong key', { status: 401, error: { message: 'Bad key' } }, { message: '401 Bad key' }],
  [
    'a page of a proxy',
    { status: 200, body: '<html>Log in</html>' },
    { name: 'NonSSEResponseError', bodyPrefix: '<html>Log in</html>' },
  ],
])('%s is told at once', async (_name, step, error) => {
  expect(await ask([step])).toMatchObject([{ error }]);
  expect(server.requests).toHaveLength(1);
});

test('requests go through the proxy of the environment, but not to this machine', async () => {
  const tunnels: string[] = [];
  const proxy = await startProxy(tunnels);
  const address = proxy.address();
  const port = typeof address === 'object' ? address?.port : undefined;
  const env = { HTTP_PROXY: `http://127.0.0.1:${port}` };
  const elsewhere = { ...env, OPENAI_BASE_URL: 'http://model.example.com/v1' };
  try {
    expect(await ask([{ text: 'Hi' }], elsewhere)).toEqual([part('Hi'), STOP]);
    expect(tunnels).toEqual(['model.example.com:80']);
    // The next ask overwrites the shared server, and the cleanup closes only the last one.
    await server.close();
    expect(await ask([{ text: 'Hi' }], env)).toEqual([part('Hi'), STOP]);
    expect(tunnels).toHaveLength(1);
  } finally {
    proxy.close();
  }
});

async function startProxy(tunnels: string[]): Promise<Server> {
  const proxy = createServer().on('connect', ({ url = '' }, client) => {
    tunnels.push(url);
    // Ignores the host that was asked for and goes to the model server, so the made-up name need
    // not resolve. The server is looked up at this moment because the proxy starts before ask sets
    // it.
    const target = connect(Number(new URL(server.url).port), '127.0.0.1', () => {
      client.write('HTTP/1.1 200 Connection established\r\n\r\n');
      client.pipe(target).pipe(client);
    });
    for (const socket of [client, target]) {
      // An error event without a listener would end the test process; closing both ends also keeps
      // one half from hanging on.
      socket.on('error', () => {
        client.destroy();
        target.destroy();
      });
    }
  });
  // Port 0 lets the system choose a free one, known only once the server listens.
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  return proxy;
}
