/** One call of a batch as its owner sees it. Each change makes a new record. */
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import {
  type ToolCallConfirmationDetails,
  type ToolCallRequestInfo,
  type ToolCallResponseInfo,
  ToolConfirmationOutcome,
  ToolErrorType,
} from '../../tools/base/toolTypes.ts';

export interface ValidatingToolCall {
  status: 'validating';
  request: ToolCallRequestInfo;
  tool?: DeclarativeTool;
  invocation?: ToolInvocation;
}

interface BuiltToolCall {
  request: ToolCallRequestInfo;
  tool: DeclarativeTool;
  invocation: ToolInvocation;
  /** The answer that let the call pass, when the user was asked. */
  outcome?: ToolConfirmationOutcome;
}

export interface ScheduledToolCall extends BuiltToolCall {
  status: 'scheduled';
}

export interface WaitingToolCall extends BuiltToolCall {
  status: 'awaiting_approval';
  /** Its `onConfirm` takes the answer. Only the first one counts. */
  confirmationDetails: ToolCallConfirmationDetails;
}

export interface ExecutingToolCall extends BuiltToolCall {
  status: 'executing';
}

export interface CompletedToolCall {
  status: 'success' | 'error' | 'cancelled';
  request: ToolCallRequestInfo;
  /** Missing when there is no such tool, or when the call was refused unseen. */
  tool?: DeclarativeTool;
  invocation?: ToolInvocation;
  response: ToolCallResponseInfo;
  durationMs: number;
  outcome?: ToolConfirmationOutcome;
}

export type ToolCall =
  ValidatingToolCall | ScheduledToolCall | WaitingToolCall | ExecutingToolCall | CompletedToolCall;

export function isCompleted(call: ToolCall): call is CompletedToolCall {
  return call.status === 'success' || call.status === 'error' || call.status === 'cancelled';
}

/**
 * The value that was asked for with a schema. The arguments of the request are as the model wrote them,
 * such as "4" for 4; those of the invocation fit the schema.
 */
export function findHandedInValue(calls: readonly CompletedToolCall[]): object | undefined {
  const call = calls.find(
    ({ request, status }) => request.name === ToolNames.STRUCTURED_OUTPUT && status === 'success',
  );
  return call?.invocation?.params;
}

/** By a rule, by the approval mode, or by the user. */
export function wasDenied({ response, outcome }: CompletedToolCall): boolean {
  return (
    response.errorType === ToolErrorType.EXECUTION_DENIED ||
    outcome === ToolConfirmationOutcome.Cancel
  );
}
