/** The spans of tool calls, as the session's tracing offers them. */

export interface ToolSpan {
  setAttributes(attributes: Record<string, string | number | boolean>): unknown;
  setStatus(status: { code: number; message?: string }): unknown;
}

export interface ToolSpans {
  startToolSpan(toolName: string, attributes: { call_id: string }): ToolSpan;
  endToolSpan(span: ToolSpan): void;
  /** What the operation reports becomes a child of the span. */
  runInToolSpanContext<Result>(span: ToolSpan, run: () => Result): Result;
  /** The work of the tool alone, without hooks and questions. */
  startToolExecutionSpan(
    toolSpan: ToolSpan,
    attributes: { tool_name: string; args: Record<string, unknown> },
  ): ToolSpan;
  /** The result is what the model gets. */
  endToolExecutionSpan(
    span: ToolSpan,
    toolSpan: ToolSpan,
    metadata: { success: boolean; result?: unknown },
  ): void;
  startToolBlockedOnUserSpan(
    toolSpan: ToolSpan,
    attributes: { tool_name: string; call_id: string },
  ): ToolSpan;
  endToolBlockedOnUserSpan(span: ToolSpan, metadata: { decision?: string; source?: string }): void;
  startHookSpan(options: {
    hookEvent: string;
    toolName: string;
    toolUseId?: string;
    isInterrupt?: boolean;
  }): ToolSpan;
  endHookSpan(span: ToolSpan, metadata: { success: boolean; error?: string }): void;
  /** The whole work of an agent. Its own calls become children of the span, and its outcome says how it ended. */
  runWithSubagentSpan<Result>(
    span: SubagentSpanSpec,
    run: () => Promise<Result>,
    describeOutcome: (result: Result) => SubagentOutcome,
  ): Promise<Result>;
}

export interface SubagentSpanSpec {
  agentId: string;
  /** The type that was asked for. */
  subagentName: string;
  agentDescription: string;
  invocationKind: 'foreground' | 'background' | 'fork' | 'resume';
  isBuiltIn: boolean;
  modelOverride?: string;
}

export interface SubagentOutcome {
  status: 'completed' | 'failed' | 'cancelled' | 'aborted';
  terminateReason?: string;
  error?: string;
  errorType?: string;
  resultSummaryPresent: boolean;
}

/** Why a call has failed, or was not run at all. */
export type ToolFailureKind =
  | 'background_agent_denied'
  | 'cancelled'
  | 'invocation_guard_denied'
  | 'non_interactive_denied'
  | 'permission_denied'
  | 'permission_hook_denied'
  | 'plan_mode_blocked'
  | 'post_hook_stopped'
  | 'pre_hook_blocked'
  | 'timeout'
  /** The tool says so itself, or it can't work with its arguments. */
  | 'tool_error'
  | 'tool_exception';

/** For sessions without tracing. */
export const NO_TOOL_SPANS: ToolSpans = {
  startToolSpan: () => NO_SPAN,
  endToolSpan: () => {},
  runInToolSpanContext: (_span, run) => run(),
  startToolExecutionSpan: () => NO_SPAN,
  endToolExecutionSpan: () => {},
  startToolBlockedOnUserSpan: () => NO_SPAN,
  endToolBlockedOnUserSpan: () => {},
  startHookSpan: () => NO_SPAN,
  endHookSpan: () => {},
  runWithSubagentSpan: (_span, run) => run(),
};

export function setToolSpanFailure(
  span: ToolSpan,
  failureKind: ToolFailureKind,
  message: string,
): void {
  try {
    span.setAttributes({
      'tool.failure_kind': failureKind,
      'error.type': failureKind,
      success: false,
    });
  } catch {
    // The status matters more than its details.
  }
  try {
    span.setStatus({ code: STATUS_ERROR, message: message.slice(0, MAX_SPAN_ERROR_LENGTH) });
  } catch {
    // A call never fails because of its trace.
  }
}

/** Runs the hooks of one event inside a span that ends in every case. */
export async function withHookSpan<Output>(
  spans: ToolSpans,
  options: Parameters<ToolSpans['startHookSpan']>[0],
  fire: () => Promise<Output>,
): Promise<Output> {
  const span = spans.startHookSpan(options);
  let metadata: { success: boolean; error?: string } = { success: false };
  try {
    const output = await fire();
    metadata = { success: true };
    return output;
  } catch (error) {
    metadata = { success: false, error: error instanceof Error ? error.message : String(error) };
    throw error;
  } finally {
    spans.endHookSpan(span, metadata);
  }
}

const NO_SPAN: ToolSpan = { setAttributes: () => {}, setStatus: () => {} };
const STATUS_ERROR = 2;
const MAX_SPAN_ERROR_LENGTH = 1_024;
