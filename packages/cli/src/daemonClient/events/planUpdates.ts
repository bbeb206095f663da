import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { capDetails } from './accessors.ts';
import type { UiEventBase } from './baseFields.ts';
import type { ToolUpdateEvent } from './uiEvents.ts';

/** A plan is shown as the result of the call that has written it, so it changes in place. */
export function normalizePlanUpdate(update: unknown, base: UiEventBase): ToolUpdateEvent {
  const given = readMember(update, 'entries');
  // Anything but a list counts as an empty plan; the update is still sent, so a cleared plan also
  // reaches the screen.
  const entries = Array.isArray(given) ? given : [];
  const meta = readMember(update, '_meta');
  const { eventId } = base;
  // The transcript's id comes first. Without it, event 7 gives "daemon-plan-7", which keeps plans
  // of different events apart; without an event id they share "daemon-plan".
  const toolCallId =
    readText(readMember(meta, 'tarnTranscript'), 'planToolCallId') ??
    (eventId === undefined ? DAEMON_PLAN_TOOL_CALL_ID : `${DAEMON_PLAN_TOOL_CALL_ID}-${eventId}`);
  const stats = readMember(meta, 'stats');
  const planId = readText(readMember(meta, 'tarnTodoPlan'), 'id');
  const text = capDetails(formatPlanEntries(entries));
  return {
    ...base,
    type: 'tool.update',
    toolCallId,
    title: 'Updated Plan',
    status: 'completed',
    toolName: 'todo_write',
    toolKind: 'updated_plan',
    content: [{ type: 'content', content: { type: 'text', text } }],
    rawOutput: {
      entries,
      ...(isRecord(stats) && { stats }),
      ...(planId !== undefined && { plan: { id: planId, sourceCallId: toolCallId } }),
      ...(readMember(meta, 'tarnSessionWorkflow') === true && { sessionWorkflow: true }),
    },
  };
}

/** `- [x] Write tests`, one line for each entry. */
export function formatPlanEntries(entries: readonly unknown[]): string {
  return entries
    .flatMap(entry => {
      // An entry without content gets no line here, though it stays in `rawOutput.entries`.
      const content = readText(entry, 'content');
      return content ? [`- [${getPlanEntryMarker(readText(entry, 'status'))}] ${content}`] : [];
    })
    .join('\n');
}

/**
 * Any other status, a missing one included, is shown as still open.
 */
function getPlanEntryMarker(status: string | undefined): string {
  if (status === 'completed') return 'x';
  return status === 'in_progress' ? '~' : ' ';
}

const DAEMON_PLAN_TOOL_CALL_ID = 'daemon-plan';
