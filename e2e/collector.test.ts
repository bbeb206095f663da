/*
 * Runs the program against a scripted model and a local collector, then reads back the spans, log
 * records and metrics that arrived. Settings come from startSession or from a settings file
 * written by the test, and the model's steps are queued before the run starts. The collector is
 * read only after the program has ended, because the last data is sent on the way out. Several
 * tests also look for MARKER, a text from the conversation, to tell whether content has leaked
 * into the telemetry.
 */
import { join } from 'node:path';
import { AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import {
  type OtlpCollector,
  startOtlpCollector,
} from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { beforeEach, expect, test } from 'vitest';
import { answerOnce, MARKER, startSession } from './support/observedRun.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { endAfterTest, home, server as model, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

let collector: OtlpCollector;

useModelAndHome({ git: false });

beforeEach(async () => {
  // The address is new for each test, which is why the tests write their telemetry settings
  // themselves instead of sharing them.
  collector = await startOtlpCollector();
  endAfterTest(collector.close);
});

test('a collector sees one trace for a prompt, and not what it says', async () => {
  const session = startSession({
    otlpEndpoint: collector.url,
    otlpProtocol: 'http',
    resourceAttributes: { team: 'a' },
  });
  // The variable has to be set before answerOnce starts the program. Its name and value come back
  // as a request header below.
  session.env['OTEL_EXPORTER_OTLP_HEADERS'] = 'x-password=secret';
  await answerOnce(session);

  const spans = collector.spans();
  // The whole name is compared, so 'tool' doesn't also find 'tarn-code.tool.execution'.
  const named = (name: string) => spans.filter(span => span.name === `tarn-code.${name}`);
  // The rest must be empty, which proves that one prompt makes exactly one interaction.
  const [interaction, ...others] = named('interaction');
  expect(others).toEqual([]);
  expect(interaction).toMatchObject({
    parentSpanId: undefined,
    attributes: { 'tarn-code.message_type': 'userQuery', 'interaction.sequence': 1 },
  });
  const children = [...named('model_request'), ...named('tool')];
  expect(named('model_request')).toHaveLength(2);
  expect(named('tool')).toHaveLength(2);
  // Status 2 is the error status of OpenTelemetry, so one of the two tool calls fails and the
  // other doesn't.
  expect(named('tool').filter(span => span.status === 2)).toHaveLength(1);
  // Both model requests and both tool calls hang directly below the interaction, not below one
  // another.
  for (const { traceId, parentSpanId } of children) {
    expect([traceId, parentSpanId]).toEqual([interaction?.traceId, interaction?.spanId]);
  }
  // If the span is missing, the empty object makes the next check fail on NaN rather than throw
  // here.
  const request = named('model_request')[0]?.attributes ?? {};
  expect(Number(request['gen_ai.usage.input_tokens'])).toBeGreaterThan(0);
  expect(JSON.parse(String(request['tarn-code.context_usage']))).toMatchObject({ version: 1 });
  // An equal count of ids and spans shows that no span was sent twice.
  expect(new Set(spans.map(span => span.spanId)).size).toBe(spans.length);
  // A span without the attribute would add undefined as a second value beside the real id.
  expect(new Set(spans.map(span => span.attributes['session.id'])).size).toBe(1);

  const bodies = collector.records().map(({ body }) => body);
  expect(bodies).toEqual(expect.arrayContaining(['Session started.', 'Session ended.']));
  expect(collector.metricNames()).toEqual(
    expect.arrayContaining(['tarn-code.tool.call.count', 'tarn-code.process.memory']),
  );
  expect(collector.headers[0]).toMatchObject({ 'x-password': 'secret' });
  expect(collector.text()).toContain('"team"');
  expect(collector.text()).toContain('"service.instance.id"');
  expect(collector.text()).not.toContain(MARKER);
});

test.each([false, true])(
  'a collector also sees the last turn in an editor, daemon: %s',
  async isDaemon => {
    const { env } = startSession({ otlpEndpoint: collector.url, otlpProtocol: 'http' });
    const client = await AcpTestClient.start({ home, env, isDaemon });
    const { sessionId } = await client.newSession(home.project);
    await client.prompt(sessionId, `Read the ${MARKER}`);
    // The signal comes right after the answer, when spans of the last turn may still be waiting to
    // be sent. Exit code 0 and the names below show that they were sent before the process ended.
    client.child.kill('SIGTERM');
    expect(await client.ended).toMatchObject({ code: 0 });
    const names = collector.spans().map(({ name }) => name);
    expect(names).toContain('tarn-code.interaction');
    expect(collector.records().map(({ body }) => body)).toContain('Session ended.');
  },
);

test('with the consent of the user the trace holds what was said', async () => {
  await answerOnce(
    startSession({
      otlpEndpoint: collector.url,
      otlpProtocol: 'http',
      includeSensitiveSpanAttributes: true,
    }),
  );
  const requests = collector.spans().filter(({ name }) => name === 'tarn-code.model_request');
  expect(requests[0]?.attributes['gen_ai.input.messages']).toContain(`Read the ${MARKER}`);
  // The second request carries the result of the read, so the text of the file shows up in its
  // input.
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
  // The answer of the whole interaction is that of its last request, down to the same serialized
  // string.
  expect(interaction?.attributes['gen_ai.output.messages']).toBe(
    requests[1]?.attributes['gen_ai.output.messages'],
  );
  // One of the two calls fails, so the one with status 2 is passed over to get the call that has a
  // result.
  const tool = collector
    .spans()
    .find(({ name, status }) => name === 'tarn-code.tool' && status !== 2);
  expect(tool?.attributes['gen_ai.tool.call.arguments']).toContain('file_path');
  expect(tool?.attributes['gen_ai.tool.call.result']).toContain(`the ${MARKER} file`);
});

test('what the user has limited the length of is whole or missing', async () => {
  const schema = { type: 'object', properties: { count: { type: 'number' } } };
  // The arguments of this call become the answer itself, which is why the output below is the text
  // {"count":3} although the finish reason is a tool call.
  model.addSteps({ toolCalls: [{ name: 'structured_output', arguments: { count: 3 } }] });
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: {
      enabled: true,
      otlpEndpoint: collector.url,
      otlpProtocol: 'http',
      includeSensitiveSpanAttributes: true,
    },
  });
  // As compact JSON the output messages take about 100 characters and fit within 200. The input
  // messages and the context usage don't, and a value cut at 200 would no longer parse, so these
  // must be absent.
  const env = { ...model.env, OTEL_ATTRIBUTE_VALUE_LENGTH_LIMIT: '200' };
  const args = ['-p', 'count', '--json-schema', JSON.stringify(schema)];
  const run = await runTarn(args, { home, env });
  expect(run, run.stderr).toMatchObject({ code: 0 });
  const read = (name: string) =>
    collector.spans().find(span => span.name === `tarn-code.${name}`)?.attributes ?? {};
  expect(JSON.parse(String(read('interaction')['gen_ai.output.messages']))).toEqual([
    {
      role: 'assistant',
      parts: [{ type: 'text', content: '{"count":3}' }],
      finish_reason: 'tool_call',
    },
  ]);
  // The array makes the dotted name a single key. As a plain string it would be taken for a path
  // into nested objects.
  expect(read('model_request')).not.toHaveProperty(['gen_ai.input.messages']);
  expect(read('model_request')).not.toHaveProperty(['tarn-code.context_usage']);
});

