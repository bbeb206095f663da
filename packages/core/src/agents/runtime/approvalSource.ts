/** The one place for what all agents ask the user. */
import { keepForWindow } from '../../config/sessionState.ts';
import type { WaitingToolCall } from '../../engine/scheduler/toolCallRecords.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ToolConfirmationOutcome } from '../../tools/base/toolTypes.ts';
import { Listeners } from '../../utils/async/listeners.ts';
import type { AgentEventEmitter } from './agentEvents.ts';

export interface AgentQuestions {
  asker: string;
  /** They take the answer. */
  calls: readonly WaitingToolCall[];
  /** No call of the conversation waits for the agent, so nothing else shows its work. */
  isBackgrounded?: boolean;
}

export class ApprovalSource {
  private questions: ReadonlyMap<string, AgentQuestions> = new Map();
  private readonly listeners = new Listeners(error =>
    logger.error('A listener of the questions of agents failed:', error),
  );

  /** The same list until something changes. */
  readonly get = (): ReadonlyMap<string, AgentQuestions> => this.questions;

  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  /** Without a call that waits, the agent's questions are gone. */
  update(
    agentId: string,
    asker: string,
    calls: readonly WaitingToolCall[],
    isBackgrounded = false,
  ): void {
    if (calls.length === 0 && !this.questions.has(agentId)) return;
    const questions = new Map(this.questions);
    if (calls.length > 0) questions.set(agentId, { asker, calls, isBackgrounded });
    else questions.delete(agentId);
    this.questions = questions;
    this.listeners.tell();
  }
}

export const getApprovalSource = keepForWindow(() => new ApprovalSource());

/** Shows what an agent asks, until the user has answered or the agent has ended. */
export function showQuestions(
  config: object,
  emitter: AgentEventEmitter,
  { asker, isBackgrounded }: { asker: string; isBackgrounded: boolean },
): void {
  const source = getApprovalSource(config);
  const open = new Map<string, WaitingToolCall>();
  emitter.on('tool_waiting_approval', ({ subagentId, callId, call }) => {
    open.set(callId, isBackgrounded ? askOnce(call) : call);
    source.update(subagentId, asker, [...open.values()], isBackgrounded);
  });
  emitter.on('tool_approval_settled', ({ subagentId, callId }) => {
    open.delete(callId);
    source.update(subagentId, asker, [...open.values()], isBackgrounded);
  });
}

/** An answer to an agent in the background counts for this call alone. */
function askOnce(call: WaitingToolCall): WaitingToolCall {
  const details = call.confirmationDetails;
  const isAsked = (outcome: ToolConfirmationOutcome) =>
    !LASTING_OUTCOMES.has(outcome) ||
    (details.type === 'plan' && outcome === ToolConfirmationOutcome.ProceedAlways);
  return {
    ...call,
    confirmationDetails: {
      ...details,
      hideAlwaysAllow: true,
      onConfirm: (outcome, payload) =>
        details.onConfirm(isAsked(outcome) ? outcome : ToolConfirmationOutcome.Cancel, payload),
    },
  };
}

const LASTING_OUTCOMES: ReadonlySet<ToolConfirmationOutcome> = new Set([
  ToolConfirmationOutcome.ProceedAlways,
  ToolConfirmationOutcome.ProceedAlwaysProject,
  ToolConfirmationOutcome.ProceedAlwaysUser,
  ToolConfirmationOutcome.ProceedAlwaysServer,
  ToolConfirmationOutcome.ProceedAlwaysTool,
]);

const logger = createDebugLogger('AGENTS');
