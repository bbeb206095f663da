/*
 * Checks which rows the usage per model turns into, comparing the key and label of each row but
 * not its figures. The two builders set a request count and a map of sources, the inputs that
 * decide whether a model appears at all and whether it is split.
 */
import type {
  ModelMetrics,
  ModelMetricsCore,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { expect, test } from 'vitest';
import { flattenModelsBySource } from './modelsBySource.ts';

const core = (totalRequests = 1): ModelMetricsCore => ({
  api: { totalRequests, totalErrors: 0, totalLatencyMs: 5 },
  tokens: { prompt: 1, candidates: 1, total: 2, cached: 0, thoughts: 0 },
});
const model = (bySource: Record<string, ModelMetricsCore>, requests = 1): ModelMetrics => ({
  ...core(requests),
  bySource,
});

test('models are split by who asked them once a subagent has', () => {
  const keys = (models: Record<string, ModelMetrics>) =>
    flattenModelsBySource(models).map(({ key, label }) => [key, label]);
  const unused = model({}, 0);
  const alone = model({ main: core() });
  expect(keys({ 'maker/a': alone, b: model({}), unused })).toEqual([
    ['maker/a', 'a'],
    ['b', 'b'],
  ]);
  // The sources are given out of order: `main` has to come first and the others by name.
  const shared = model({ zoe: core(), adam: core(), main: core() });
  expect(keys({ a: alone, b: shared, c: model({}) })).toEqual([
    ['a::main', 'a (main)'],
    ['b::main', 'b (main)'],
    ['b::adam', 'b (adam)'],
    ['b::zoe', 'b (zoe)'],
    ['c', 'c'],
  ]);
});
