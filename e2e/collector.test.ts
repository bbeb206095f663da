import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import {
  startGrpcCollector,
  startOtlpCollector,
} from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { expect, onTestFinished, test } from 'vitest';
import { makeRelease } from './support/releases.ts';
import { runTarn } from './support/runTarn.ts';

const MARKER = 'pineapple';

async function startSession(telemetry: object) {
  const home = createTestHome();
  home.trustProject();
  home.write('a.txt', `the ${MARKER} file`);
  home.write(join(home.tarnHome, 'settings.json'), { telemetry: { enabled: true, ...telemetry } });
  const read = (file: string) => ({ name: 'read_file', arguments: { file_path: file } });
  const model = await startModelServer([
    { toolCalls: [read(join(home.project, 'a.txt')), read(join(home.project, `${MARKER}.txt`))] },
    { text: `The ${MARKER} is done.` },
  ]);
  onTestFinished(async () => {
    await model.close();
    home.remove();
  });
  const env: Record<string, string> = { ...model.env };
  return { home, env };
}

async function answerOnce({ home, env }: { home: TestHome; env: Record<string, string> }) {
  const run = await runTarn(['-p', `Read the ${MARKER}`], { home, env });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: `The ${MARKER} is done.\n` });
  return run;
}

test('a collector sees one trace for a prompt, and not what it says', async () => {
  const collector = await startOtlpCollector();
  onTestFinished(collector.close);
  const session = await startSession({
    ...{ otlpEndpoint: collector.url, otlpProtocol: 'http', resourceAttributes: { team: 'a' } },
  });
  session.env['OTEL_EXPORTER_OTLP_HEADERS'] = 'x-password=secret';
  await answerOnce(session);

  const spans = collector.spans();
  const named = (name: string) => spans.filter(span => span.name === `tarn-code.${name}`);
  const [interaction, ...others] = named('interaction');
  expect(others).toEqual([]);
  expect(interaction).toMatchObject({
    parentSpanId: undefined,
    attributes: { 'tarn-code.message_type': 'userQuery', 'interaction.sequence': 1 },
  });
  const children = [...named('model_request'), ...named('tool')];
  expect(named('model_request')).toHaveLength(2);
  expect(named('tool')).toHaveLength(2);
  expect(named('tool').filter(span => span.status === 2)).toHaveLength(1);
  for (const { traceId, parentSpanId } of children) {
    expect([traceId, parentSpanId]).toEqual([interaction?.traceId, interaction?.spanId]);
  }
  const input = Number(named('model_request')[0]?.attributes['gen_ai.usage.input_tokens']);
  expect(input).toBeGreaterThan(0);
  expect(new Set(spans.map(span => span.spanId)).size).toBe(spans.length);
  expect(new Set(spans.map(span => span.attributes['session.id'])).size).toBe(1);

  const bodies = collector.records().map(({ body }) => body);
  expect(bodies).toEqual(expect.arrayContaining(['Session started.', 'Session ended.']));
  expect(collector.metricNames()).toEqual(
    expect.arrayContaining(['tarn-code.tool.call.count', 'tarn-code.process.memory']),
  );
  expect(collector.headers[0]).toMatchObject({ 'x-password': 'secret' });
  expect(collector.text()).toContain('"team"');
  expect(collector.text()).not.toContain(MARKER);
});

test.each([false, true])(
  'a collector also sees the last turn in an editor, daemon: %s',
  async isDaemon => {
    const collector = await startOtlpCollector();
    onTestFinished(collector.close);
    const { home, env } = await startSession({ otlpEndpoint: collector.url, otlpProtocol: 'http' });
    const client = await AcpTestClient.start({ home, env, isDaemon });
    const { sessionId } = await client.newSession(home.project);
    await client.prompt(sessionId, `Read the ${MARKER}`);
    client.child.kill('SIGTERM');
    expect(await client.ended).toMatchObject({ code: 0 });
    const names = collector.spans().map(({ name }) => name);
    expect(names).toContain('tarn-code.interaction');
    expect(collector.records().map(({ body }) => body)).toContain('Session ended.');
  },
);

