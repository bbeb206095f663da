import type { GoalRuntime } from '../../goals/goalRuntime.ts';
import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import type { CumulativeUsage } from '../replay/replayState.ts';
import type { SessionUpdate } from './sessionUpdate.ts';
import { toTranscriptEpochMs } from './updateMeta.ts';

export interface EmitterContext {
  sessionId: string;
  sendUpdate(update: SessionUpdate): Promise<void>;
  /** Takes over what it is given, and sends it in its own way. */
  messageRewriter?: { interceptUpdate(update: SessionUpdate): Promise<void> };
  /** What the session has cost so far. Its plans tell it. */
  usage?: CumulativeUsage;
  /** There in a session with tools of its own. */
  config?: {
    getToolRegistry(): ToolRegistry | undefined;
    getGoalRuntime?(): GoalRuntime | undefined;
    getModel?(): string;
  };
}

export class BaseEmitter {
  protected readonly context: EmitterContext;

  constructor(context: EmitterContext) {
    this.context = context;
  }

  static toEpochMs(timestamp: unknown): number | undefined {
    return toTranscriptEpochMs(timestamp);
  }

  get sessionId(): string {
    return this.context.sessionId;
  }

  /** Completes when the update has been delivered. */
  protected sendUpdate(update: SessionUpdate): Promise<void> {
    const { messageRewriter } = this.context;
    return messageRewriter
      ? messageRewriter.interceptUpdate(update)
      : this.context.sendUpdate(update);
  }
}
