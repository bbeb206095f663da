import { getSessionConfig } from '../config/derivedConfig.ts';
import { isUnseen, type SubagentIdentity } from '../runtime/asyncContexts.ts';
import { EVENT_TOOL_CALL } from './events/eventNames.ts';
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
  const isOwnWork = isUnseen();
  // What the system does beside the conversation is nothing that the user has had done. Its requests cost
  // money all the same, but say nothing of how fast his answers come.
  if (isOwnWork && name === EVENT_TOOL_CALL) return;
  const event = toUiEvent(name, isOwnWork ? { ...fields, ttft_ms: undefined } : fields);
  uiTelemetryService.addEvent(event, sessionId || config.getSessionId());
  // Such work has no transcript of its own.
  recordUiTelemetryEventToChat(isOwnWork ? getSessionConfig(config) : config, event);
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
