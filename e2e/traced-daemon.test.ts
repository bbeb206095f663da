/*
 * Sends a prompt with a trace header to a daemon, waits for the turn to complete, stops the daemon
 * and checks how the collected spans hang together. The expected chain runs from the caller's span
 * to the request, the dispatch and then the prompt.
 */
import { join } from 'node:path';
import { startOtlpCollector } from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { expect, test } from 'vitest';
import { readEvents, startDaemon } from './support/daemon.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { DONE } from './support/steps.ts';

useModelAndHome({ git: false });

const TRACE_ID = '0af7651916cd43dd8448eb211c80319c';

test('a request, the work of its agent and the answer of the model are one trace', async () => {
  const collector = await startOtlpCollector();
  endAfterTest(collector.close);
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
  });
  const daemon = await startDaemon();
  const { body: session } = await daemon.call('POST', '/session', {});
  server.addSteps(DONE);
  const { body } = await daemon.call(
    'POST',
    `/session/${session.sessionId}/prompt`,
    { prompt: [{ type: 'text', text: 'hi' }] },
    { traceparent: `00-${TRACE_ID}-b7ad6b7169203331-01` },
  );
  // The call returns with 202 before the turn is over. Reading on from the event id it returned
  // means that a turn_complete sent before the stream was opened is not missed.
  const headers = { 'Last-Event-ID': `${body.lastEventId}` };
  await readEvents(daemon, session.sessionId, headers, ({ type }) => type === 'turn_complete');
  await daemon.call('GET', '/session/unknown/status');
  daemon.child.kill('SIGTERM');
  // Code 0 without a signal means that the daemon handled SIGTERM and exited by itself, where an
  // unhandled one would have killed it.
  expect(await daemon.exited).toEqual([0, null]);

  const spans = collector.spans().filter(({ traceId }) => traceId === TRACE_ID);
  const find = (name: string) => spans.find(span => span.name === name);
  const [request, dispatch, prompt] = [
    'tarn-code.daemon.request',
    'prompt.dispatch',
    'tarn-code.daemon.prompt',
  ].map(find);
  // This also proves that the request span exists, so the comparison of the dispatch with it
  // cannot pass on two undefined values.
  expect(request).toMatchObject({
    parentSpanId: 'b7ad6b7169203331',
    attributes: { 'http.route': 'POST /session/:id/prompt', 'http.response.status_code': 202 },
  });
  expect(dispatch?.parentSpanId).toBe(request?.spanId);
  expect(prompt?.parentSpanId).toBe(dispatch?.spanId);
});
