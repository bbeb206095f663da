import { isUnseen, type SubagentIdentity } from '../runtime/asyncContexts.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import type { UiTelemetryEvent } from './usage/sessionMetrics.ts';
import { uiTelemetryService } from './usage/uiTelemetry.ts';

/** Counts an event for the statistics, now and after the session is resumed. */
export function reportUiEvent(
  config: TelemetryConfig,
  name: string,
  fields: object,
  sessionId?: string,
): void {
  if (isUnseen()) return;
  const event = toUiEvent(name, fields);
  uiTelemetryService.addEvent(event, sessionId || config.getSessionId());
  recordUiTelemetryEventToChat(config, event);
}

export function toUiEvent(name: string, fields: object): UiTelemetryEvent {
  return { ...fields, 'event.name': name, 'event.timestamp': new Date().toISOString() };
}

/** Keeps the event in the transcript, if the session has one. */
export function recordUiTelemetryEventToChat(
  config: TelemetryConfig,
  event: UiTelemetryEvent,
): void {
  config.getChatRecordingService?.()?.recordUiTelemetryEvent?.(event);
}

/** Tells the runs of one subagent apart. */
export function describeSubagent(subagent: SubagentIdentity | undefined) {
  return (
    subagent && {
      subagent_id: subagent.id,
      subagent_type: subagent.type,
      subagent_task_name: subagent.taskName,
    }
  );
}
