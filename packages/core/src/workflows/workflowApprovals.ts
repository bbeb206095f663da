import { randomUUID } from 'node:crypto';
import type { AgentEventEmitter } from '../agents/runtime/agentEvents.ts';
import { ToolConfirmationOutcome } from '../tools/base/toolTypes.ts';
import type { WorkflowRunRegistry } from './runRegistry.ts';

/** What an agent of a run asks stands there too, until it is answered, in whichever front end. */
export function parkApprovals(
  emitter: AgentEventEmitter,
  registry: WorkflowRunRegistry,
  runId: string,
): void {
  emitter.on('tool_waiting_approval', event => {
    const { subagentId, callId, name, confirmationDetails, respond } = event;
    const approval = { approvalId: randomUUID(), subagentId, callId, name, confirmationDetails };
    const place = registry.parkPendingApproval(runId, approval, respond);
    // The question would never be answered.
    if (place === 'unavailable') void respond(ToolConfirmationOutcome.Cancel);
  });
  emitter.on('tool_approval_settled', ({ subagentId, callId }) => {
    registry.clearPendingApproval(runId, subagentId, callId);
  });
}
