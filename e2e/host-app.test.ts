/*
 * Starts the servers of the built host app as processes of their own and talks to them over their
 * pipes, while local services play the phone app, the relay and the teaching server. A test
 * changes what a service answers, calls a tool and checks both the text that comes back and the
 * request that reached the service. The first test goes the longer way, installing the folder as
 * an extension and letting a scripted model call the tools. Servers and services are registered
 * for closing when they are started, so a failed test leaves none running on that account. The
 * build has to exist beforehand.
 */
import { spawn } from 'node:child_process';
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text as readAll } from 'node:stream/consumers';
import { startDevLoopService, startScreenService } from '@tarn-code/testkit/hostApp/startHostApp';
import { startRelay } from '@tarn-code/testkit/hostApp/startRelay';
import { startService } from '@tarn-code/testkit/hostApp/startService';
import { startToolServer, type ToolServer } from '@tarn-code/testkit/mcp/startToolServer';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server as model, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ git: false });

const hostApp = join(projectFolder, 'build', 'host-app');
/**
 * The name is given as title here, while the tests below expect it back as homework_name, so this
 * sample already needs repair before it can be sent.
 */
const homework = {
  title: '循环寻宝',
  content: '## 故事',
  steps: ['选择小猫角色', '添加绿旗启动积木'],
  evaluation_criteria: '代码完整',
  durationMinutes: 10,
  knowledge_points: [{ key: '循环', description: '重复动作', weight: 40 }],
};

/**
 * Each server started here must also end with code 0 when its test is over, so a crash on shutdown
 * fails a test whose other checks all passed.
 */
function startServer(name: string, env: Record<string, string>): ToolServer {
  const server = startToolServer(join(hostApp, 'mcp', `${name}.mjs`), env);
  onTestFinished(async () => {
    expect(await server.end()).toBe(0);
  });
  return server;
}

/**
 * Registers the closing and hands the same object back, so it can wrap the call that creates it.
 * Some tests also close a service themselves halfway through; close then runs a second time at the
 * end and has to bear that.
 */
function keep<Thing extends { close(): Promise<void> }>(thing: Thing): Thing {
  onTestFinished(() => thing.close());
  return thing;
}

test('the folder brings four servers and a skill, which say so themselves while the app is off', async () => {
  const folder = join(home.home, 'my apps', 'host-app');
  cpSync(hostApp, folder, { recursive: true });
  const installed = await runTarn(['extensions', 'install', folder, '--consent'], { home });
  expect(installed).toMatchObject({ code: 0 });

  const { stdout } = await runTarn(['mcp', 'list'], { home });
  for (const name of ['browser-webview', 'device-screen', 'devloop', 'homework']) {
    expect(stdout).toMatch(new RegExp(`${name}.*✓ Connected`));
  }

  const service = keep(await startScreenService());
  const options = { home, env: { ...model.env, DEVICE_SCREEN_API: service.url } };
  // Scripts three answers of the model: look the tool up, call it, finish. The last request of the
  // run then ends with what the tool returned, and that is the value handed back.
  const use = async (tool: string, args?: object) => {
    model.addSteps(call('tool_search', { query: `select:${tool}` }), call(tool, args), DONE);
    await runTarn(['-p', 'Do what I ask for.', '--yolo'], options);
    return model.requests.at(-1)?.lastMessage;
  };
  const read = 'mcp__device-screen__read_screen';
  expect(await use(read)).toContain('支付');
  // From here on the port refuses connections. The answer has to name that port and tell the user
  // to open the app, rather than pass on a bare network error.
  await service.close();
  expect(await use(read)).toContain(
    `屏幕能力服务未启动(127.0.0.1:${service.port} 拒绝连接)。PeltoApp可能未运行或 runtime 未就绪,请用户先打开PeltoApp,然后重试。`,
  );
  // Checks for the skill, so the whole request is searched and not just its last message.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('PowerPoint');
  // What the server repairs or explains must get past the agent's own check of the arguments.
  const wrapped = { homeworks: [homework] };
  expect(await use('mcp__homework__clarify_homework', wrapped)).toContain('homework_name');
});

