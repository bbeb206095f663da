/*
 * Checks that two sets of usage figures are compared by value, down to the nested parts. Each call
 * of the helpers builds new objects, so an equal result can't come from identity.
 */
import type {
  GenerationMetrics,
  ModelMetrics,
  ModelMetricsCore,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { expect, test } from 'vitest';
import { areGenerationMetricsEqual, areModelMetricsEqual } from './metricsEquality.ts';

const core = (totalRequests = 1): ModelMetricsCore => ({
  api: { totalRequests, totalErrors: 0, totalLatencyMs: 5 },
  tokens: { prompt: 1, candidates: 1, total: 2, cached: 0, thoughts: 0 },
});
/**
 * The totals at the top don't follow from the sources: `model({ main: core(2) })` still says one
 * request there, so only the source differs.
 */
const model = (bySource: Record<string, ModelMetricsCore>, requests = 1): ModelMetrics => ({
  ...core(requests),
  bySource,
});

test('figures differ when one of them, or a source, does', () => {
  expect(areModelMetricsEqual(model({ main: core() }), model({ main: core() }))).toBe(true);
  expect(areModelMetricsEqual(model({ main: core() }), model({ main: core(2) }))).toBe(false);
  expect(areModelMetricsEqual(model({ main: core() }), model({}))).toBe(false);
  // Number of sources and figures agree here; only the key differs.
  expect(areModelMetricsEqual(model({ main: core() }), model({ adam: core() }))).toBe(false);
  const generation: GenerationMetrics = {
    timedRequests: 1,
    totalTtftMs: 2,
    totalGenerationDurationMs: 3,
    totalThroughputOutputTokens: 4,
    last: { model: 'm', ttftMs: 2, generationDurationMs: 3, outputTokens: 4 },
  };
  // `last` is copied as well, so `generation` itself keeps its model.
  const other = { ...generation, last: { ...generation.last, model: 'n' } };
  expect(areGenerationMetricsEqual(undefined, undefined)).toBe(true);
  expect(areGenerationMetricsEqual(generation, undefined)).toBe(false);
  expect(areGenerationMetricsEqual(generation, structuredClone(generation))).toBe(true);
  expect(areGenerationMetricsEqual(generation, other)).toBe(false);
});
