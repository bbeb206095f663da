import type { UiTelemetryEvent } from '../../telemetry/usage/sessionMetrics.ts';
import { uiTelemetryService } from '../../telemetry/usage/uiTelemetry.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import type { ResumedRecord } from './apiHistory.ts';
import { getResumeTokenCounts, type ResumeTokenCounts } from './tokenCounts.ts';

/**
 * Counts the recorded events of a conversation again, so that statistics and the use of the context
 * go on where they were. Gives the size of the conversation, if the transcript tells it.
 */
export function replayUiTelemetryFromConversation(
  { messages }: { messages: readonly ResumedRecord[] },
  sessionId?: string,
): ResumeTokenCounts | undefined {
  if (sessionId === undefined) uiTelemetryService.reset();
  else uiTelemetryService.resetSession(sessionId);
  for (const { subtype, systemPayload } of messages) {
    const event = subtype === 'ui_telemetry' && readMember(systemPayload, 'uiEvent');
    if (isEvent(event)) uiTelemetryService.addEvent(event, sessionId);
  }
  const counts = getResumeTokenCounts(messages);
  if (counts) uiTelemetryService.setLastPromptTokenCount(counts.promptTokenCount);
  return counts;
}

function isEvent(value: unknown): value is UiTelemetryEvent {
  return readText(value, 'event.name') !== undefined;
}