test('the screen: what the app answers reaches the model, and so does what it refuses', async () => {
  const service = keep(await startScreenService());
  const server = startServer('device-screen-mcp', { DEVICE_SCREEN_API: service.url });
  // The table stays in use by the running service, so an entry replaced below holds for the next
  // request without a restart.
  const { answers } = service;
  const tools = (await server.request('tools/list')).result?.['tools'];
  // Arrays are matched by length and order too, so a tool added, dropped or moved fails here.
  expect(tools).toMatchObject([
    { name: 'read_screen', annotations: { readOnlyHint: true } },
    { name: 'screenshot' },
    { name: 'list_apps' },
    { name: 'tap', annotations: { readOnlyHint: false } },
    { name: 'swipe' },
    { name: 'input_text' },
    { name: 'press_key' },
    { name: 'open_app' },
  ]);

  // Plus, ampersand and equals sign have a meaning of their own in a query. They arrive unchanged
  // only if the server encodes the values.
  await server.call('input_text', { text: 'a + b&c=你好', id: 'n1' });
  expect(service.requests.at(-1)?.query).toEqual({ text: 'a + b&c=你好', id: 'n1' });
  const { result } = await server.request('tools/call', { name: 'screenshot' });
  expect(result?.content).toMatchObject([{ type: 'image', mimeType: 'image/png' }]);

  expect(await server.call('tap', { x: 5 })).toContain('id');
  // A number written as text is refused and not converted.
  expect(await server.call('tap', { x: '5', y: 5 })).toContain('x 的类型应为 number');
  expect(await server.call('open_app')).toContain('package');

  // Three steps of falling back: the message if there is one, else the error code, else the start
  // of the raw body.
  answers['/screen'] = { status: 500, body: { error: 'locked', message: '请先解锁手机。' } };
  expect(await server.call('read_screen')).toBe('请先解锁手机。');
  answers['/screen'] = { status: 500, body: { error: 'locked' } };
  expect(await server.call('read_screen')).toBe('locked');
  answers['/screen'] = { status: 502, body: `<html>${'x'.repeat(300)}` };
  // The body is cut to 200 characters: 6 for the tag and 194 of the 300 x.
  expect(await server.call('read_screen')).toBe(
    `App侧API返回非JSON(502): <html>${'x'.repeat(194)}`,
  );
  // The service takes the request and never answers, so this call lasts the full eight seconds of
  // the server's own limit.
  answers['/screen'] = { isSilent: true };
  expect(await server.call('read_screen')).toBe(
    'App侧API超时(8s)。PeltoApp可能未在前台运行,请用户先打开PeltoApp,然后重试。',
  );
});

test('a server goes on after rubbish, and answers each of many requests once', async () => {
  const service = keep(await startScreenService());
  const server = startServer('device-screen-mcp', { DEVICE_SCREEN_API: service.url });
  const line = (message: object) => `${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`;
  // Two blank lines, a line of broken JSON and an empty array, which is valid JSON but no request.
  server.write('\n  \n{"half a line\n[]\n');
  server.write(line({ method: 'notifications/initialized' }));
  server.write(line({ method: 'notifications/cancelled' }));
  server.write(line({ id: null, method: 'ping' }));
  // Zero is a proper id and must come back as such; a check for a truthy id would take this for a
  // notification.
  server.write(line({ id: 0, method: 'resources/list' }));
  const version = { protocolVersion: '2025-03-26' };
  server.write(line({ id: 1, method: 'initialize', params: version }));
  // A version the server does not know is answered with the one it prefers, while the known one of
  // the request before is repeated as it was.
  server.write(line({ id: 2, method: 'initialize', params: { protocolVersion: '1999' } }));
  // Every plain object inherits a property of this name, so looking tools up in one without care
  // would find something to call.
  server.write(line({ id: 3, method: 'tools/call', params: { name: 'constructor' } }));
  await server.waitForAnswers(6);
  expect(server.answers).toMatchObject([
    { id: null, error: { code: -32700, message: 'Parse error' } },
    { id: null, error: { code: -32600 } },
    { id: 0, error: { code: -32601 } },
    { id: 1, result: version },
    { id: 2, result: { protocolVersion: '2025-11-25', serverInfo: { name: 'device-screen-mcp' } } },
    { id: 3, error: { code: -32602 } },
  ]);
  // The log comes by another way than the answers and may lag behind them, hence the polling.
  await vi.waitFor(() => expect(server.log).toContain('"method":"notifications/cancelled"'));
  expect(server.log).not.toContain('"method":"notifications/initialized"');

  // Ends lines for some readers, but may stand in a JSON text as it is.
  const text = '支付\u2028成功';
  const request = Buffer.from(
    line({ id: 4, method: 'tools/call', params: { name: 'input_text', arguments: { text } } }),
  );
  // The character takes three bytes in UTF-8, and this offset lies after the first. Decoding each
  // piece by itself would spoil it, so the server has to join bytes across reads.
  const middle = request.indexOf('支') + 1;
  server.write(request.subarray(0, middle));
  // Without the pause both halves could arrive in one read, and the split would test nothing.
  await new Promise(resolve => setTimeout(resolve, 50));
  server.write(request.subarray(middle));
  await server.waitForAnswers(7);
  expect(service.requests.at(-1)?.query).toEqual({ text });

  // Answers may come in any order. Since all ids have three digits, the default sort, which
  // compares as text, gives their numeric order too. Together with the 7 answers so far they make
  // 107.
  const ids = Array.from({ length: 100 }, (_, index) => 100 + index);
  server.write(
    ids.map(id => line({ id, method: 'tools/call', params: { name: 'read_screen' } })).join(''),
  );
  await server.waitForAnswers(107);
  expect(
    server.answers
      .slice(7)
      .map(({ id }) => id)
      .sort(),
  ).toEqual(ids);
});

