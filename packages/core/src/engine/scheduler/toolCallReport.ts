/*
 * Sends one completed call to telemetry and, unless it ran inside a subagent, to the LLM client's
 * record of completed calls. The telemetry event is built from the call's record alone, with
 * optional parts spread in only where they apply. Both steps share one try block, so an error in
 * either is logged and does not reach the caller.
 */
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { subagentIdentityContext } from '../../runtime/asyncContexts.ts';
import { getDecisionFromOutcome } from '../../telemetry/decisions.ts';
import { ToolCallEvent } from '../../telemetry/events/toolEvents.ts';
import { logToolCall } from '../../telemetry/loggers.ts';
import { isDiscoveredMcpTool } from '../../tools/base/discoveredTools.ts';
import { isFileDiffDisplay, type ToolResultDisplay } from '../../tools/base/toolTypes.ts';
import type { CompletedToolCall } from './toolCallRecords.ts';

/** Tells the statistics and the session's turn loop how a call has ended. */
export function reportToolCall(config: Config, call: CompletedToolCall): void {
  try {
    // Logged ahead of the subagent check, so the calls of agents still count in the telemetry.
    logToolCall(config, toEvent(call));
    const { request, response } = call;
    // The loop of the session watches its own calls, not those of its agents.
    if (subagentIdentityContext.getStore()) return;
    // A call without an error passes undefined as the last argument, not an object with empty
    // fields.
    const message = response.error?.message;
    config
      .getLlmClient()
      ?.recordCompletedToolCall?.(
        request.name,
        request.args,
        message === undefined ? undefined : { type: response.errorType, message },
      );
  } catch (error) {
    log.warn(`Could not report the call of ${call.request.name}:`, error);
  }
}

function toEvent({ request, tool, status, response, durationMs, outcome }: CompletedToolCall) {
  return new ToolCallEvent({
    call_id: request.callId,
    prompt_id: request.prompt_id,
    function_name: request.name,
    function_args: request.args,
    duration_ms: durationMs,
    status,
    execution_status: response.executionStatus,
    error: response.error?.message,
    error_type: response.errorType,
    response_id: request.response_id,
    ...(outcome && { decision: getDecisionFromOutcome(outcome) }),
    ...(tool && isDiscoveredMcpTool(tool)
      ? { tool_type: 'mcp', mcp_server_name: tool.serverName }
      : { tool_type: 'native' }),
    ...readChangedLines(response.resultDisplay),
  });
}

function readChangedLines(display: ToolResultDisplay | undefined) {
  // The empty object adds nothing when spread into the event, so a call without a file diff, or
  // with a diff that has no statistics, carries no metadata at all.
  if (!isFileDiffDisplay(display) || !display.diffStat) return {};
  const { linesAdded, linesRemoved } = display.diffStat;
  return { metadata: { model_added_lines: linesAdded, model_removed_lines: linesRemoved } };
}

const log = createDebugLogger('TOOL_SCHEDULER');
