/** Brings the questions of an agent to everybody who may answer them. */
import type { ToolCall, WaitingToolCall } from '../../engine/scheduler/toolCallRecords.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { writeStderrLine } from '../../utils/process/standardStreams.ts';
import type { AgentEventEmitter, AgentListener, WaitingApprovalEvent } from './agentEvents.ts';

/**
 * The first delivery counts, too: with 3, a listener that keeps failing is called once directly
 * and twice by timer.
 */
export const APPROVAL_DELIVERY_MAX_ATTEMPTS = 3;

interface Delivery {
  call: WaitingToolCall;
  /**
   * One count serves all listeners of a question, since each retry goes only to those that failed
   * the time before.
   */
  attempts: number;
}

export class ApprovalDeliveries {
  private readonly emitter: AgentEventEmitter;
  private readonly subagentId: string;
  /** The questions that are open, by the id of their call. */
  private readonly open = new Map<string, Delivery>();

  constructor(emitter: AgentEventEmitter, subagentId: string) {
    this.emitter = emitter;
    this.subagentId = subagentId;
  }

  /** Told of each change of the calls. A changed proposal is a new question. */
  update(calls: readonly ToolCall[]): void {
    const waiting = calls.filter(call => call.status === 'awaiting_approval');
    // Calls are compared as objects, not by id. If a call returns with the same id as a new
    // object, its old question is settled here and the loop below asks the new one.
    for (const [callId, { call }] of this.open) if (!waiting.includes(call)) this.settle(callId);
    for (const call of waiting) {
      if (this.open.has(call.request.callId)) continue;
      const delivery = { call, attempts: 0 };
      this.open.set(call.request.callId, delivery);
      // Listeners are called one by one, as in a plain `emit` the first that throws would keep the
      // event from the rest. The list is fixed here: one added later does not get this question.
      this.deliver(delivery, this.emitter.rawListeners('tool_waiting_approval'));
    }
  }

  private settle(callId: string): void {
    // Deleted before the event goes out, so a listener that looks again through `update` finds the
    // question closed.
    this.open.delete(callId);
    const { subagentId } = this;
    this.emitter.emit('tool_approval_settled', { callId, subagentId, timestamp: Date.now() });
  }

  /** A listener that has the question already does not get it twice. */
  private deliver(
    delivery: Delivery,
    listeners: ReadonlyArray<AgentListener<'tool_waiting_approval'>>,
  ): void {
    const event = this.describe(delivery.call);
    const { callId } = event;
    // A retry may come after the question was settled or replaced under the same id. Comparing the
    // delivery itself ends it in both cases.
    if (this.open.get(callId) !== delivery) return;
    delivery.attempts++;
    const isLast = delivery.attempts >= APPROVAL_DELIVERY_MAX_ATTEMPTS;
    const failed = listeners.filter(listener => {
      try {
        listener(event);
        return false;
      } catch (error) {
        const next = isLast ? 'automatic retries exhausted' : 'retrying automatically';
        logger.warn(
          `Approval event delivery failed for ${callId}; ${next}`,
          getErrorMessage(error),
        );
        return true;
      }
    });
    if (failed.length === 0) return;
    if (!isLast) {
      setTimeout(() => this.deliver(delivery, failed), 0);
      return;
    }
    const who = failed.length === 1 ? 'listener' : 'listeners';
    // Giving up does not settle the question: it stays open until `update` finds that its call
    // waits no more.
    writeStderrLine(
      `Approval event delivery for ${callId} exhausted ${delivery.attempts} attempts for ${failed.length} ${who}`,
    );
  }

  private describe(call: WaitingToolCall): WaitingApprovalEvent {
    const { request, confirmationDetails } = call;
    return {
      subagentId: this.subagentId,
      timestamp: Date.now(),
      call,
      confirmationDetails,
      callId: request.callId,
      name: request.name,
      args: request.args,
      respond: (outcome, payload) => confirmationDetails.onConfirm(outcome, payload),
    };
  }
}

const logger = createDebugLogger('AGENT_APPROVALS');
