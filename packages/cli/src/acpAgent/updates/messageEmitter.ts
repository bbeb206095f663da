/*
 * Turns what is said in a session into transcript updates and hands them to the client. Each
 * method builds one update with a builder from core and returns the promise of its sending, so the
 * caller decides whether to wait and has to deal with a failure. What sets one kind of message
 * apart travels in `extra`, such as its source or the agent it comes from. The only shared state
 * written here is the usage total of the context.
 */
import { projectActiveGoal } from '@tarn-code/core/engine/client/activeGoal';
import type { UsageMetadata } from '@tarn-code/core/engine/contentGenerator/contentGenerator';
import type { VisionBridgeResult } from '@tarn-code/core/engine/visionBridge/bridgeTexts';
import { addToUsage } from '@tarn-code/core/sessions/replay/replayState';
import { BaseEmitter } from '@tarn-code/core/sessions/updates/baseEmitter';
import {
  createTranscriptMessageUpdate,
  createTranscriptUsageUpdate,
  type SubagentMetadata,
} from '@tarn-code/core/sessions/updates/updateBuilders';

export interface MessageOptions {
  thought?: boolean;
  timestamp?: string | number;
  subagent?: SubagentMetadata;
}

/** Tells the client what is said: by the model, by commands, by the program itself. */
export class MessageEmitter extends BaseEmitter {
  emitMessage(
    text: string,
    role: 'user' | 'assistant',
    { thought = false, timestamp, subagent }: MessageOptions = {},
  ): Promise<void> {
    return this.sendUpdate(
      createTranscriptMessageUpdate({ role, thought, text, timestamp, extra: { ...subagent } }),
    );
  }

  emitUsageMetadata(
    usage: UsageMetadata,
    durationMs?: number,
    subagent?: SubagentMetadata,
  ): Promise<void> {
    // The total grows before the update is sent, so it counts usage that the client never hears
    // of, and that of agents whose tracker shares this context.
    if (this.context.usage) addToUsage(this.context.usage, usage);
    return this.sendUpdate(
      createTranscriptUsageUpdate(usage, {
        extra: { ...subagent, ...(durationMs !== undefined && { durationMs }) },
      }),
    );
  }

  /** Stands by itself: clients join it with no text around it. */
  emitNotice(text: string, source: string, extra: object = {}): Promise<void> {
    // `extra` is spread last, so a caller's own `source` or flag would win over the ones set here.
    return this.sendUpdate(
      createTranscriptMessageUpdate({
        role: 'assistant',
        text,
        extra: { source, tarnDiscreteMessage: true, ...extra },
      }),
    );
  }

  /** Without a text: the client may say that hooks keep the agent at work. */
  emitStopHookLoop(reasons: readonly string[]): Promise<void> {
    const { length } = reasons;
    const snapshot = this.context.config?.getGoalRuntime?.()?.getSnapshot();
    // Without a config, a goal runtime or an active goal, all four are undefined, and `goal` is
    // left out below.
    const { condition, iterations, setAt, lastReason } =
      (snapshot && projectActiveGoal(snapshot)) ?? {};
    const stopHookLoop = {
      iterationCount: length,
      reasons,
      stopHookCount: length,
      ...(condition !== undefined && {
        goal: { condition, iterations, setAt, ...(lastReason !== undefined && { lastReason }) },
      }),
    };
    return this.sendUpdate(
      createTranscriptMessageUpdate({ role: 'assistant', text: '', extra: { stopHookLoop } }),
    );
  }

  emitVisionBridgeNotice(text: string, result: VisionBridgeResult): Promise<void> {
    const { status, convertedCount, omittedCount, modelId, modelEndpoint, egressOccurred } = result;
    // The model name loses what stands before its first colon: `a:b:c` becomes `b:c`, and a name
    // without a colon stays whole. An `egressOccurred` that is not set is told as false.
    return this.emitNotice(text, 'vision_bridge_notice', {
      visionBridgeNotice: {
        status,
        convertedCount,
        omittedCount,
        ...(modelId && { modelName: modelId.replace(/^[^:]+:/, '') }),
        ...(modelEndpoint && { modelEndpoint }),
        egressOccurred: egressOccurred === true,
      },
    });
  }

  /**
   * `keepLines` looks for this source to fence command output that has several lines.
   */
  emitSlashCommandOutput(text: string, timestamp?: string | number): Promise<void> {
    return this.sendUpdate(
      createTranscriptMessageUpdate({
        role: 'assistant',
        text,
        timestamp,
        extra: { source: 'slash_command' },
      }),
    );
  }
}
