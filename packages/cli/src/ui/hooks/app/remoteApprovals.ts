import { randomUUID } from 'node:crypto';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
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
  private readonly callIds = new Map<string, string>();
  /** Of the calls that have been announced. */
  private readonly requestIds = new Map<string, string>();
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
    for (const call of calls) {
      const { callId } = call.request;
      if (call.status === 'awaiting_approval' && !this.requestIds.has(callId)) this.announce(call);
    }
    for (const [callId, requestId] of [...this.requestIds]) {
      const call = calls.find(({ request }) => request.callId === callId);
      if (call?.status === 'awaiting_approval') continue;
      this.requestIds.delete(callId);
      this.callIds.delete(requestId);
      this.output.emitControlResponse(requestId, wasAllowed(call));
    }
  }

  readonly answer = (requestId: string, allowed: boolean): void => {
    const callId = this.callIds.get(requestId);
    const call = this.calls.find(({ request }) => request.callId === callId);
    if (callId === undefined) {
      this.output.emitControlError(
        requestId,
        'unknown request_id (already resolved, cancelled, or never issued)',
      );
    } else if (call?.status !== 'awaiting_approval') {
      this.output.emitControlError(requestId, 'tool call is no longer awaiting approval');
    } else {
      const { ProceedOnce, Cancel } = ToolConfirmationOutcome;
      call.confirmationDetails
        .onConfirm(allowed ? ProceedOnce : Cancel)
        .catch(error => logger.error('A remote answer could not be given:', error));
    }
  };

  private announce({
    request,
    confirmationDetails,
  }: Extract<ToolCall, { status: 'awaiting_approval' }>): void {
    const requestId = randomUUID();
    const { callId, name, args } = request;
    this.callIds.set(requestId, callId);
    this.requestIds.set(callId, requestId);
    const suggestions = this.buildSuggestions(confirmationDetails);
    this.output.emitPermissionRequest(requestId, name, callId, args, null, suggestions);
  }
}

/** What was answered counts, not how the call ended: an approved one may fail at once. */
function wasAllowed(call: ToolCall | undefined): boolean {
  const outcome = call && 'outcome' in call ? call.outcome : undefined;
  return outcome !== undefined && outcome !== ToolConfirmationOutcome.Cancel;
}

const logger = createDebugLogger('REMOTE_APPROVALS');
