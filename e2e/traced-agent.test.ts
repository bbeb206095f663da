/*
 * Prompts two sessions of one agent process at the same time and reads the spans that reach a
 * local collector. Only the second prompt brings a trace of its caller. The settings are written
 * before the agent is started, and the spans are read after it has ended.
 */
import { join } from 'node:path';
import { startOtlpCollector } from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { expect, test } from 'vitest';
import { connect } from './support/acpClients.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ signedIn: true, git: false });

const TRACE_ID = '0af7651916cd43dd8448eb211c80319c';
/**
 * The fields are version, trace id, parent span id and flags. Flags of 00 mean that the caller did
 * not sample its trace, yet the span of the prompt is still expected below.
 */
const traceparent = `00-${TRACE_ID}-b7ad6b7169203331-00`;

test('sessions that share a process are told apart, and a request with a trace is part of it', async () => {
  const collector = await startOtlpCollector();
  endAfterTest(collector.close);
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, otlpEndpoint: collector.url, otlpProtocol: 'http' },
  });
  // Both prompts run at once and either may reach the model first, so the answers are matched by
  // message and not by order.
  const answer = (word: string) => ({ when: { lastMessage: word }, text: `${word} is done.` });
  server.addSteps(answer('first'), answer('second'));
  const client = await connect();
  const first = await client.newSession(home.project);
  const second = await client.newSession(home.project);
  await Promise.all([
    client.prompt(first.sessionId, 'first'),
    client.request('session/prompt', {
      sessionId: second.sessionId,
      prompt: [{ type: 'text', text: 'second' }],
      _meta: { 'tarn.daemon.traceparent': traceparent },
    }),
  ]);
  client.child.kill('SIGTERM');
  await client.ended;

  const spans = collector.spans();
  const sessionsOf = (name: string) =>
    spans.filter(span => span.name === name).map(({ attributes }) => attributes['session.id']);
  // Sorted on both sides, since the sessions may finish in either order. Equality also means
  // exactly one span of each name per session.
  const both = [first.sessionId, second.sessionId].sort();
  for (const name of ['tarn-code.interaction', 'tarn-code.model_request', 'POST']) {
    expect(sessionsOf(name).sort(), name).toEqual(both);
  }
  const prompt = spans.find(({ name }) => name === 'tarn-code.daemon.prompt');
  expect(prompt).toMatchObject({ traceId: TRACE_ID, parentSpanId: 'b7ad6b7169203331' });
  const interactions = spans.filter(({ name }) => name === 'tarn-code.interaction');
  expect(interactions.map(({ traceId }) => traceId)).not.toContain(TRACE_ID);
  expect(interactions[0]?.attributes['tarn-code.message_type']).toBe('acp_prompt');
  // The interaction keeps a trace of its own and only points to the prompt span with a link. The
  // first session brought no trace, so just the second may appear here.
  const linked = interactions.filter(({ links }) => links.includes(prompt?.spanId ?? ''));
  expect(linked.map(({ attributes }) => attributes['session.id'])).toEqual([second.sessionId]);
});