test('with the consent of the user the trace holds what was said', async () => {
  const collector = await startOtlpCollector();
  onTestFinished(collector.close);
  await answerOnce(
    await startSession({
      ...{ otlpEndpoint: collector.url, otlpProtocol: 'http' },
      includeSensitiveSpanAttributes: true,
    }),
  );
  const requests = collector.spans().filter(({ name }) => name === 'tarn-code.model_request');
  expect(requests[0]?.attributes['gen_ai.input.messages']).toContain(`Read the ${MARKER}`);
  expect(requests[1]?.attributes['gen_ai.input.messages']).toContain(`the ${MARKER} file`);
  expect(JSON.parse(String(requests[1]?.attributes['gen_ai.output.messages']))).toEqual([
    {
      role: 'assistant',
      parts: [{ type: 'text', content: `The ${MARKER} is done.` }],
      finish_reason: 'stop',
    },
  ]);
  const interaction = collector.spans().find(({ name }) => name === 'tarn-code.interaction');
  expect(interaction?.attributes['new_context']).toBe(`[USER PROMPT]\nRead the ${MARKER}`);
  expect(interaction?.attributes['gen_ai.output.messages']).toBe(
    requests[1]?.attributes['gen_ai.output.messages'],
  );
  const tool = collector.spans().find(({ name }) => name === 'tarn-code.tool');
  expect(tool?.attributes['gen_ai.tool.call.arguments']).toContain('file_path');
  expect(tool?.attributes['gen_ai.tool.call.result']).toContain(`the ${MARKER} file`);
});

test('a streamed answer of the other protocol is put together as well', async () => {
  const collector = await startOtlpCollector();
  const home = createTestHome();
  const model = await startModelServer([{ text: ['Well ', 'done.'] }]);
  onTestFinished(async () => {
    await collector.close();
    await model.close();
    home.remove();
  });
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: {
      ...{ enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
      includeSensitiveSpanAttributes: true,
    },
  });
  const run = await runTarn(['-p', 'go'], { home, env: model.anthropicEnv });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: 'Well done.\n' });
  const request = collector.spans().find(({ name }) => name === 'tarn-code.model_request');
  expect(request?.attributes['gen_ai.output.messages']).toContain('"Well done."');
});

test('the trace tells a repeated request, and why a call did not do its work', async () => {
  const collector = await startOtlpCollector();
  const home = createTestHome();
  home.trustProject();
  const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
  const model = await startModelServer([
    { status: 500, error: { message: 'down' } },
    call('write_file', { file_path: join(home.project, 'new.txt'), content: 'x' }),
    call('read_file', { file_path: join(home.project, 'missing.txt') }),
    { text: 'Done.' },
  ]);
  onTestFinished(async () => {
    await collector.close();
    await model.close();
    home.remove();
  });
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
  });
  const run = await runTarn(['-p', 'go'], { home, env: model.env });
  expect(run, run.stderr).toMatchObject({ code: 0 });
  const read = (span: string, attribute: string) =>
    collector
      .spans()
      .filter(({ name }) => name === `tarn-code.${span}`)
      .map(({ attributes }) => attributes[attribute]);
  expect(read('model_request', 'tarn-code.attempt')).toEqual([1, 2, 1, 1]);
  expect(read('tool', 'tool.failure_kind')).toEqual(['non_interactive_denied', 'tool_error']);
});

