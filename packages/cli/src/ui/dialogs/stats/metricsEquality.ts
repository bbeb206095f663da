// Whether the figures of a session have changed, so that a view is drawn again only when they have.
import type {
  GenerationMetrics,
  ModelMetrics,
  ModelMetricsCore,
  SkillMetrics,
  ToolCallStats,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';

/**
 * Compares only the fields named here; a figure added to the type goes unnoticed until it is
 * listed.
 */
export function areModelMetricsCoreEqual(a: ModelMetricsCore, b: ModelMetricsCore): boolean {
  return (
    haveEqual(a.api, b.api, ['totalRequests', 'totalErrors', 'totalLatencyMs']) &&
    haveEqual(a.tokens, b.tokens, ['prompt', 'candidates', 'total', 'cached', 'thoughts'])
  );
}

/**
 * The parts by source are compared with the core check, so they are not searched for sources of
 * their own.
 */
export function areModelMetricsEqual(a: ModelMetrics, b: ModelMetrics): boolean {
  return (
    areModelMetricsCoreEqual(a, b) &&
    areRecordsEqual(a.bySource, b.bySource, areModelMetricsCoreEqual)
  );
}

/**
 * Decisions are an object of their own and need a second call, since comparing them with === would
 * only tell whether it is the same object.
 */
export function areToolCallStatsEqual(a: ToolCallStats, b: ToolCallStats): boolean {
  return (
    haveEqual(a, b, ['count', 'success', 'fail', 'durationMs']) &&
    haveEqual(a.decisions, b.decisions, ['accept', 'reject', 'modify', 'auto_accept'])
  );
}

export function areSkillMetricsEqual(a: SkillMetrics, b: SkillMetrics): boolean {
  return (
    haveEqual(a, b, ['totalCalls', 'totalSuccess', 'totalFail']) &&
    areRecordsEqual(a.byName, b.byName, areSkillCallStatsEqual)
  );
}

function areSkillCallStatsEqual(
  a: SkillMetrics['byName'][string],
  b: SkillMetrics['byName'][string],
): boolean {
  return haveEqual(a, b, ['count', 'success', 'fail']);
}

export function areGenerationMetricsEqual(
  a: GenerationMetrics | undefined,
  b: GenerationMetrics | undefined,
): boolean {
  // Two missing values are equal; a missing one and a present one are not.
  if (!a || !b) return a === b;
  return (
    haveEqual(a, b, [
      'timedRequests',
      'totalTtftMs',
      'totalGenerationDurationMs',
      'totalThroughputOutputTokens',
    ]) && areLastRequestsEqual(a.last, b.last)
  );
}

/**
 * The last request may be missing while the totals exist, so it has its own check.
 */
function areLastRequestsEqual(
  a: GenerationMetrics['last'] | undefined,
  b: GenerationMetrics['last'] | undefined,
): boolean {
  if (!a || !b) return a === b;
  return haveEqual(a, b, ['model', 'ttftMs', 'generationDurationMs', 'outputTokens']);
}

/**
 * Uses ===, so it fits numbers and strings; a nested object would count as changed whenever it is
 * a new one.
 */
function haveEqual<T extends object>(a: T, b: T, fields: ReadonlyArray<keyof T>): boolean {
  return fields.every(field => a[field] === b[field]);
}

function areRecordsEqual<T>(
  a: Readonly<Record<string, T>>,
  b: Readonly<Record<string, T>>,
  areEqual: (a: T, b: T) => boolean,
): boolean {
  // With equal counts, finding each name of a in b proves the names are the same, so b needs no
  // pass of its own. The order of the names doesn't matter.
  const entries = Object.entries(a);
  return (
    entries.length === Object.keys(b).length &&
    entries.every(([name, value]) => {
      // Looks at own names only, so an entry called "toString" can't be matched with the inherited
      // method.
      const other = Object.hasOwn(b, name) ? b[name] : undefined;
      return other !== undefined && areEqual(value, other);
    })
  );
}
