/*
 * Builds the two ends of reporting for tests: a session config with fixed answers, and an export
 * that stores calls in memory instead of sending them. A test passes the config to the code under
 * test, with the export installed or handed over, and then reads the kept records and metrics.
 * Nothing is shared between two calls of either function, so tests do not see each other's data.
 */
import type { TelemetryExport } from './sdk/telemetrySdk.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';

/** A session for tests of what is reported about it. */
export function createTestSession(parts: Partial<TelemetryConfig> = {}): TelemetryConfig {
  // The parts come last and win: `{ getModel: () => 'm2' }` changes the model and leaves the rest.
  // The optional methods of the config are absent unless a test gives them.
  return {
    getSessionId: () => 'session-1',
    getTelemetryLogPromptsEnabled: () => false,
    getTelemetrySettings: () => ({}),
    getCliVersion: () => '1.2.3',
    getAuthType: () => 'openai',
    getModel: () => 'm1',
    getContentGeneratorConfig: () => undefined,
    ...parts,
  };
}

export interface KeptTelemetry {
  records: Array<{ body: string; attributes: Record<string, unknown> }>;
  /** Each with the name of the recorder and what came after the session. */
  metrics: unknown[][];
}

/** An export that keeps what it gets. */
export function createKeepingExport(): { sdk: TelemetryExport; kept: KeptTelemetry } {
  const kept: KeptTelemetry = { records: [], metrics: [] };
  // Drops the config and puts the name first: `recordApiRetry(config, { model: 'm1' })` is kept as
  // `['apiRetry', { model: 'm1' }]`, and `recordContentRetry(config)` as `['contentRetry']`.
  const keep =
    (name: string) =>
    (_config: unknown, ...values: unknown[]): void => {
      kept.metrics.push([name, ...values]);
    };
  const sdk: TelemetryExport = {
    emit: (body, attributes) => void kept.records.push({ body, attributes }),
    commonAttributes: config => ({ 'session.id': config.getSessionId() }),
    recordToolCallMetrics: keep('toolCall'),
    recordApiResponseMetrics: keep('apiResponse'),
    recordApiErrorMetrics: keep('apiError'),
    recordApiRequestBreakdown: keep('apiBreakdown'),
    recordFileOperationMetric: keep('fileOperation'),
    recordChatCompressionMetrics: keep('chatCompression'),
    recordContentRetry: keep('contentRetry'),
    recordContentRetryFailure: keep('contentRetryFailure'),
    recordApiRetry: keep('apiRetry'),
    recordSubagentExecutionMetrics: keep('subagentExecution'),
    recordModelSlashCommand: keep('modelSlashCommand'),
    recordArenaSessionStartedMetrics: keep('arenaSessionStarted'),
    recordArenaAgentCompletedMetrics: keep('arenaAgentCompleted'),
    recordArenaSessionEndedMetrics: keep('arenaSessionEnded'),
    recordMemoryExtractMetrics: keep('memoryExtract'),
    recordMemoryDreamMetrics: keep('memoryDream'),
    recordMemoryRecallMetrics: keep('memoryRecall'),
    recordMemoryRecallDeliveryMetrics: keep('memoryRecallDelivery'),
    // These two recorders get no config, so `keep` would throw away their only argument.
    recordChannelMemoryRecallMetrics: values => void kept.metrics.push(['chatRecall', values]),
    recordRepeatedToolFailureGuardMetrics: values => void kept.metrics.push(['guard', values]),
  };
  return { sdk, kept };
}
