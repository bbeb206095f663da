/*
 * Settles tool calls together with the driving program. Each update of the calls is compared with
 * the questions already asked; a call that newly waits goes out through askProgram, and the answer
 * reaches the call's onConfirm as an approval or a refusal. In the other direction, can_use_tool
 * is judged by the tool registry and the permission mode, and set_permission_mode changes that
 * mode. The map of asked questions joins the two, since a new mode is also applied to the calls
 * that wait in it.
 */
import { APPROVAL_MODES, ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { approveWaitingCalls } from '@tarn-code/core/engine/conversation/waitingCalls';
import { getShownArguments } from '@tarn-code/core/engine/scheduler/invocationBuilding';
import type { ToolCall, WaitingToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import {
  ToolConfirmationOutcome,
  type ToolConfirmationPayload,
} from '@tarn-code/core/tools/base/toolTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { buildPermissionSuggestions } from '../../../programOutput/permissionSuggestions.ts';
import {
  BaseController,
  type RequestPayload,
  readPayload,
  throwIfAborted,
} from './baseController.ts';

interface Question {
  call: WaitingToolCall;
  /** The call no longer waits, or asks something else. */
  withdrawal: AbortController;
}

export interface PermissionVerdict {
  allowed: boolean;
  message?: string;
}

/** Lets the driving program decide about tool calls, as a person does at the screen. */
export class PermissionController extends BaseController {
  /** Questions that wait for the program's answer, by the id of their call. */
  private readonly asked = new Map<string, Question>();

  /** For the calls of one answer of the running turn. */
  getToolCallUpdateCallback(): (calls: readonly ToolCall[]) => void {
    // Read once, so that all questions of this callback end with the same turn.
    const signal = this.context.getActiveTurnAbortSignal();
    return calls => {
      for (const call of calls) {
        const { callId } = call.request;
        const isWaiting = call.status === 'awaiting_approval';
        const asked = this.asked.get(callId);
        // The same details object means that this question is already out, so an update that
        // changes nothing must not ask it twice.
        if (isWaiting && asked?.call.confirmationDetails === call.confirmationDetails) continue;
        // A changed proposal is a new question.
        asked?.withdrawal.abort();
        // Also reached when the call has stopped waiting. An entry thus outlives its answer until
        // an update shows the call settled or changed.
        this.asked.delete(callId);
        if (!isWaiting) continue;
        const withdrawal = new AbortController();
        this.asked.set(callId, { call, withdrawal });
        void this.askProgram(call, withdrawal.signal, signal);
      }
    };
  }

  /**
   * Withdraws nothing. In shutdown the dispatcher has rejected the open requests before it calls
   * this, so a question still open ends as a refusal in askProgram.
   */
  override cleanup(): void {
    this.asked.clear();
  }

  buildAllowConfirmationPayload(
    toolName: string,
    updatedInput: unknown,
  ): ToolConfirmationPayload | undefined {
    if (!isRecord(updatedInput)) return undefined;
    const { answers } = updatedInput;
    // The answers are handed over beside the input as well as within it. For other tools, a member
    // called answers is plain input.
    const hasAnswers = toolName === ToolNames.ASK_USER_QUESTION && isRecord(answers);
    return { updatedInput, ...(hasAnswers && { answers }) };
  }

  /**
   * A missing registry counts as allowed, a failing one as denied.
   */
  checkToolRegistry(toolName: string): PermissionVerdict {
    try {
      const registry = this.context.config.getToolRegistry();
      if (!registry || registry.getAllToolNames().includes(toolName)) return { allowed: true };
      return { allowed: false, message: `Tool "${toolName}" is not registered.` };
    } catch (error) {
      const reason = (error instanceof Error && error.message) || 'Unknown error';
      return { allowed: false, message: `Failed to check tool registry: ${reason}` };
    }
  }

  checkPermissionMode(): PermissionVerdict {
    const { permissionMode } = this.context;
    if (!APPROVAL_MODES.includes(permissionMode)) {
      return { allowed: false, message: describeInvalidMode(permissionMode) };
    }
    if (permissionMode !== ApprovalMode.DEFAULT) return { allowed: true };
    return {
      allowed: false,
      message:
        'Tool execution requires manual approval. Update permission mode or approve via host.',
    };
  }

  protected async handleRequestPayload(
    payload: RequestPayload,
    signal: AbortSignal,
  ): Promise<object> {
    throwIfAborted(signal);
    if (payload.subtype === 'set_permission_mode') return this.setMode(payload['mode']);
    // A missing tool_name is looked up as the text 'undefined'. The mode is only checked for a
    // known tool, so an unknown one gets the registry's message.
    const known = this.checkToolRegistry(String(payload['tool_name']));
    const { allowed, message } = known.allowed ? this.checkPermissionMode() : known;
    return { decision: allowed ? 'allow' : 'deny', ...(message && { message }) };
  }

  private setMode(given: unknown): object {
    const mode = APPROVAL_MODES.find(each => each === given);
    if (!mode) throw new Error(describeInvalidMode(given));
    // Both must change together, because checkPermissionMode reads the mode of the context and not
    // that of the config.
    this.context.config.setApprovalMode(mode);
    this.context.permissionMode = mode;
    const waiting = [...this.asked.values()].map(({ call }) => call);
    // Not awaited, so the answer to the program goes out without waiting for these calls.
    void approveWaitingCalls(waiting, mode, this.context.config);
    return { status: 'updated', mode };
  }

  /** Anything but a clear yes is a no. */
  private async askProgram(
    call: WaitingToolCall,
    withdrawn: AbortSignal,
    turn?: AbortSignal,
  ): Promise<void> {
    const { request, invocation, confirmationDetails: details } = call;
    const { callId, name } = request;
    // A hook may have changed what the model asked for.
    const args = getShownArguments(invocation);
    const refuse = (payload: ToolConfirmationPayload) =>
      details.onConfirm(ToolConfirmationOutcome.Cancel, payload);
    try {
      // Rejects on an error response, a timeout, a withdrawal, the end of the turn or a closing.
      // The catch block tells only the withdrawal from the rest.
      const response = await this.requests.sendRequest({
        timeoutMs: this.context.sdkCanUseToolTimeoutMs,
        signal: turn ? AbortSignal.any([turn, withdrawn]) : withdrawn,
        write: requestId =>
          this.context.streamJson.emitPermissionRequest(
            requestId,
            name,
            callId,
            args,
            null,
            buildPermissionSuggestions(details),
          ),
      });
      const { decision, message, updatedInput } = readPayload(response);
      if (decision === 'allow') {
        const payload = this.buildAllowConfirmationPayload(name, updatedInput);
        await details.onConfirm(ToolConfirmationOutcome.ProceedOnce, payload);
      } else {
        const reason = typeof message === 'string' && message;
        await refuse({ cancelMessage: reason || `The user does not allow this call of ${name}.` });
      }
    } catch (error) {
      log.debug(`No approval for ${name}:`, error);
      // A withdrawn question must not confirm anything, as its call has been settled or has a new
      // question out.
      if (withdrawn.aborted) return;
      await refuse({
        cancelMessage: `The call was not approved: ${getErrorMessage(error)}`,
        isUnanswered: true,
      });
    }
  }
}

function describeInvalidMode(mode: unknown): string {
  return `Invalid permission mode: ${mode}. Valid values are: ${APPROVAL_MODES.join(', ')}`;
}

const log = createDebugLogger('STREAM_JSON');
