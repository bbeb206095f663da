import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { startOtlpCollector } from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { expect, onTestFinished, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { startPipedTarn } from './support/runTarn.ts';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ signedIn: true, git: false });

function prepareSession(otlpEndpoint: string): void {
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint, otlpProtocol: 'http' },
  });
  server.addSteps({ text: 'One is done.' }, { text: 'Two is done.' });
}

/** What the debug log says of telemetry that did not arrive. */
function readComplaints(): string[] {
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
  prepareSession(`http://127.0.0.1:${port}`);

  const run = startPipedTarn(['-p', 'go'], { home });
  await once(run.process.stdout, 'data');
  const answeredAt = Date.now();
  expect(await run.ended).toMatchObject({ code: 0, stdout: 'One is done.\n', stderr: '' });
  expect(Date.now() - answeredAt).toBeLessThan(allowedNow(each.limitMs));
  expect(readComplaints()).toEqual([expect.stringContaining(each.complaint)]);
});

test('a collector that vanishes in the middle of a session is not missed by the user', async () => {
  const collector = await startOtlpCollector();
  prepareSession(collector.url);
  // Everything is sent at once. A shorter limit would give up on a collector that is only slow.
  Object.assign(home.env, { OTEL_BSP_SCHEDULE_DELAY: '50', OTEL_BLRP_SCHEDULE_DELAY: '50' });
  home.env['OTEL_EXPORTER_OTLP_TIMEOUT'] = '3000';
  const terminal = await openTarn([], { rows: 40 });
  await terminal.type('first\n');
  await terminal.waitForText('One is done.');
  await expect.poll(() => collector.spans().length).toBeGreaterThan(0);
  await collector.close();

  await terminal.type('second\n');
  await terminal.waitForText('Two is done.');
  await expect.poll(() => readComplaints()).toHaveLength(1);
  expect(terminal.output().toString()).not.toMatch(/telemetry|OTLP|ECONN/i);
  await terminal.type('/quit\n');
  await terminal.exit();
  expect(readComplaints()).toHaveLength(1);
});