test('what was answered arrives through a slow pipe, and the server does not wait for the rest', async () => {
  const service = keep(await startScreenService());
  service.answers['/screen'] = { isSilent: true };
  const file = join(hostApp, 'mcp', 'device-screen-mcp.mjs');
  const requests = [
    ...Array.from({ length: 60 }, (_, id) => ({ id, method: 'tools/list' })),
    { id: 60, method: 'tools/call', params: { name: 'read_screen' } },
  ];
  // The reader starts half a second late, so output piles up in the pipe while the input of the
  // server has already ended. Inside the shell, $0 is Node and $1 the server file.
  const shell = spawn('sh', ['-c', '"$0" "$1" | (sleep 0.5; cat)', process.execPath, file], {
    env: { ...process.env, DEVICE_SCREEN_API: service.url },
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const startedAt = Date.now();
  shell.stdin.end(requests.map(request => `${JSON.stringify(request)}\n`).join(''));
  const answers = (await readAll(shell.stdout)).trim().split('\n');
  // All 60 lists must arrive complete and in order, and the hanging call gets no answer at all.
  expect(answers.map(answer => JSON.parse(answer).id)).toEqual(
    requests.slice(0, 60).map(it => it.id),
  );
  // The call that hangs would take eight.
  expect(Date.now() - startedAt).toBeLessThan(7000);
});

test('a build comes through relay and app to the phone, whole or not at all', async () => {
  const files = mkdtempSync(join(tmpdir(), 'tarn-files-'));
  onTestFinished(() => rmSync(files, { recursive: true, force: true }));
  const app = keep(await startDevLoopService());
  // Not wrapped in keep, because this relay is closed by hand below and replaced by another on the
  // same port.
  let relay = await startRelay();
  const { port } = relay.service;
  const server = startServer('devloop-bridge', {
    DEVLOOP_RELAY_WS: relay.address,
    DEVLOOP_DEVICE_ID: 'phone',
    DEVLOOP_DEVICE_TOKEN: 'device-token',
    DEVLOOP_APP_SECRET: 'app-secret',
    DEVLOOP_APP_URL: app.url,
    DEVLOOP_FILES_DIR: files,
  });
  expect(await relay.waitForFrame('auth')).toEqual({
    t: 'auth',
    role: 'device',
    device_id: 'phone',
    token: 'device-token',
  });
  // Neither text that is not JSON nor a message without content may end the connection; the pong
  // shows that it still works.
  relay.send('rubbish');
  relay.send('{"t":"msg"}');
  relay.send('{"t":"ping"}');
  await relay.waitForFrame('pong');

  const bytes = Buffer.alloc(3_000_000, 'build');
  // The id is encoded in the address of the download, but the file on disk has a plain space. The
  // app is then told only the path, not sent the bytes.
  relay.service.answers['/devloop/files/build%207'] = { body: bytes };
  const path = join(files, 'devloop', 'incoming', 'build 7.apk');
  expect(await relay.ask('install', { build_id: 'build 7' })).toMatchObject({
    ok: true,
    result: { accepted: true, build_id: 'build 7', size: bytes.length, state: 'asked' },
  });
  expect(readFileSync(path).equals(bytes)).toBe(true);
  expect(relay.service.requests[0]?.headers['authorization']).toBe('Bearer device-token');
  expect(app.requests.at(-1)).toMatchObject({ path: '/install', body: JSON.stringify({ path }) });
  expect(app.requests.at(-1)?.headers['x-devloop-key']).toBe('app-secret');

  const downloads = relay.service.requests.length;
  // As part of a path these could lead out of the folder for incoming files or name no file. The
  // unchanged number of requests below shows that they are refused before any download.
  for (const id of ['../x', '..', 'a\\b', '']) {
    expect(await server.call('install_apk', { build_id: id })).toContain('build_id');
  }
  expect(await relay.ask('run', { command: 'id' })).toMatchObject({ ok: false });
  expect(relay.service.requests).toHaveLength(downloads);

  // The connection breaks after 1,000,000 of 3,000,000 bytes. The listing below must show the
  // earlier build alone, with no partial file beside it.
  relay.service.answers['/devloop/files/half'] = { body: bytes, breakAfter: 1_000_000 };
  expect(await server.call('install_apk', { build_id: 'half' })).toContain('apk download failed');
  expect(await server.call('install_apk', { build_id: 'gone' })).toContain('HTTP 404');
  expect(readdirSync(join(files, 'devloop', 'incoming'))).toEqual(['build 7.apk']);

  await relay.close();
  await vi.waitFor(async () =>
    expect(await server.call('devloop_status')).toContain('"relay_connected": false'),
  );
  // The wait before a new attempt doubles from one second to two. The pattern spans lines, as each
  // attempt is logged separately.
  await vi.waitFor(
    () => expect(server.log).toMatch(/"backoff_ms":1000}[\s\S]*"backoff_ms":2000}/),
    {
      timeout: 20_000,
    },
  );
  // The server knows just the address it was started with, so the new relay must listen on the
  // same port to be found again.
  relay = keep(await startRelay(port));
  await relay.waitForFrame('auth');
  expect(await server.call('devloop_status')).toContain('"relay_connected": true');
  expect(await server.call('app_logs', { lines: 1e9 })).toContain('started');
  // A request for a billion lines is cut to 2000 before it goes to the app.
  expect(app.requests.at(-1)?.query).toEqual({ lines: '2000' });
  expect(server.log).not.toMatch(/device-token|app-secret/);
});

