import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { startOtlpCollector } from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, onTestFinished, test } from 'vitest';
import { startPipedTarn } from './support/runTarn.ts';

async function startSession(otlpEndpoint: string): Promise<TestHome> {
  const home = createTestHome();
  home.trustProject();
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint, otlpProtocol: 'http' },
  });
  const model = await startModelServer([{ text: 'One is done.' }, { text: 'Two is done.' }]);
  onTestFinished(async () => {
    await model.close();
    home.remove();
  });
  Object.assign(home.env, model.env);
  return home;
}

/** What the debug log says of telemetry that did not arrive. */
function readComplaints(home: TestHome): string[] {
  const folder = join(home.tarnHome, 'debug');
  const [file = ''] = readdirSync(folder).filter(name => !name.startsWith('latest'));
  const lines = home.read(join(folder, file)).split('\n');
  return lines.filter(line => /\[(?:WARN|ERROR)\] \[OTEL\]/.test(line));
}

test.each([
  { does: 'refuses', limitMs: 2_500, complaint: 'ECONNREFUSED' },
  { does: 'never answers', limitMs: 4_500, complaint: 'did not answer' },
])('a collector that $does costs no answer, and no more than a moment at the end', async each => {
  const server = createServer(() => {});
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  if (each.does === 'refuses') server.close();
  else onTestFinished(() => void server.close());
  const home = await startSession(`http://127.0.0.1:${port}`);

  const run = startPipedTarn(['-p', 'go'], { home });
  await once(run.process.stdout, 'data');
  const answeredAt = Date.now();
  expect(await run.ended).toMatchObject({ code: 0, stdout: 'One is done.\n', stderr: '' });
  expect(Date.now() - answeredAt).toBeLessThan(each.limitMs);
  expect(readComplaints(home)).toEqual([expect.stringContaining(each.complaint)]);
});

test('a collector that vanishes in the middle of a session is not missed by the user', async () => {
  const collector = await startOtlpCollector();
  const home = await startSession(collector.url);
  // Everything is sent, and given up, at once.
  Object.assign(home.env, { OTEL_BSP_SCHEDULE_DELAY: '50', OTEL_BLRP_SCHEDULE_DELAY: '50' });
  home.env['OTEL_EXPORTER_OTLP_TIMEOUT'] = '100';
  const terminal = startTarn([], { home, columns: 100, rows: 40 });
  onTestFinished(terminal.close);
  await terminal.waitForText('Type a prompt');
  await terminal.type('first\n');
  await terminal.waitForText('One is done.');
  await expect.poll(() => collector.spans().length).toBeGreaterThan(0);
  await collector.close();

  await terminal.type('second\n');
  await terminal.waitForText('Two is done.');
  await expect.poll(() => readComplaints(home), { timeout: 10_000 }).toHaveLength(1);
  expect(terminal.output().toString()).not.toMatch(/telemetry|OTLP|ECONN/i);
  await terminal.type('/quit\n');
  await terminal.exit();
  expect(readComplaints(home)).toHaveLength(1);
});
