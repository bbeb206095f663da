// The figures behind the statistics, and how one event changes them.

import type { ToolCallDecision } from '../decisions.ts';
import { EVENT_API_ERROR, EVENT_API_RESPONSE, EVENT_TOOL_CALL } from '../events/eventNames.ts';

/** The source of what the main conversation asks. Other sources are named after subagents. */
export const MAIN_SOURCE = 'main';

/**
 * Running sums that countEvent and countSkillCall change in place. The optional members appear
 * with the first event that needs them, so a missing one means that nothing of its kind was
 * counted.
 */
export interface SessionMetrics {
  models: Record<string, ModelMetrics>;
  tools: ToolMetrics;
  /** Lines that the model wrote and took away. */
  files: { totalLinesAdded: number; totalLinesRemoved: number };
  skills?: SkillMetrics;
  generation?: GenerationMetrics;
  /** By run of a subagent. Only the records of sessions have these two. */
  sourceMeta?: Record<string, { name: string; type: string }>;
  sourceMetrics?: Record<string, ModelMetricsCore>;
}

/**
 * One shape for three views of the same requests: a model as a whole, one source within a model,
 * and one run of a subagent.
 */
export interface ModelMetricsCore {
  api: { totalRequests: number; totalErrors: number; totalLatencyMs: number };
  tokens: {
    prompt: number;
    candidates: number;
    total: number;
    cached: number;
    thoughts: number;
  };
}

export interface ModelMetrics extends ModelMetricsCore {
  bySource: Record<string, ModelMetricsCore>;
}

export interface ToolMetrics {
  totalCalls: number;
  totalSuccess: number;
  totalFail: number;
  totalDurationMs: number;
  /**
   * Calls that come without a decision are in none of these, so their sum can be lower than
   * totalCalls.
   */
  totalDecisions: Record<ToolCallDecision, number>;
  byName: Record<string, ToolCallStats>;
}

export interface ToolCallStats {
  count: number;
  success: number;
  fail: number;
  durationMs: number;
  decisions: Record<ToolCallDecision, number>;
}

export interface SkillMetrics {
  totalCalls: number;
  totalSuccess: number;
  totalFail: number;
  byName: Record<string, { count: number; success: number; fail: number }>;
}

/** How fast answers came, as far as the time to their first token is known. */
export interface GenerationMetrics {
  timedRequests: number;
  totalTtftMs: number;
  totalGenerationDurationMs: number;
  /** The output tokens of answers whose generation took measurable time. */
  totalThroughputOutputTokens: number;
  last: { model: string; ttftMs: number; generationDurationMs: number; outputTokens: number };
}

/** An event as it is counted here and kept in transcripts. Other fields may stand beside these. */
export interface UiTelemetryEvent {
  'event.name': string;
  'event.timestamp': string;
  duration_ms?: number;

  model?: string;
  subagent_name?: string;
  subagent_id?: string;
  subagent_type?: string;
  subagent_task_name?: string;
  input_token_count?: number;
  output_token_count?: number;
  cached_content_token_count?: number;
  thoughts_token_count?: number;
  total_token_count?: number;
  ttft_ms?: number;

  function_name?: string;
  success?: boolean;
  decision?: ToolCallDecision;
  metadata?: { model_added_lines?: number; model_removed_lines?: number };
}

export function createSessionMetrics(): SessionMetrics {
  return {
    models: createMap(),
    tools: {
      totalCalls: 0,
      totalSuccess: 0,
      totalFail: 0,
      totalDurationMs: 0,
      totalDecisions: createDecisionCounts(),
      byName: createMap(),
    },
    files: { totalLinesAdded: 0, totalLinesRemoved: 0 },
  };
}

/**
 * To be asked before countEvent, which takes whatever is no tool call for a model request.
 */
export function isCountedEvent(event: UiTelemetryEvent): boolean {
  const name = event['event.name'];
  return name === EVENT_API_RESPONSE || name === EVENT_API_ERROR || name === EVENT_TOOL_CALL;
}

/** Counts an event. With a session id the runs of subagents are kept apart, too. */
export function countEvent(
  metrics: SessionMetrics,
  event: UiTelemetryEvent,
  sessionId?: string,
): void {
  if (event['event.name'] === EVENT_TOOL_CALL) {
    countToolCall(metrics, event);
    return;
  }
  for (const bucket of findBuckets(metrics, event, sessionId)) countRequest(bucket, event);
  if (event['event.name'] === EVENT_API_RESPONSE) countGeneration(metrics, event);
}

