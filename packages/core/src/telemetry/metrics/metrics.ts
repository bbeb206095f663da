/** Feeds the figures that are exported. Loaded only while telemetry runs. */
import { type Attributes, type Counter, type Histogram, metrics } from '@opentelemetry/api';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';
import type { TelemetryExport } from '../sdk/telemetrySdk.ts';
import type { TelemetryConfig } from '../telemetryConfig.ts';
import {
  COUNTER_DEFINITIONS,
  type CounterName,
  HISTOGRAM_DEFINITIONS,
  type HistogramName,
} from './metricDefinitions.ts';

/**
 * Optional fields may be passed on as they are, because `undefined` is allowed here and
 * `withoutGaps` removes it before the library sees it.
 */
type Given = Readonly<Record<string, string | number | boolean | undefined>>;

/**
 * Derived from `TelemetryExport`, so the signatures of the recorders are kept there and the
 * parameters below get their types from it.
 */
export type MetricRecorders = Omit<TelemetryExport, 'emit' | 'commonAttributes'>;

/** Makes the instruments, and what writes into them. */
export function initializeMetrics(
  common: (config: TelemetryConfig) => Attributes,
): MetricRecorders {
  // The meter comes from the globally registered provider, which must be in place by now. Before
  // that the API hands out a meter that does nothing, and instruments made from it stay mute even
  // when a provider follows.
  const meter = metrics.getMeter(SERVICE_NAME);
  // Each instrument is made once and kept for as long as the recorders live. The recorders reach
  // it by name through `count` and `measure`.
  const counters = new Map<CounterName, Counter>();
  const histograms = new Map<HistogramName, Histogram>();
  for (const [name, options] of entriesOf(COUNTER_DEFINITIONS)) {
    counters.set(name, meter.createCounter(name, options));
  }
  for (const [name, options] of entriesOf(HISTOGRAM_DEFINITIONS)) {
    histograms.set(name, meter.createHistogram(name, options));
  }
  // Adds one unless an amount is given. The `?.` satisfies the type of `Map.get`: every
  // `CounterName` has been filled in above. Counters only go up, so the amount must not be
  // negative.
  const count = (name: CounterName, attributes: Given, value = 1) =>
    counters.get(name)?.add(value, withoutGaps(attributes));
  // The histograms are declared as INT, so fractions are rounded first: 12.6 ms is recorded as 13,
  // and 0.4 ms as 0.
  const measure = (name: HistogramName, value: number, attributes: Given) =>
    histograms.get(name)?.record(Math.round(value), withoutGaps(attributes));
  // Asks `common` anew for every measurement instead of keeping its first answer. The cast is
  // needed because `Attributes` also allows arrays, which `Given` does not.
  const of = (config: TelemetryConfig): Given => common(config) as Given;

  return {
    recordToolCallMetrics: (config, durationMs, attributes) => {
      // A given status wins; otherwise `success` decides, so `{ success: false }` becomes 'error'.
      // It is spread last below, or an undefined `status` among the attributes would replace it.
      const status = attributes.status ?? (attributes.success ? 'success' : 'error');
      count('tarn-code.tool.call.count', { ...of(config), ...attributes, status });
      const { function_name } = attributes;
      // Takes only the name of the function along. Each distinct set of attributes gets a full row
      // of buckets, so further attributes would multiply what is exported.
      measure('tarn-code.tool.call.latency', durationMs, { ...of(config), function_name });
    },
    // The default applies when no status code came with the answer, so that such answers can still
    // be told from errors in the shared counter.
    recordApiResponseMetrics: (config, durationMs, { model, status_code = 'ok' as const }) => {
      count('tarn-code.api.request.count', { ...of(config), model, status_code });
      measure('tarn-code.api.request.latency', durationMs, { ...of(config), model });
    },
    recordApiErrorMetrics: (config, durationMs, { model, status_code, error_type }) => {
      // Writes into the same counter as answers do, so its sum over all status codes covers both.
      // Missing details become 'error' and 'unknown' rather than gaps, which keeps failures
      // recognisable.
      count('tarn-code.api.request.count', {
        ...of(config),
        model,
        status_code: status_code ?? 'error',
        error_type: error_type ?? 'unknown',
      });
      // Failed requests share the histogram with answered ones, and no attribute separates them
      // there.
      measure('tarn-code.api.request.latency', durationMs, { ...of(config), model });
    },
    recordApiRequestBreakdown: (config, durationMs, attributes) =>
      measure('tarn-code.api.request.breakdown', durationMs, { ...of(config), ...attributes }),
    // `lines` is taken out so that it does not become an attribute: each different number would
    // open a series of its own.
    recordFileOperationMetric: (config, { lines: _lines, ...attributes }) =>
      void count('tarn-code.file.operation.count', { ...of(config), ...attributes }),
    recordChatCompressionMetrics: (config, { tokens_before, tokens_after }) => {
      count('tarn-code.chat.compression.count', of(config));
      // Both amounts go into one counter under different moments. Shrinking 80,000 tokens to
      // 20,000 adds 80,000 to 'before' and 20,000 to 'after'; the 60,000 saved are the difference
      // between the two series.
      const add = (moment: string, tokens: number) =>
        count('tarn-code.chat.compression.tokens', { ...of(config), moment }, tokens);
      add('before', tokens_before);
      add('after', tokens_after);
    },
    recordContentRetry: config => void count('tarn-code.content.retry.count', of(config)),
    recordContentRetryFailure: config =>
      void count('tarn-code.content.retry_failure.count', of(config)),
    recordApiRetry: (config, { model }) =>
      void count('tarn-code.api.retry.count', { ...of(config), model }),
    recordSubagentExecutionMetrics: (config, subagent_name, status, terminate_reason) =>
      void count('tarn-code.subagent.execution.count', {
        ...of(config),
        subagent_name,
        status,
        terminate_reason,
      }),
    recordModelSlashCommand: config =>
      void count('tarn-code.slash_command.model.count', of(config)),
    recordArenaSessionStartedMetrics: config =>
      void count('tarn-code.arena.session.started.count', of(config)),
    recordArenaAgentCompletedMetrics: (config, model_id, status, duration, input, output) => {
      count('tarn-code.arena.agent.count', { ...of(config), status, model_id });
      measure('tarn-code.arena.agent.duration', duration, { ...of(config), model_id });
      // The shorthand keys become the values of `type`. With 1,200 tokens of input and none of
      // output, only 'input' is written, and no empty 'output' series appears.
      for (const [type, tokens] of Object.entries({ input, output })) {
        if (tokens <= 0) continue;
        count('tarn-code.arena.agent.tokens', { ...of(config), model_id, type }, tokens);
      }
    },
    recordArenaSessionEndedMetrics: (config, status, display_backend, duration, model_id) => {
      count('tarn-code.arena.session.count', { ...of(config), status, display_backend });
      // An arena without a known duration is still counted above, but adds nothing to the
      // histogram. A duration of 0 is recorded.
      if (duration !== undefined) {
        measure('tarn-code.arena.session.duration', duration, { ...of(config), status });
      }
      // Without a winner there is no model id, so this counter can stay behind that of ended
      // arenas.
      if (model_id) count('tarn-code.arena.result.selected.count', { ...of(config), model_id });
    },
    recordMemoryExtractMetrics: (config, durationMs, { trigger, status }) => {
      count('tarn-code.memory.extract.count', { ...of(config), trigger, status });
      measure('tarn-code.memory.extract.duration', durationMs, { ...of(config), trigger, status });
    },
    recordMemoryDreamMetrics: (config, durationMs, { trigger, status }) => {
      count('tarn-code.memory.dream.count', { ...of(config), trigger, status });
      measure('tarn-code.memory.dream.duration', durationMs, { ...of(config), trigger, status });
    },
    recordMemoryRecallMetrics: (config, durationMs, { strategy }) => {
      count('tarn-code.memory.recall.count', { ...of(config), strategy });
      measure('tarn-code.memory.recall.duration', durationMs, { ...of(config), strategy });
    },
    recordMemoryRecallDeliveryMetrics: (config, latencyMs, attributes) => {
      // One set serves both instruments, so their series can be matched. An attribute of the event
      // wins over a common one of the same name.
      const all = { ...of(config), ...attributes };
      count('tarn-code.memory.recall.delivery.count', all);
      measure('tarn-code.memory.recall.delivery.latency', latencyMs, all);
    },
    // No config is passed, so the common attributes are absent here. The two numbers are split off
    // as values to measure; what remains describes them.
    recordChannelMemoryRecallMetrics: ({ durationMs, selectedCount, ...attributes }) => {
      count('tarn-code.channel.memory.recall.count', attributes);
      measure('tarn-code.channel.memory.recall.duration', durationMs, attributes);
      measure('tarn-code.channel.memory.recall.selected', selectedCount, attributes);
    },
    recordRepeatedToolFailureGuardMetrics: attributes =>
      void count('tarn-code.tool_failure_guard.count', attributes),
  };
}

/**
 * Drops only `undefined`: `false`, 0 and empty strings stay. `{ model: 'a', status: undefined }`
 * becomes `{ model: 'a' }`.
 */
function withoutGaps(attributes: Given): Attributes {
  return Object.fromEntries(Object.entries(attributes).filter(([, value]) => value !== undefined));
}

function entriesOf<Name extends string, Value>(
  table: Readonly<Record<Name, Value>>,
): Array<[Name, Value]> {
  // `Object.entries` gives its keys as plain strings. The cast holds as long as the table has no
  // keys beyond those of its type.
  return Object.entries(table) as Array<[Name, Value]>;
}