test('hooks, agents and commands have their place in the trace', async () => {
  const collector = await startOtlpCollector();
  const home = createTestHome();
  home.trustProject();
  const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
  const model = await startModelServer([
    { when: { lastMessage: 'find it' }, text: 'Found.' },
    call('agent', { description: 'find it', prompt: 'find it', subagent_type: 'Explore' }),
    call('run_shell_command', { command: 'echo "<$TRACEPARENT>"' }),
    { text: 'Done.' },
  ]);
  onTestFinished(async () => {
    await collector.close();
    await model.close();
    home.remove();
  });
  const hook = [{ hooks: [{ type: 'command', command: 'true' }] }];
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
    outboundCorrelation: { propagateTraceContext: true },
    hooks: { UserPromptSubmit: hook, PreToolUse: [{ matcher: 'Bash', ...hook[0] }] },
  });
  const run = await runTarn(['--yolo', '-p', 'go'], { home, env: model.env });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: 'Done.\n' });

  const spans = collector.spans();
  const draw = (parent: string | undefined, depth: number): string[] =>
    spans
      .filter(({ parentSpanId }) => parentSpanId === parent)
      .flatMap(({ name, spanId }) => [
        `${'  '.repeat(depth)}${name.replace('tarn-code.', '')}`,
        ...draw(spanId, depth + 1),
      ]);
  expect(draw(undefined, 0)).toEqual([
    'interaction',
    ...['  hook', '  model_request', '    POST', '  tool', '    hook', '    tool.execution'],
    ...['      subagent', '        model_request', '          POST'],
    ...['  model_request', '    POST', '  tool', '    hook', '    tool.execution'],
    ...['  model_request', '    POST'],
  ]);
  const command = spans.find(
    ({ name, attributes }) =>
      name === 'tarn-code.tool.execution' && attributes['tool.name'] === 'run_shell_command',
  );
  const traceparent = `<00-${command?.traceId}-${command?.spanId}-01>`;
  expect(model.requests.at(-1)?.lastMessage).toContain(traceparent);
});

test('over gRPC all three signals arrive compressed', async () => {
  const collector = await startGrpcCollector();
  onTestFinished(collector.close);
  await answerOnce(await startSession({ otlpEndpoint: collector.url }));
  const services = collector.calls.map(({ path }) => path.split('/').at(-2)?.split('.').at(-1));
  expect([...new Set(services)].sort()).toEqual(['LogsService', 'MetricsService', 'TraceService']);
  for (const call of collector.calls) {
    expect(call).toMatchObject({ encoding: 'gzip', isCompressed: true });
  }
});

test('a file takes everything, for its owner alone', async () => {
  const session = await startSession({ outfile: 'set below' });
  const outfile = join(session.home.home, 'telemetry', 'out.json');
  const settings = { telemetry: { enabled: true, outfile } };
  session.home.write(join(session.home.tarnHome, 'settings.json'), settings);
  await answerOnce(session);
  const text = readFileSync(outfile, 'utf8');
  for (const part of ['tarn-code.interaction', 'Session ended.', 'tarn-code.tool.call.count']) {
    expect(text).toContain(part);
  }
  expect(statSync(outfile).mode & 0o777).toBe(0o600);
});

test('a collector that never answers costs three seconds at the end, and no answer', async () => {
  const server = createServer(() => {});
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const address = server.address();
  const port = typeof address === 'object' ? address?.port : 0;
  const otlpEndpoint = `http://127.0.0.1:${port}`;
  const startedAt = Date.now();
  await answerOnce(await startSession({ otlpEndpoint, otlpProtocol: 'http' }));
  expect(Date.now() - startedAt).toBeLessThan(15_000);
});

test('while it is off nothing of it is read', async () => {
  const session = await startSession({ enabled: false });
  const program = makeRelease(join(session.home.home, 'program'), '1.0.0');
  const files = readdirSync(join(program, 'dist')).filter(name => /^(?:telemetry|sdk)/.test(name));
  expect(files.length).toBeGreaterThan(1);
  for (const name of files) rmSync(join(program, 'dist', name));
  const run = await promisify(execFile)(process.execPath, [join(program, 'index.js'), '-p', 'hi'], {
    ...{ cwd: session.home.project, env: { ...session.home.env, ...session.env } },
  });
  expect(run.stdout).toBe(`The ${MARKER} is done.\n`);
});

test('without a place to go to nothing starts, and the user is told once', async () => {
  const { stderr } = await answerOnce(await startSession({}));
  expect(stderr.match(/has nowhere to go/g)).toHaveLength(1);
});