test('a device token is not sent in the clear to another machine', async () => {
  const files = mkdtempSync(join(tmpdir(), 'tarn-files-'));
  onTestFinished(() => rmSync(files, { recursive: true, force: true }));
  home.write(join(files, 'devloop', 'bridge.json'), {
    relay_ws: 'ws://example.com',
    device_id: 'phone',
    device_token: 'device-token',
  });
  // With no relay settings in these variables, the server takes them from the bridge.json written
  // above. Its address is ws and not wss, so the token would travel unencrypted.
  const server = startServer('devloop-bridge', { DEVLOOP_FILES_DIR: files });
  expect(await server.call('devloop_status')).toContain('明文');
  expect(await server.call('install_apk', { build_id: '7' })).toContain('明文');
  expect(server.log).not.toContain('connecting');
});

test('homework is repaired, refused with an example, sent, and never invented', async () => {
  const service = keep(
    await startService({
      '/homework': { status: 201, body: { id: 12 } },
      '/practices/recent': { body: { success: true, practices: [{ HomeworkName: '寻宝' }] } },
    }),
  );
  const server = startServer('homework-mcp-server', {
    HOMEWORK_SCRATCH_TEACHING_URL: service.url,
    HOMEWORK_MAIN_SERVER_URL: service.url,
  });
  expect(await server.call('generate_homework', { homeworks: [homework] })).toContain('已创建');
  expect(JSON.parse(service.requests.at(-1)?.body ?? '')).toMatchObject({
    homework_name: '循环寻宝',
  });
  // A single object written as JSON text, where a list is expected, still has to be understood.
  const asText = { homeworks: JSON.stringify(homework) };
  expect(await server.call('clarify_homework', asText)).toContain('"homework_name": "循环寻宝"');
  const { title: _, ...untitled } = homework;
  expect(await server.call('generate_homework', untitled)).toContain('✅ 正确调用示例');
  const english = { ...homework, knowledge_points: [{ key: 'loop', description: 'x', weight: 1 }] };
  expect(await server.call('generate_homework', english)).toContain('参数校验失败');
  const misshapen = { ...homework, knowledge_points: [null] };
  expect(await server.call('generate_homework', misshapen)).toContain('[NEXT]');
  // Still only the first homework: neither the clarifying call nor the three refused ones sent
  // anything.
  expect(service.requests).toHaveLength(1);

  const student = { studentId: 's 1' };
  expect(await server.call('get_recent_practices', student)).toContain('寻宝');
  // The service has no entry for this request, and that must not look like a student without
  // records.
  expect(await server.call('get_collection_records', student)).toContain('没有应答');
  // The status is fine here and only the body reports failure, so the server has to look at
  // success as well.
  service.answers['/practices/recent'] = { body: { success: false, error: 'unknown student' } };
  expect(await server.call('get_recent_practices', student)).toContain('返回了错误');
  await service.close();
  expect(await server.call('get_recent_practices', student)).toContain('没有应答');
  expect(await server.call('generate_homework', homework)).toContain(
    '生成作业失败: 教学服务没有应答',
  );
  // An empty address counts as none, and the answer names the variable to set.
  const unset = startServer('homework-mcp-server', { HOMEWORK_MAIN_SERVER_URL: '' });
  expect(await unset.call('get_recent_practices', student)).toContain('HOMEWORK_MAIN_SERVER_URL');
});
