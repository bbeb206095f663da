/** Every figure that is exported, by the name under which collectors find it. */
import { type MetricOptions, ValueType } from '@opentelemetry/api';

/**
 * Spread into the entries whose values are plain amounts. They carry no unit, and `as const` keeps
 * the object from being changed between one entry and the next.
 */
const COUNT = { valueType: ValueType.INT } as const;
/** The library itself tells nothing apart that takes longer than 10 seconds, as most slow tools do. */
const MILLISECONDS = {
  unit: 'ms',
  valueType: ValueType.INT,
  advice: {
    explicitBucketBoundaries: [
      10, 25, 50, 100, 250, 500, 1_000, 2_500, 5_000, 10_000, 30_000, 60_000, 120_000, 300_000,
      600_000, 1_800_000,
    ],
  },
};

/**
 * The keys are the exported names and also the type `CounterName`. `satisfies` checks the options
 * without widening the keys to `string`, so a misspelt name in `count` does not compile. A new
 * entry is enough to have its instrument made, since `initializeMetrics` loops over this table.
 * The two `.tokens` counters grow by amounts instead of by one, and an attribute tells their parts
 * apart: `moment` for compression, `type` for agents.
 */
export const COUNTER_DEFINITIONS = {
  'tarn-code.tool.call.count': { description: 'Tool calls.', ...COUNT },
  'tarn-code.api.request.count': { description: 'Answers and errors of models.', ...COUNT },
  'tarn-code.api.retry.count': { description: 'Repeated requests to models.', ...COUNT },
  'tarn-code.content.retry.count': { description: 'Repeats after unusable answers.', ...COUNT },
  'tarn-code.content.retry_failure.count': {
    description: 'Prompts without a usable answer in the end.',
    ...COUNT,
  },
  'tarn-code.file.operation.count': { description: 'Files that tools have changed.', ...COUNT },
  'tarn-code.chat.compression.count': { description: 'Shortened conversations.', ...COUNT },
  'tarn-code.chat.compression.tokens': {
    description: 'Tokens before and after.',
    ...COUNT,
  },
  'tarn-code.slash_command.model.count': { description: 'Changes of the model.', ...COUNT },
  'tarn-code.subagent.execution.count': { description: 'Runs of subagents.', ...COUNT },
  'tarn-code.tool_failure_guard.count': {
    description: 'Decisions about tools that fail again and again.',
    ...COUNT,
  },
  'tarn-code.arena.session.started.count': { description: 'Arenas that have begun.', ...COUNT },
  'tarn-code.arena.session.count': { description: 'Arenas that have ended.', ...COUNT },
  'tarn-code.arena.agent.count': { description: 'Agents that were done in an arena.', ...COUNT },
  'tarn-code.arena.agent.tokens': { description: 'Tokens of agents in arenas.', ...COUNT },
  'tarn-code.arena.result.selected.count': { description: 'Chosen winners.', ...COUNT },
  'tarn-code.memory.extract.count': { description: 'Looks for memories.', ...COUNT },
  'tarn-code.memory.dream.count': { description: 'Times that memories were tidied.', ...COUNT },
  'tarn-code.memory.recall.count': { description: 'Looks into the memory.', ...COUNT },
  'tarn-code.memory.recall.delivery.count': {
    description: 'Memories that came in time, or not.',
    ...COUNT,
  },
  'tarn-code.channel.memory.recall.count': {
    description: 'Looks into the memory of a chat.',
    ...COUNT,
  },
} as const satisfies Record<string, MetricOptions>;

/**
 * Durations share the 16 boundaries of `MILLISECONDS`, which make 17 buckets: a call of 45,000 ms
 * falls between 30,000 and 60,000, and whatever exceeds half an hour lands in the last one. That
 * constant has no `as const` of its own because the library wants a mutable `number[]`. The last
 * entry holds a number of entries, not a time, so it takes `COUNT` and is left with the default
 * buckets of the library.
 */
export const HISTOGRAM_DEFINITIONS = {
  'tarn-code.tool.call.latency': {
    description: 'Latency of tool calls in milliseconds.',
    ...MILLISECONDS,
  },
  'tarn-code.api.request.latency': {
    description: 'Latency of API requests in milliseconds.',
    ...MILLISECONDS,
  },
  'tarn-code.api.request.breakdown': {
    description: 'Time that each phase of an API request took.',
    ...MILLISECONDS,
  },
  'tarn-code.arena.session.duration': { description: 'Length of arenas.', ...MILLISECONDS },
  'tarn-code.arena.agent.duration': { description: 'Length of their agents.', ...MILLISECONDS },
  'tarn-code.memory.extract.duration': { description: 'Looks for memories.', ...MILLISECONDS },
  'tarn-code.memory.dream.duration': { description: 'Tidying of memories.', ...MILLISECONDS },
  'tarn-code.memory.recall.duration': { description: 'Looks into the memory.', ...MILLISECONDS },
  'tarn-code.memory.recall.delivery.latency': {
    description: 'Time until a memory was there.',
    ...MILLISECONDS,
  },
  'tarn-code.channel.memory.recall.duration': {
    description: 'Looks into the memory of a chat.',
    ...MILLISECONDS,
  },
  'tarn-code.channel.memory.recall.selected': {
    description: 'Entries that a message has got of it.',
    ...COUNT,
  },
} as const satisfies Record<string, MetricOptions>;

/**
 * Derived from the table, so that removing or renaming an entry turns its remaining uses in
 * `metrics.ts` into compile errors.
 */
export type CounterName = keyof typeof COUNTER_DEFINITIONS;
/**
 * Kept apart from `CounterName`, so a histogram's name cannot be given to `count`, nor a counter's
 * name to `measure`.
 */
export type HistogramName = keyof typeof HISTOGRAM_DEFINITIONS;
