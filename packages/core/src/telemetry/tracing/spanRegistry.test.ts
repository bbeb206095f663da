/*
 * Checks the registry from outside, by what reaches an in-memory exporter. The first test drives
 * the sweep with fake timers and follows which spans it ends and which it spares. The second runs
 * many interactions and asks the garbage collector whether their spans can be freed. Both share
 * one exporter and the registry's module state, so these are emptied after each test.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { context, type Span, trace } from '@opentelemetry/api';
import {
  InMemorySpanExporter,
  NodeTracerProvider,
  SimpleSpanProcessor,
} from '@opentelemetry/sdk-trace-node';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestSession } from '../testSession.ts';
import { runInInteractionSpan } from './interactionSpans.ts';
import { endOpenSpans, endSpan, recordActivity } from './spanRegistry.ts';
import { startSpan } from './startSpan.ts';

const MINUTE_MS = 60_000;
const exporter = new InMemorySpanExporter();
const session = {
  ...createTestSession(),
  getTelemetryUserId: () => 'ada',
  getApprovalMode: () => 'default',
};

beforeEach(() => {
  new NodeTracerProvider({ spanProcessors: [new SimpleSpanProcessor(exporter)] }).register();
});

afterEach(() => {
  vi.useRealTimers();
  // The registry outlives a test, so its open spans are ended here, before the reset throws away
  // what that exports.
  endOpenSpans();
  exporter.reset();
  trace.disable();
  context.disable();
});

test('what nothing happens in ends by itself, unless something in it still waits', () => {
  vi.useFakeTimers();
  const within = (parent: Span) => ({ parent: trace.setSpan(context.active(), parent) });
  const forgotten = startSpan('forgotten', {});
  const slow = startSpan('slow', {});
  const asking = startSpan('asking', {});
  const question = startSpan('question', {}, { ...within(asking), isWaiting: true });
  vi.advanceTimersByTime(20 * MINUTE_MS);
  // At minute 20 the child renews slow as well, so slow is due only after minute 50, while
  // forgotten goes after minute 30.
  recordActivity(startSpan('answer', {}, within(slow)).spanContext().spanId);
  vi.advanceTimersByTime(15 * MINUTE_MS);
  const ended = () => exporter.getFinishedSpans().map(({ name }) => name);
  expect(ended()).toEqual(['forgotten']);
  vi.advanceTimersByTime(60 * MINUTE_MS);
  expect(ended()).toEqual(['forgotten', 'slow', 'answer']);

  // The sweep has ended forgotten already, so ending it again must export nothing.
  for (const span of [question, asking, forgotten]) endSpan(span);
  expect(ended().slice(3)).toEqual(['question', 'asking']);
});

test('nothing is left of 10,000 prompts', async () => {
  const spans: Array<WeakRef<Span>> = [];
  for (let prompt = 0; prompt < 10_000; prompt++) {
    const options = { promptId: `p${prompt}`, messageType: 'userQuery', model: 'm1' };
    await runInInteractionSpan(session, options, async () => {
      const span = trace.getActiveSpan();
      if (span) spans.push(new WeakRef(span));
      return { reason: 'finished' };
    });
    // The exporter holds on to finished spans, which would keep them from being collected.
    exporter.reset();
  }
  expect(spans).toHaveLength(10_000);
  setFlagsFromString('--expose-gc');
  const collectGarbage: () => void = runInNewContext('gc');
  // The last one may still stand on the stack.
  await vi.waitFor(() => {
    collectGarbage();
    expect(spans.filter(span => span.deref()).length).toBeLessThan(10);
  });
});
