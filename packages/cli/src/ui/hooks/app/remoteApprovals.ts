import { randomUUID } from 'node:crypto';
import { getShownArguments } from '@tarn-code/core/engine/scheduler/invocationBuilding';
import type { ToolCall, WaitingToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
} from '@tarn-code/core/tools/base/toolTypes';

/** The stream on which another program follows the session. */
export interface ApprovalOutput {
  readonly isConnected: boolean;
  emitPermissionRequest(
    requestId: string,
    toolName: string,
    toolUseId: string,
    input: Record<string, unknown>,
    blockedPath: string | null,
    permissionSuggestions: unknown,
  ): void;
  emitControlResponse(requestId: string, allowed: boolean): void;
  emitControlError(requestId: string, message: string): void;
}

/** The file through which that program answers. */
export interface ApprovalInput {
  setConfirmationHandler(handler: (requestId: string, allowed: boolean) => void): void;
}

/** Tells another program of each call that waits, takes its answer, and tells what was decided. */
export class RemoteApprovals {
  private readonly output: ApprovalOutput;
  private readonly buildSuggestions: (details: ToolCallConfirmationDetails) => unknown;
  /** What was shown under the id of each request. A changed proposal is a new question. */
  private readonly asked = new Map<string, WaitingToolCall>();
  private calls: readonly ToolCall[] = [];

  constructor(
    output: ApprovalOutput,
    buildSuggestions: (details: ToolCallConfirmationDetails) => unknown,
  ) {
    this.output = output;
    this.buildSuggestions = buildSuggestions;
  }

  /** Given every state of the calls: one that is skipped may hold the decision. */
  follow(calls: readonly ToolCall[]): void {
    this.calls = calls;
    if (!this.output.isConnected) return;
    for (const [requestId, asked] of [...this.asked]) {
      if (calls.includes(asked)) continue;
      this.asked.delete(requestId);
      const call = calls.find(({ request }) => request.callId === asked.request.callId);
      this.output.emitControlResponse(requestId, wasAllowed(call));
    }
    const asked = new Set<ToolCall>(this.asked.values());
    for (const call of calls) {
      if (call.status === 'awaiting_approval' && !asked.has(call)) this.announce(call);
    }
  }

  readonly answer = (requestId: string, allowed: boolean): void => {
    const call = this.asked.get(requestId);
    if (!call) {
      this.output.emitControlError(
        requestId,
        'unknown request_id (already resolved, cancelled, or never issued)',
      );
    } else if (!this.calls.includes(call)) {
      this.output.emitControlError(requestId, 'tool call is no longer awaiting approval');
    } else {
      const { ProceedOnce, Cancel } = ToolConfirmationOutcome;
      call.confirmationDetails
        .onConfirm(allowed ? ProceedOnce : Cancel)
        .catch(error => logger.error('A remote answer could not be given:', error));
    }
  };

  private announce(call: WaitingToolCall): void {
    const requestId = randomUUID();
    const { callId, name } = call.request;
    this.asked.set(requestId, call);
    // A hook or the user may have changed what the model asked for.
    const args = getShownArguments(call.invocation);
    const suggestions = this.buildSuggestions(call.confirmationDetails);
    this.output.emitPermissionRequest(requestId, name, callId, args, null, suggestions);
  }
}

/** What was answered counts, not how the call ended: an approved one may fail at once. */
function wasAllowed(call: ToolCall | undefined): boolean {
  const outcome = call && 'outcome' in call ? call.outcome : undefined;
  return outcome !== undefined && outcome !== ToolConfirmationOutcome.Cancel;
}

const logger = createDebugLogger('REMOTE_APPROVALS');
