import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';

export interface RunningShell {
  callId: string;
  /** Where typed keys go. */
  processId: number;
  /** The command runs on, and the model gets its answer at once. False when that can't be done. */
  moveToBackground: () => boolean;
}

export function findRunningShell(calls: readonly ToolCall[]): RunningShell | undefined {
  for (const { status, request, invocation } of calls) {
    if (status !== 'executing' || request.name !== ToolNames.SHELL || !invocation) continue;
    if (!('processId' in invocation) || !('moveToBackground' in invocation)) continue;
    const { processId, moveToBackground } = invocation;
    // Commands that only edit a file have no process.
    if (typeof processId !== 'number' || typeof moveToBackground !== 'function') continue;
    return {
      callId: request.callId,
      processId,
      moveToBackground: () => moveToBackground.call(invocation) === true,
    };
  }
  return undefined;
}
