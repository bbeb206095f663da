import type { UiTelemetryEvent } from './usage/sessionMetrics.ts';

/** What reporting asks of the session's `Config`. */
export interface TelemetryConfig {
  getSessionId(): string;
  /** Whether texts of prompts and answers may leave the machine. */
  getTelemetryLogPromptsEnabled(): boolean;
  getTelemetrySettings(): { usageEndpoint?: string; usageStatistics?: boolean };
  getCliVersion(): string | undefined;
  getAuthType(): string | undefined;
  getModel(): string;
  getContentGeneratorConfig(): { baseUrl?: string } | undefined;
  getChannel?(): string | undefined;
  getChatRecordingService?(): TelemetryRecorder | undefined;
}

/** Writes into the session's transcript, from which a resumed session gets its statistics. */
interface TelemetryRecorder {
  recordUiTelemetryEvent?(event: UiTelemetryEvent): void;
}