export function countSkillCall(metrics: SessionMetrics, skill: string, success: boolean): void {
  metrics.skills ??= { totalCalls: 0, totalSuccess: 0, totalFail: 0, byName: createMap() };
  const { skills } = metrics;
  const stats = (skills.byName[skill] ??= { count: 0, success: 0, fail: 0 });
  skills.totalCalls += 1;
  skills[success ? 'totalSuccess' : 'totalFail'] += 1;
  stats.count += 1;
  stats[success ? 'success' : 'fail'] += 1;
}

/** All tokens of a request, also for providers that give no total. */
export function getTotalTokens(event: UiTelemetryEvent): number {
  // A total of 0 counts as missing, too. With 1000 input, 200 output and 50 thought tokens and no
  // total, the result is 1250; cached tokens are not added.
  return (
    event.total_token_count ||
    (event.input_token_count ?? 0) +
      (event.output_token_count ?? 0) +
      (event.thoughts_token_count ?? 0)
  );
}

export function copySessionMetrics(metrics: SessionMetrics): SessionMetrics {
  const copy = structuredClone(metrics);
  dropPrototypes(copy);
  return copy;
}

/** Takes out what a part of the process contributed. Entries that only it had disappear. */
export function subtractSessionMetrics(metrics: SessionMetrics, share: SessionMetrics): void {
  // The share must already be counted in metrics, or figures can turn negative. sourceMeta and
  // sourceMetrics are left as they are.
  const { models, tools, files, skills, generation } = share;
  // The latest answer is no sum.
  subtract(metrics, {
    models,
    tools,
    files,
    skills,
    generation: generation && { ...generation, last: undefined },
  });
  // Subtraction leaves entries at zero, so they go only now: 5 requests less a share of 5 removes
  // the model, less a share of 3 keeps it with 2.
  deleteEntries(metrics.models, model => model.api.totalRequests === 0);
  for (const { bySource } of Object.values(metrics.models)) {
    deleteEntries(bySource, source => source.api.totalRequests === 0);
  }
  deleteEntries(metrics.tools.byName, tool => tool.count === 0);
  if (metrics.skills) deleteEntries(metrics.skills.byName, skill => skill.count === 0);
  // With no timed answer left, last can only come from the share that was taken out.
  if (metrics.generation?.timedRequests === 0) delete metrics.generation;
}

function findBuckets(
  metrics: SessionMetrics,
  event: UiTelemetryEvent,
  sessionId: string | undefined,
): ModelMetricsCore[] {
  // The ??= puts new entries into metrics and hands back the same objects, so counting in a bucket
  // changes metrics itself.
  const model = (metrics.models[event.model ?? ''] ??= { ...createCore(), bySource: createMap() });
  const source = (model.bySource[event.subagent_name || MAIN_SOURCE] ??= createCore());
  const run = sessionId === undefined ? undefined : findSubagentRun(metrics, event, sessionId);
  return run ? [model, source, run] : [model, source];
}

function findSubagentRun(
  metrics: SessionMetrics,
  event: UiTelemetryEvent,
  sessionId: string,
): ModelMetricsCore | undefined {
  const id = event.subagent_id ?? getLegacySubagentId(event, sessionId);
  if (!id) return undefined;
  metrics.sourceMeta ??= createMap();
  metrics.sourceMetrics ??= createMap();
  const known = metrics.sourceMeta[id];
  // Later events may lack what an earlier one told. If the first names the task and the second
  // does not, the known name stays; the subagent's name and then the id are the last resorts.
  metrics.sourceMeta[id] = {
    name: event.subagent_task_name ?? known?.name ?? event.subagent_name ?? id,
    type: event.subagent_type ?? known?.type ?? event.subagent_name ?? '',
  };
  return (metrics.sourceMetrics[id] ??= createCore());
}

/** Requests that name no run share one for each subagent. */
function getLegacySubagentId(event: UiTelemetryEvent, sessionId: string): string | undefined {
  // Runs of reviewer in session s1 all end up under s1#reviewer, while another session gets its
  // own entry.
  return event.subagent_name ? `${sessionId}#${event.subagent_name}` : undefined;
}

