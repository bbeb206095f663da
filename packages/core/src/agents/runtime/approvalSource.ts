/** The one place for what agents ask the user, whoever of them asks. */
import { keepForWindow } from '../../config/sessionState.ts';
import type { ToolCall } from '../../engine/scheduler/toolCallRecords.ts';

export interface AgentQuestions {
  asker: string;
  /** Of its running batch; those that wait take the answer. */
  calls: readonly ToolCall[];
}

export class ApprovalSource {
  private questions: ReadonlyMap<string, AgentQuestions> = new Map();
  private readonly listeners = new Set<() => void>();

  /** The same list until something changes. */
  readonly get = (): ReadonlyMap<string, AgentQuestions> => this.questions;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Without a call that waits, the agent's questions are gone. */
  update(agentId: string, asker: string, calls: readonly ToolCall[]): void {
    const waiting = calls.filter(({ status }) => status === 'awaiting_approval');
    if (waiting.length === 0 && !this.questions.has(agentId)) return;
    const questions = new Map(this.questions);
    if (waiting.length > 0) questions.set(agentId, { asker, calls: waiting });
    else questions.delete(agentId);
    this.questions = questions;
    for (const listener of [...this.listeners]) listener();
  }
}

export const getApprovalSource = keepForWindow(() => new ApprovalSource());
