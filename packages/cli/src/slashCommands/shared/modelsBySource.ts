import {
  MAIN_SOURCE,
  type ModelMetrics,
  type ModelMetricsCore,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';

export interface ModelRow {
  key: string;
  label: string;
  metrics: ModelMetricsCore;
}

/**
 * The rows of the statistics by model. Once a subagent has asked a model, each model is split by who
 * asked it.
 */
export function flattenModelsBySource(models: Readonly<Record<string, ModelMetrics>>): ModelRow[] {
  const isSplit = Object.values(models).some(({ bySource }) =>
    Object.keys(bySource).some(source => source !== MAIN_SOURCE),
  );
  return Object.entries(models).flatMap(([name, metrics]): ModelRow[] => {
    if (metrics.api.totalRequests <= 0) return [];
    const label = normalizeModelName(name);
    const sources = Object.entries(metrics.bySource);
    if (!isSplit || sources.length === 0) {
      return [{ key: name, label, metrics: metrics.bySource[MAIN_SOURCE] ?? metrics }];
    }
    return sortSources(sources).map(([source, ofSource]) => ({
      key: `${name}::${source}`,
      label: `${label} (${source})`,
      metrics: ofSource,
    }));
  });
}

/** Routers put the maker before the name, which the narrow table has no room for. */
function normalizeModelName(name: string): string {
  return name.slice(name.lastIndexOf('/') + 1) || name;
}

function sortSources<T>(sources: ReadonlyArray<[string, T]>): Array<[string, T]> {
  const rank = (source: string) => (source === MAIN_SOURCE ? 0 : 1);
  return sources.toSorted(([a], [b]) => rank(a) - rank(b) || a.localeCompare(b));
}
