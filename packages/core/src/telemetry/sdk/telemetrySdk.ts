// The border to telemetry export. The log functions fill whatever is installed here and know no
// telemetry library, so none is loaded while export is switched off.
import type { ModelSlashCommandEvent } from '../events/interfaceEvents.ts';
import type { TelemetryConfig } from '../telemetryConfig.ts';

/**
 * Values are `unknown`, so the compiler promises an implementation nothing about them: it has to
 * cope with whatever a caller puts in.
 */
export type TelemetryAttributes = Record<string, unknown>;

/** A look into what a chat has asked to remember. */
export interface ChannelMemoryRecall {
  /** Of the words of its entries. */
  cache: 'hit' | 'miss' | 'none';
  result: 'selected' | 'empty' | 'error';
  durationMs: number;
  /**
   * The type does not tie this to `result`, so whoever builds the object keeps the two in
   * agreement.
   */
  selectedCount: number;
}

/**
 * No member is optional, so a new recorder added here has to be added to each implementation
 * before the code compiles again. Most recorders take the session's config first; the last two
 * take none and get only what they measure.
 */
export interface TelemetryExport {
  /** Takes one log record. */
  emit(body: string, attributes: TelemetryAttributes): void;
  /** What every record of a session carries. */
  commonAttributes(config: TelemetryConfig): TelemetryAttributes;

  recordToolCallMetrics(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { function_name: string; success: boolean; status?: string },
  ): void;
  recordApiResponseMetrics(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { model: string; status_code?: number },
  ): void;
  recordApiErrorMetrics(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { model: string; status_code?: number; error_type?: string },
  ): void;
  /**
   * One call covers one phase, so a request measured in both phases needs two calls.
   */
  recordApiRequestBreakdown(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { model: string; phase: 'first_token' | 'answer' },
  ): void;
  recordFileOperationMetric(
    config: TelemetryConfig,
    attributes: {
      operation: string;
      lines?: number;
      mimetype?: string;
      extension?: string;
      programming_language?: string;
    },
  ): void;
  recordChatCompressionMetrics(
    config: TelemetryConfig,
    attributes: { tokens_before: number; tokens_after: number },
  ): void;
  recordContentRetry(config: TelemetryConfig): void;
  recordContentRetryFailure(config: TelemetryConfig): void;
  recordApiRetry(config: TelemetryConfig, attributes: { model: string }): void;
  recordSubagentExecutionMetrics(
    config: TelemetryConfig,
    subagentName: string,
    status: string,
    terminateReason?: string,
  ): void;
  recordModelSlashCommand(config: TelemetryConfig, event: ModelSlashCommandEvent): void;
  recordArenaSessionStartedMetrics(config: TelemetryConfig): void;
  recordArenaAgentCompletedMetrics(
    config: TelemetryConfig,
    modelId: string,
    status: string,
    durationMs: number,
    inputTokens: number,
    outputTokens: number,
  ): void;
  /**
   * The optional values are positional: to name a winner without a backend or a duration, a caller
   * passes `undefined` in both places before it.
   */
  recordArenaSessionEndedMetrics(
    config: TelemetryConfig,
    status: string,
    displayBackend?: string,
    durationMs?: number,
    winnerModelId?: string,
  ): void;
  recordMemoryExtractMetrics(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { trigger: string; status: string; patches_count: number },
  ): void;
  recordMemoryDreamMetrics(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { trigger: string; status: string; deduped_entries: number },
  ): void;
  recordMemoryRecallMetrics(
    config: TelemetryConfig,
    durationMs: number,
    attributes: { strategy: string; docs_selected: number },
  ): void;
  recordMemoryRecallDeliveryMetrics(
    config: TelemetryConfig,
    latencyMs: number,
    attributes: {
      phase: string;
      delivery_point: string;
      discard_reason?: string;
      strategy: string;
    },
  ): void;
  recordChannelMemoryRecallMetrics(observation: ChannelMemoryRecall): void;
  recordRepeatedToolFailureGuardMetrics(attributes: {
    route: string;
    mode: string;
    phase_before: string;
    phase_after: string;
    decision: string;
    failure_count_bucket: string;
    batch_count_bucket: string;
    reset_reason?: string;
    terminal_status?: string;
    execution_status?: string;
    tool_type?: string;
  }): void;
}

/**
 * Replaces what was installed without telling it, so whoever installed the earlier export still
 * has to shut it down. `undefined` turns reporting off for later callers.
 */
export function setTelemetryExport(value: TelemetryExport | undefined): void {
  installed = value;
}

/**
 * Gives `undefined` while export is off, so callers have to allow for that. A result that is kept
 * goes stale when another export is installed.
 */
export function getTelemetryExport(): TelemetryExport | undefined {
  return installed;
}

/**
 * Becomes true with the installation alone and says nothing about whether a record has been taken
 * yet.
 */
export function isTelemetrySdkInitialized(): boolean {
  return installed !== undefined;
}

/**
 * One export for the whole module, shared by all sessions of the process. The functions above may
 * name it before its declaration because they read it only when called; a call during an import
 * cycle, before this line has run, would throw.
 */
let installed: TelemetryExport | undefined;
