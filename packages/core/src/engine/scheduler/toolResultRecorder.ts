import type { ToolCallGoalContext, ToolCallResponseInfo } from '../../tools/base/toolTypes.ts';
import type { Part } from '../content/contentTypes.ts';
import type { CompletedToolCall } from './toolCallRecords.ts';

/** What the transcript keeps of a call beside the parts that went to the model. */
export interface ToolResultRecord
  extends Pick<
    ToolCallResponseInfo,
    | 'callId'
    | 'executionStatus'
    | 'resultDisplay'
    | 'persistedOutputFiles'
    | 'artifacts'
    | 'visionBridgeNotice'
    | 'error'
    | 'errorType'
  > {
  status: CompletedToolCall['status'];
}

export interface GoalToolResultProvenance {
  goalContext: ToolCallGoalContext;
  /** The goal's own bookkeeping, not work for it. */
  provenance?: 'goal_runtime';
}

export interface ToolResultRecorder {
  recordToolResult?(
    parts: readonly Part[],
    result: ToolResultRecord,
    provenance?: GoalToolResultProvenance,
    recordId?: string,
  ): void;
}
