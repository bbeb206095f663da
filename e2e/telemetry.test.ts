/*
 * Starts child processes that report usage events, receives those events on small local HTTP
 * servers, and compares them with the usage records left in the home folder. Each test gets a
 * fresh folder and empty lists of servers and children, which the helpers fill so that the cleanup
 * finds whatever they started. Some tests run a support script built once beforehand, others the
 * program itself with settings that name the endpoint.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { buildScript } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';

let script: string;
let home: string;
let servers: Server[];
let children: ChildProcessWithoutNullStreams[];

beforeAll(async () => {
  script = buildScript('e2e/support/telemetry.ts');
});

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarn-telemetry-'));
  servers = [];
  children = [];
});

afterEach(() => {
  for (const child of children) child.kill('SIGKILL');
  for (const server of servers) {
    // A request that is never answered would keep its connection, and with it the closing server,
    // open. The connections are therefore cut first.
    server.closeAllConnections();
    server.close();
  }
  rmSync(home, { recursive: true });
});

function run(...args: string[]) {
  const child = spawn(process.execPath, [script, ...args], {
    env: { PATH: process.env['PATH'], HOME: home, TARN_HOME: home },
  });
  children.push(child);
  child.stderr.pipe(process.stderr);
  // Reading and waiting begin right after the spawn, because a listener added once the close event
  // had fired would wait forever.
  return { child, output: text(child.stdout), closed: once(child, 'close') };
}

async function startServer(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  servers.push(server);
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

/**
 * Expects exactly one file in the usage folder and parses it line by line. The final newline is
 * trimmed first, as it would otherwise leave an empty last line that JSON.parse rejects.
 */
function readMonthFile(tarnHome = home): Array<{ totalTokens: number }> {
  const folder = join(tarnHome, 'usage');
  const [file, ...others] = readdirSync(folder);
  expect(others).toEqual([]);
  return readFileSync(join(folder, file!), 'utf8')
    .trimEnd()
    .split('\n')
    .map(line => JSON.parse(line));
}

test('a session arrives whole in statistics, token file and usage log', async () => {
  const bodies: string[] = [];
  const endpoint = await startServer(async (request, response) => {
    const body = await text(request);
    // A body is pushed only after its answer, so the list is still empty for the first request:
    // that one gets 503, later ones 200.
    response.statusCode = bodies.length === 0 ? 503 : 200;
    response.end();
    bodies.push(body);
  });

  const { child, output } = run('session', endpoint);
  // Stdin stays open until the refused request is recorded, so nothing that waits for this input
  // can run before the refusal.
  await vi.waitFor(() => expect(bodies).toHaveLength(1));
  child.stdin.end('go on');
  const { metrics, usage } = JSON.parse(await output);

  const [refused, ...accepted] = bodies.map(body =>
    JSON.parse(body).events.map((event: { name: string }) => event.name),
  );
  expect(refused).toContain('session_start');
  expect(accepted.flat()).toEqual([
    'session_start',
    'new_prompt',
    'api_response',
    'api_response',
    'tool_call#read_file',
    'tool_call#write_file',
    'api_error',
    'api_response',
  ]);
  // The refused events come first again, in the same order, and the exact list above leaves no
  // room for a second copy. If the refused batch held two names, the first two accepted names must
  // be those.
  expect(accepted.flat().slice(0, refused.length)).toEqual(refused);
  expect(bodies.join()).not.toContain('MARKER');

  const { api, tokens, bySource } = metrics.models.m1;
  // Three api_response events and one api_error make four requests. Only the three that were
  // answered count in the usage totals and leave a record in the log.
  expect(api).toMatchObject({ totalRequests: 4, totalErrors: 1 });
  expect(Object.keys(bySource)).toEqual(['main', 'explore']);
  expect(usage.totals).toMatchObject({ requests: 3, totalTokens: tokens.total });
  expect(readMonthFile().map(record => record.totalTokens)).toEqual([105, 15, 205]);
});

describe('the program reports', () => {
  let user: TestHome;
  let events: string[];
  // The outer hook has already run, so this server joins the fresh list and the outer cleanup
  // closes it.
  beforeEach(async () => {
    user = createTestHome();
    events = [];
    const usageEndpoint = await startServer(async (request, response) => {
      const payload = JSON.parse(await text(request));
      events.push(...payload.events.map((event: { name: string }) => event.name));
      response.end();
    });
    const hooks = { SessionEnd: [{ hooks: [{ type: 'command', command: 'true' }] }] };
    user.write(join(user.tarnHome, 'settings.json'), { telemetry: { usageEndpoint }, hooks });
  });
  afterEach(() => user.remove());

  test('a prompt to the very end of its session', async () => {
    const model = await startModelServer([
      { toolCalls: [{ name: 'read_file', arguments: { file_path: 'a.txt' } }] },
      { text: 'Done.' },
    ]);
    user.write('a.txt', 'text');
    const result = await runTarn(['-p', 'read a.txt'], { home: user, env: model.env });
    await model.close();
    expect(result).toMatchObject({ code: 0, stdout: 'Done.\n' });
    expect(events).toEqual([
      'session_start',
      'new_prompt',
      'api_response',
      'file_operation#read_file',
      'tool_call#read_file',
      'api_response',
      'hook_call#SessionEnd',
      'conversation_finished',
    ]);
    expect(readMonthFile(user.tarnHome)).toHaveLength(model.requests.length);
  });

  test('an answer that was not waited for', async () => {
    const model = await startModelServer([{ text: 'late', hold: 'never' }]);
    const run = startPipedTarn(['-p', 'hello'], { home: user, env: model.env });
    // The signal has to meet a request that is already waiting for its answer, otherwise there
    // would be nothing to cancel.
    await model.waitForRequest(1);
    run.process.kill('SIGINT');
    await run.ended;
    await model.close();
    expect(events).toContain('api_cancel');
  });
});

test('the last answer is recorded although the usage service never answers', async () => {
  // The listener takes requests and never ends a response, so the script must stop waiting by
  // itself to close within the limit.
  const endpoint = await startServer(() => {});
  const start = Date.now();
  await run('last-answer', endpoint).closed;
  expect(Date.now() - start).toBeLessThan(allowedNow(15_000));
  expect(readMonthFile()).toHaveLength(1);
});

test('nobody notices what a tool call costs to report', async () => {
  expect(Number(await run('many-calls').output)).toBeLessThan(200);
});
