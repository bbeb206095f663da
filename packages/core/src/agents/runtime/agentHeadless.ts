/*
 * Takes one task at a time through the reasoning loop of the core and resolves with how it ended.
 * The chat and the tools are made for the first task and kept, so a later task goes on in the same
 * conversation. Around the loop the code emits `start` and `finish` and reports both to telemetry.
 * An error thrown while the task is worked on becomes an end with the mode `ERROR` and does not
 * reach the caller.
 */
import type { LlmChat } from '../../engine/chat/llmChat.ts';
import type { Part } from '../../engine/content/contentTypes.ts';
import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { SubagentExecutionEvent } from '../../telemetry/events/toolEvents.ts';
import { logSubagentExecution } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { AgentCore, type AgentCoreOptions } from './agentCore.ts';
import type { ContextState } from './promptTemplate.ts';
import type { LoopEnd } from './terminateModes.ts';

export interface ExecuteOptions {
  /** False when the work goes on that the figures count. */
  resetStats?: boolean;
  /** Sent in place of the task. */
  message?: readonly Part[];
}

/** Works on one task after the other to its end. It still knows the earlier ones. */
export class AgentHeadless {
  readonly core: AgentCore;
  private isExecuting = false;
  private chat: LlmChat | undefined;
  private tools: FunctionDeclaration[] | undefined;

  constructor(options: AgentCoreOptions) {
    this.core = new AgentCore(options);
  }

  /** The task stands in the context under `task_prompt`. Fails only when another one is in work. */
  async execute(
    context: ContextState,
    externalSignal: AbortSignal = new AbortController().signal,
    { resetStats = true, message }: ExecuteOptions = {},
  ): Promise<LoopEnd> {
    if (this.isExecuting) {
      throw new Error('AgentHeadless does not support concurrent execute() calls.');
    }
    this.isExecuting = true;
    const { core } = this;
    if (resetStats) core.stats.reset();
    // A start time that is already set stays, so work that goes on with `resetStats: false` keeps
    // its clock.
    if (core.stats.startTimeMs === 0) core.stats.start();
    const { name, eventEmitter, subagentId } = core;
    eventEmitter.emit('start', { subagentId, name, timestamp: Date.now() });
    this.report('started');
    // Stands when the work throws before it gives an end; `turnsUsed` is then 0 even if turns have
    // run.
    let end: LoopEnd = { text: '', terminateMode: 'ERROR', turnsUsed: 0 };
    try {
      const task = message ?? [{ text: String(context.get('task_prompt') ?? '') }];
      end = await this.work(context, task, externalSignal);
    } catch (error) {
      end = { ...end, message: getErrorMessage(error) };
      eventEmitter.emit('error', { subagentId, error: end.message ?? '', timestamp: Date.now() });
    } finally {
      // Cleared before `finish` goes out, so a listener of `finish` can already give the next
      // task.
      this.isExecuting = false;
    }
    const { text: finalText, terminateMode, loopType, message: reason } = end;
    eventEmitter.emit('finish', {
      subagentId,
      timestamp: Date.now(),
      terminateMode,
      finalText,
      ...(loopType && { loopType }),
      ...(reason && { message: reason }),
    });
    // Only `GOAL` counts as completed: an agent that hits `MAX_TURNS` or is `CANCELLED` is
    // reported as failed.
    this.report(terminateMode === 'GOAL' ? 'completed' : 'failed', end);
    return end;
  }

  private async work(
    context: ContextState,
    parts: readonly Part[],
    signal: AbortSignal,
  ): Promise<LoopEnd> {
    const { core } = this;
    // From the second task on `context` no longer shapes the chat. If the creation fails the field
    // stays undefined, and the next task tries again.
    this.chat ??= await core.createChat(context);
    this.tools ??= await core.prepareTools();
    const { max_turns: maxTurns, max_time_minutes: maxTimeMinutes } = core.runConfig;
    const message = { role: 'user' as const, parts: [...parts] };
    return await core.runReasoningLoop(
      this.chat,
      [message],
      this.tools,
      { signal },
      {
        maxTurns,
        maxTimeMinutes,
      },
    );
  }

  private report(status: string, end?: LoopEnd): void {
    const { name, runtimeContext, stats } = this.core;
    // At the start there is no end yet, so only name and status go out. The text of the answer is
    // added only where the logging of prompts is enabled.
    const event = new SubagentExecutionEvent(name, status, {
      ...(end && {
        terminate_reason: end.terminateMode,
        execution_summary: stats.getSummary(),
        ...(end.loopType && { loop_type: end.loopType }),
        ...(runtimeContext.getTelemetryLogPromptsEnabled() && { result: end.text }),
      }),
    });
    reportSafely(() => logSubagentExecution(runtimeContext, event));
  }
}