test('a streamed answer of the other protocol is put together as well', async () => {
  // The two pieces are streamed one after the other, and the span must hold them as the single
  // text "Well done.".
  model.addSteps({ text: ['Well ', 'done.'] });
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: {
      enabled: true,
      otlpEndpoint: collector.url,
      otlpProtocol: 'http',
      includeSensitiveSpanAttributes: true,
    },
  });
  const run = await runTarn(['-p', 'go'], { home, env: model.anthropicEnv });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: 'Well done.\n' });
  const request = collector.spans().find(({ name }) => name === 'tarn-code.model_request');
  expect(request?.attributes['gen_ai.output.messages']).toContain('"Well done."');
});

test('the trace tells a repeated request, and why a call did not do its work', async () => {
  // The failed request is made again and gets the write_file call, the next gets read_file and the
  // last one the text. That makes four requests for one prompt. The error message carries MARKER
  // to check that it isn't passed on to the collector.
  model.addSteps(
    { status: 500, error: { message: `Can't take "${MARKER}".` } },
    call('write_file', { file_path: join(home.project, 'new.txt'), content: 'x' }),
    call('read_file', { file_path: join(home.project, 'missing.txt') }),
    { text: 'Done.' },
  );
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
  // Each attempt has a span of its own. The repeated request counts up to 2, and the count starts
  // at 1 again for the next request.
  expect(read('model_request', 'tarn-code.attempt')).toEqual([1, 2, 1, 1]);
  // Nobody can approve the write in a run with -p, so it is denied. The read is allowed but finds
  // no file.
  expect(read('tool', 'tool.failure_kind')).toEqual(['non_interactive_denied', 'tool_error']);
  expect(collector.text()).not.toContain(MARKER);
});

