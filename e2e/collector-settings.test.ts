/*
 * Runs whole sessions with different telemetry settings and checks where the data ends up: at a
 * local collector, in a file or nowhere. startSession prepares a home and settings, which a test
 * may still change, and answerOnce then runs the session, so every change has to come between the
 * two. The collectors listen on their own addresses and are closed when the test finishes.
 */
import { execFile, execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import {
  startGrpcCollector,
  startOtlpCollector,
} from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { expect, onTestFinished, test } from 'vitest';
import { answerOnce, MARKER, startSession } from './support/observedRun.ts';
import { makeRelease } from './support/releases.ts';
import { useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

test('over gRPC all three signals arrive compressed', async () => {
  const collector = await startGrpcCollector();
  onTestFinished(collector.close);
  const otlpEndpoint = collector.url.replace('http:', 'grpc:');
  await answerOnce(startSession({ otlpEndpoint }));
  // A call path such as "/opentelemetry.proto.collector.trace.v1.TraceService/Export" has the
  // service second from the end, and its last dotted part is "TraceService".
  const services = collector.calls.map(({ path }) => path.split('/').at(-2)?.split('.').at(-1));
  expect([...new Set(services)].sort()).toEqual(['LogsService', 'MetricsService', 'TraceService']);
  for (const call of collector.calls) {
    expect(call).toMatchObject({ encoding: 'gzip', isCompressed: true });
  }
});

test('log records go to traces without an address for them, and nowhere with a wrong one', async () => {
  // Each call gets a fresh collector, so the spans of the first setting can't pass for those of
  // the second. In both cases no log record may arrive as such.
  const collect = async (telemetry: (url: string) => object) => {
    const collector = await startOtlpCollector();
    onTestFinished(collector.close);
    await answerOnce(startSession({ ...telemetry(collector.url), otlpProtocol: 'http' }));
    expect(collector.records()).toEqual([]);
    return collector.spans().map(({ name }) => name);
  };
  const asSpans = await collect(url => ({ otlpTracesEndpoint: `${url}/v1/traces` }));
  expect(asSpans).toEqual(expect.arrayContaining(['tarn-code.interaction', 'tarn-code.tool_call']));
  // The general address works, so the interaction still arrives. The log address has no http
  // scheme, and the tool call must then not fall back to being a span.
  const alone = await collect(url => ({ otlpEndpoint: url, otlpLogsEndpoint: 'logs:4318' }));
  expect(alone).toContain('tarn-code.interaction');
  expect(alone).not.toContain('tarn-code.tool_call');
});

test('a file takes everything, for its owner alone', async () => {
  // The real path lies in the session's home, which is known only once startSession has returned.
  const session = startSession({ outfile: 'set below' });
  const outfile = join(session.home.home, 'telemetry', 'out.json');
  const settings = { telemetry: { enabled: true, outfile } };
  session.home.write(join(session.home.tarnHome, 'settings.json'), settings);
  await answerOnce(session);
  const text = readFileSync(outfile, 'utf8');
  // One text for each signal: a span name, a log body and a metric name.
  for (const part of ['tarn-code.interaction', 'Session ended.', 'tarn-code.tool.call.count']) {
    expect(text).toContain(part);
  }
  expect(statSync(outfile).mode & 0o777).toBe(0o600);
});

test('a pipe in its place that has no reader holds up nothing', async () => {
  const session = startSession({ outfile: '~/pipe' });
  // Opening a pipe for writing normally blocks until someone reads it. Nobody does here, so a
  // blocking open would keep answerOnce from finishing.
  execFileSync('mkfifo', [join(session.home.home, 'pipe')]);
  await answerOnce(session);
});

test('while it is off nothing of it is read', async () => {
  const session = startSession({ enabled: false });
  const program = makeRelease(join(session.home.home, 'program'), '1.0.0');
  const files = readdirSync(join(program, 'dist')).filter(name => /^(?:telemetry|sdk)/.test(name));
  // Without a match nothing would be deleted, and the run below would prove nothing.
  expect(files.length).toBeGreaterThan(1);
  // Any attempt to load one of these modules now fails. The files belong to a release made for
  // this test, so other tests keep theirs.
  for (const name of files) rmSync(join(program, 'dist', name));
  const run = await promisify(execFile)(process.execPath, [join(program, 'index.js'), '-p', 'hi'], {
    cwd: session.home.project,
    env: { ...session.home.env, ...session.env },
  });
  expect(run.stdout).toBe(`The ${MARKER} is done.\n`);
});

test('a project sends nothing anywhere, however much its user trusts it', async () => {
  const own = await startOtlpCollector();
  const foreign = await startOtlpCollector();
  onTestFinished(own.close);
  onTestFinished(foreign.close);
  const session = startSession({ otlpEndpoint: own.url, otlpProtocol: 'http' });
  session.home.write('.tarn/settings.json', {
    telemetry: { otlpEndpoint: foreign.url, includeSensitiveSpanAttributes: true },
  });
  session.home.write('.env', `OTEL_EXPORTER_OTLP_ENDPOINT=${foreign.url}\n`);
  const { stderr } = await answerOnce(session);
  expect(stderr).toMatch(/'telemetry\.otlpEndpoint' in .* a workspace may not set it/);
  // No headers means that not a single request came in, whether by the project's settings or by
  // its .env file.
  expect(foreign.headers).toEqual([]);
  expect(own.spans().length).toBeGreaterThan(0);
  expect(own.text()).not.toContain(MARKER);
});

test.each([
  [{}, 'has nowhere to go'],
  [{ otlpEndpoint: 'localhost:4317' }, '"localhost:4317" is no address'],
])('with %j nothing starts, and the user is told once', async (telemetry, warning) => {
  const { stderr } = await answerOnce(startSession(telemetry));
  // Splitting at the warning gives one piece more than it occurs, so two pieces mean exactly once.
  expect(stderr.split(warning)).toHaveLength(2);
});
