/*
 * Flattens the metrics of many models, tools and files into one object of plain sums. Figures kept
 * for each model are added up in a loop, while those of tools and files are copied, since the
 * metrics already hold them as totals.
 */
import type { SessionMetrics } from './sessionMetrics.ts';

export type SessionStats = ReturnType<typeof computeSessionStats>;

/** Totals over all models and tools. */
export function computeSessionStats({ models, tools, files }: SessionMetrics) {
  const stats = {
    totalPromptTokens: 0,
    totalCachedTokens: 0,
    totalOutputTokens: 0,
    totalThoughtsTokens: 0,
    totalTokens: 0,
    totalRequests: 0,
    totalErrors: 0,
    totalApiTimeMs: 0,
    totalToolCalls: tools.totalCalls,
    totalToolSuccess: tools.totalSuccess,
    totalToolFail: tools.totalFail,
    totalToolTimeMs: tools.totalDurationMs,
    totalLinesAdded: files.totalLinesAdded,
    totalLinesRemoved: files.totalLinesRemoved,
  };
  // Without models nothing is added and the eight sums stay 0.
  for (const { api, tokens } of Object.values(models)) {
    stats.totalPromptTokens += tokens.prompt;
    stats.totalCachedTokens += tokens.cached;
    stats.totalOutputTokens += tokens.candidates;
    stats.totalThoughtsTokens += tokens.thoughts;
    stats.totalTokens += tokens.total;
    stats.totalRequests += api.totalRequests;
    stats.totalErrors += api.totalErrors;
    stats.totalApiTimeMs += api.totalLatencyMs;
  }
  return stats;
}