function countRequest({ api, tokens }: ModelMetricsCore, event: UiTelemetryEvent): void {
  api.totalRequests += 1;
  api.totalLatencyMs += event.duration_ms ?? 0;
  // One response of 2000 ms and one error of 500 ms make 2 requests, 1 error and 2500 ms. The
  // tokens come from the response alone.
  if (event['event.name'] === EVENT_API_ERROR) {
    api.totalErrors += 1;
    return;
  }
  tokens.prompt += event.input_token_count ?? 0;
  tokens.candidates += event.output_token_count ?? 0;
  tokens.cached += event.cached_content_token_count ?? 0;
  tokens.thoughts += event.thoughts_token_count ?? 0;
  tokens.total += getTotalTokens(event);
}

function countGeneration(metrics: SessionMetrics, event: UiTelemetryEvent): void {
  // Without the time to the first token there is nothing to split the duration by, so the answer
  // is left out of these figures altogether.
  if (event.ttft_ms === undefined) return;
  // With a duration of 5000 ms and a first token after 1200 ms, generation took 3800 ms. The floor
  // of 0 covers events whose duration is missing or shorter than the time to the first token.
  const last = {
    model: event.model ?? '',
    ttftMs: event.ttft_ms,
    generationDurationMs: Math.max(0, (event.duration_ms ?? 0) - event.ttft_ms),
    outputTokens: event.output_token_count ?? 0,
  };
  metrics.generation ??= {
    timedRequests: 0,
    totalTtftMs: 0,
    totalGenerationDurationMs: 0,
    totalThroughputOutputTokens: 0,
    last,
  };
  const { generation } = metrics;
  generation.last = last;
  generation.timedRequests += 1;
  generation.totalTtftMs += last.ttftMs;
  generation.totalGenerationDurationMs += last.generationDurationMs;
  // Tokens without generation time would inflate the rate. 190 tokens in 3800 ms are 50 per
  // second; 40 more from an answer with 0 ms would make it about 60.
  if (last.generationDurationMs > 0) generation.totalThroughputOutputTokens += last.outputTokens;
}

function countToolCall({ tools, files }: SessionMetrics, event: UiTelemetryEvent): void {
  const { function_name = '', duration_ms = 0, success, decision, metadata } = event;
  const stats = (tools.byName[function_name] ??= {
    count: 0,
    success: 0,
    fail: 0,
    durationMs: 0,
    decisions: createDecisionCounts(),
  });
  tools.totalCalls += 1;
  tools.totalDurationMs += duration_ms;
  // A missing success counts as a failure, so successes and failures add up to the calls.
  tools[success ? 'totalSuccess' : 'totalFail'] += 1;
  stats.count += 1;
  stats.durationMs += duration_ms;
  stats[success ? 'success' : 'fail'] += 1;
  if (decision) {
    tools.totalDecisions[decision] += 1;
    stats.decisions[decision] += 1;
  }
  // Lines are counted whether or not the call succeeded.
  files.totalLinesAdded += metadata?.model_added_lines ?? 0;
  files.totalLinesRemoved += metadata?.model_removed_lines ?? 0;
}

/**
 * For names that come from outside: without a prototype, `constructor` and `__proto__` are names
 * like any other. No `Map`, because headless runs print the figures as JSON.
 */
function createMap<Value>(): Record<string, Value> {
  return Object.create(null);
}

function createCore(): ModelMetricsCore {
  // New objects on each call; shared ones would mix the counts of different buckets.
  return {
    api: { totalRequests: 0, totalErrors: 0, totalLatencyMs: 0 },
    tokens: { prompt: 0, candidates: 0, total: 0, cached: 0, thoughts: 0 },
  };
}

function createDecisionCounts(): Record<ToolCallDecision, number> {
  // Each decision needs its 0 here, as adding 1 to a missing figure gives NaN.
  return { accept: 0, reject: 0, modify: 0, auto_accept: 0 };
}

/** Cloning has given the maps a prototype. */
function dropPrototypes(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  Object.setPrototypeOf(value, null);
  Object.values(value).forEach(dropPrototypes);
}

function subtract(figures: object, share: object): void {
  // Walks the share, so what only figures has stays untouched. What the share leaves undefined,
  // such as last or absent skills, is passed over, and so is an entry that figures lacks.
  for (const [name, amount] of Object.entries(share)) {
    const figure: unknown = Reflect.get(figures, name);
    if (typeof figure === 'number') Reflect.set(figures, name, figure - amount);
    else if (typeof figure === 'object' && figure && amount) subtract(figure, amount);
  }
}

function deleteEntries<Value>(
  map: Record<string, Value>,
  isEmpty: (value: Value) => boolean,
): void {
  // Object.entries has made its list beforehand, so deleting during the loop skips nothing.
  for (const [name, value] of Object.entries(map)) if (isEmpty(value)) delete map[name];
}