test('what is cancelled ends at once, and is no failure', async () => {
  model.addSteps({ text: 'Never.', hold: 'never' });
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
  });
  const run = startPipedTarn(['-p', 'go'], { home, env: model.env });
  // The interrupt must hit a request that is under way. Sent earlier, it could end the program
  // before there is a span to cancel.
  await model.waitForRequest(1);
  run.process.kill('SIGINT');
  // 130 is 128 plus 2, the number of SIGINT.
  expect(await run.ended).toMatchObject({ code: 130, stderr: 'Operation cancelled.\n' });
  const spans = collector.spans().map(({ name, status, attributes }) => ({
    name,
    status,
    reason: attributes['tarn-code.end_reason'],
  }));
  // Inner spans end before the ones around them, so the list runs from the inside out. It is
  // compared as a whole, so there may be no further span, and status 0 means that none is marked
  // as an error.
  const names = ['POST', 'tarn-code.model_request', 'tarn-code.interaction'];
  expect(spans).toEqual(names.map(name => ({ name, status: 0, reason: 'cancelled' })));
});

test('hooks, agents and commands have their place in the trace', async () => {
  // The first step answers only the request whose last message is 'find it', the one of the
  // subagent. The others are used in order by the main conversation.
  model.addSteps(
    { when: { lastMessage: 'find it' }, text: 'Found.' },
    call('agent', { description: 'find it', prompt: 'find it', subagent_type: 'Explore' }),
    call('run_shell_command', { command: 'env; echo "<$TRACEPARENT>"' }),
    { text: 'Done.' },
  );
  const hook = [{ hooks: [{ type: 'command', command: 'true' }] }];
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
    outboundCorrelation: { propagateTraceContext: true },
    hooks: { UserPromptSubmit: hook, PreToolUse: [{ matcher: 'Bash', ...hook[0] }] },
  });
  const password = 'the-password-of-the-collector';
  // The shell command prints its whole environment, so the password would reach the model if the
  // command inherited this variable.
  const env = { ...model.env, OTEL_EXPORTER_OTLP_HEADERS: `x-password=${password}` };
  const run = await runTarn(['--yolo', '-p', 'go'], { home, env });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: 'Done.\n' });
  expect(collector.headers[0]).toMatchObject({ 'x-password': password });

  const spans = collector.spans();
  // Lists the spans below a parent, each followed by its own children and indented by two spaces
  // per level. It starts with undefined, the parent of a root. A span whose parent never arrived
  // would not be drawn and so would be missed in the comparison.
  const draw = (parent: string | undefined, depth: number): string[] =>
    spans
      .filter(({ parentSpanId }) => parentSpanId === parent)
      .flatMap(({ name, spanId }) => [
        `${'  '.repeat(depth)}${name.replace('tarn-code.', '')}`,
        ...draw(spanId, depth + 1),
      ]);
  expect(draw(undefined, 0)).toEqual([
    'interaction',
    '  hook',
    '  model_request',
    '    POST',
    '  tool',
    '    hook',
    '    tool.execution',
    '      subagent',
    '        model_request',
    '          POST',
    '  model_request',
    '    POST',
    '  tool',
    '    hook',
    '    tool.execution',
    '  model_request',
    '    POST',
  ]);
  // The agent call has a tool.execution span too, so the name alone isn't enough.
  const command = spans.find(
    ({ name, attributes }) =>
      name === 'tarn-code.tool.execution' && attributes['tool.name'] === 'run_shell_command',
  );
  // The W3C form is version, trace id, parent span id and flags, where 01 means sampled. The
  // command must see its own execution span as the parent, not the tool span above it.
  const traceparent = `<00-${command?.traceId}-${command?.spanId}-01>`;
  expect(model.requests.at(-1)?.lastMessage).toContain(traceparent);
  expect(model.requests.at(-1)?.lastMessage).not.toContain(password);
});
