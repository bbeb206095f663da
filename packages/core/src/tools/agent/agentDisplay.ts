/*
 * Turns the events of a running agent into the picture that the user sees of it. Once an agent is
 * followed, each event changes a little state, and most then pass a fresh snapshot to the update
 * callback. The snapshot joins that state with the agent's own statistics. It can also be made
 * before an agent exists, with counts of zero and the session marked as not ready.
 */
import type { SubagentConfig } from '../../agents/definitions/subagentConfig.ts';
import { formatCompact } from '../../agents/records/agentStatistics.ts';
import type { AgentHeadless } from '../../agents/runtime/agentHeadless.ts';
import { describeRetryWait } from '../../engine/conversation/turnTexts.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { describeBehindName } from '../base/describeBehindName.ts';
import type { OutputCallback } from '../base/toolBase.ts';
import type { StructuredDisplay } from '../base/toolTypes.ts';

interface Step {
  name: string;
  description: string;
}

/**
 * Limits the list, not the count: the 51st step pushes out the first, while toolUses comes from
 * the agent's statistics and goes on to 51.
 */
const MAX_STEPS = 50;

/** What the user sees of an agent in the foreground, whose result a call waits for. */
export class AgentDisplay {
  /** Absent until it is known. */
  definition: Pick<SubagentConfig, 'color' | 'skills'> | undefined;
  private readonly type: string;
  private readonly task: { description: string; prompt: string };
  private readonly update: OutputCallback | undefined;
  private readonly startTime = Date.now();
  private agent: AgentHeadless | undefined;
  private steps: readonly Step[] = [];
  private text = '';
  /** The call that waits for the user's answer. */
  private pending: { callId: string; name: string } | undefined;
  /** Why the agent waits for its provider. */
  private delay = '';

  constructor(
    type: string,
    task: { description: string; prompt: string },
    update: OutputCallback | undefined,
  ) {
    this.type = type;
    this.task = task;
    this.update = update;
  }

  /** Draws with each step of the agent, and not with each word. */
  follow(agent: AgentHeadless): void {
    // Set before the first draw below, so that this draw already reports the session as ready.
    this.agent = agent;
    const { eventEmitter, runtimeContext } = agent.core;
    eventEmitter.on('request_delayed', ({ retryInfo }) => {
      this.delay = `${describeRetryWait(retryInfo)}: ${sanitizeLine(retryInfo.message)}`;
      this.update?.(this.show('running'));
    });
    eventEmitter.on('stream_text', () => {
      // Text arrives in many small pieces. Only the first one after a delay draws, to take the
      // waiting message away.
      if (!this.delay) return;
      this.delay = '';
      this.update?.(this.show('running'));
    });
    eventEmitter.on('tool_call', ({ name, description }) => {
      this.delay = '';
      // Shows the tool's display name, or the name from the event if the registry doesn't know the
      // tool.
      const tool = runtimeContext.getToolRegistry()?.getTool(name);
      const step = { name: tool?.displayName ?? name, description };
      // Builds a new array each time, because displays handed out earlier still hold the old one.
      this.steps = [...this.steps, step].slice(-MAX_STEPS);
      this.update?.(this.show('running'));
    });
    eventEmitter.on('round_text', ({ text }) => {
      // Kept without drawing; it appears with the next draw. A blank round leaves the earlier text
      // in place.
      if (text.trim()) this.text = text.trim();
    });
    eventEmitter.on('tool_waiting_approval', ({ callId, name }) => {
      this.pending = { callId, name };
      this.update?.(this.show('running'));
    });
    eventEmitter.on('tool_approval_settled', ({ callId }) => {
      // Another call may have taken the place meanwhile, and its question must stay visible.
      if (this.pending?.callId !== callId) return;
      this.pending = undefined;
      this.update?.(this.show('running'));
    });
    this.update?.(this.show('running'));
  }

  /**
   * The activity prefers a provider delay to the last step. The summary is added only once the
   * status is no longer "running" and an agent has been followed.
   */
  show(status: string, terminateReason?: string): StructuredDisplay {
    const { agent, startTime, steps, text } = this;
    const { color, skills } = this.definition ?? {};
    const summary = agent?.core.getStatistics();
    const last = steps.at(-1);
    return {
      type: 'task_execution',
      subagentName: this.type,
      status,
      startTime,
      steps,
      text,
      taskDescription: this.task.description,
      taskPrompt: this.task.prompt,
      ...(color && { subagentColor: color }),
      ...(skills && { skills }),
      executionMode: status === 'background' ? 'background' : 'foreground',
      subagentSessionReady: agent !== undefined,
      activity:
        this.delay ||
        (last ? `${last.name} ${describeBehindName(last.name, last.description)}` : ''),
      tokenCount: summary?.totalTokens ?? 0,
      toolUses: summary?.totalToolCalls ?? 0,
      durationMs: Date.now() - startTime,
      ...(status !== 'running' &&
        summary && {
          executionSummary: summary,
          summaryText: formatCompact(summary, this.task.description),
        }),
      ...(this.pending && { pendingConfirmation: this.pending }),
      ...(terminateReason && { terminateReason }),
    };
  }
}
