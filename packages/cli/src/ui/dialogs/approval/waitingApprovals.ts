import type { AgentQuestions } from '@tarn-code/core/agents/runtime/approvalSource';
import { getShownArguments } from '@tarn-code/core/engine/scheduler/invocationBuilding';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';

/** A call that waits for the user, of the conversation or of somebody who works for it. */
export interface WaitingApproval {
  callId: string;
  toolName: string;
  /** Those that would run: a hook may have changed what the model asked for. */
  args: Record<string, unknown>;
  details: ToolCallConfirmationDetails;
  /** Who asks, if not the agent of the conversation. */
  asker?: string;
}

/** In the order in which they are to be asked. */
export function getWaitingApprovals(calls: readonly ToolCall[], asker?: string): WaitingApproval[] {
  return calls.flatMap(call =>
    call.status === 'awaiting_approval'
      ? {
          callId: call.request.callId,
          toolName: call.tool.displayName,
          args: getShownArguments(call.invocation),
          details: call.confirmationDetails,
          ...(asker && { asker }),
        }
      : [],
  );
}

/** Those of the conversation come first: the user waits for them. */
export function getAllWaitingApprovals(
  calls: readonly ToolCall[],
  agents: ReadonlyMap<string, AgentQuestions>,
): WaitingApproval[] {
  return [
    ...getWaitingApprovals(calls),
    ...[...agents.values()].flatMap(agent => getWaitingApprovals(agent.calls, agent.asker)),
  ];
}

/** The question that the user reads stays until it is answered, whatever else comes. */
export function chooseApproval(
  waiting: readonly WaitingApproval[],
  shownId: string | undefined,
): WaitingApproval | undefined {
  return waiting.find(({ callId }) => callId === shownId) ?? waiting[0];
}
