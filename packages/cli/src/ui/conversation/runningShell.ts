import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { isQuestion } from '@tarn-code/core/shell/execution/inputWatch';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import type { ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';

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

/** Whether the last that the model's command has written reads like a question to the user. */
export function isShellAsking(
  calls: readonly ToolCall[],
  outputs: ReadonlyMap<string, ToolResultDisplay> = new Map(),
): boolean {
  const shell = findRunningShell(calls);
  const line = shell && readLastLine(outputs.get(shell.callId));
  return line !== undefined && isQuestion(line);
}

function readLastLine(output: ToolResultDisplay | undefined): string | undefined {
  if (typeof output === 'string') return output.trimEnd().split('\n').at(-1)?.trim();
  if (!output || !('ansiOutput' in output) || !Array.isArray(output.ansiOutput)) return undefined;
  const lines = output.ansiOutput.map(tokens =>
    Array.isArray(tokens)
      ? tokens
          .map(token => String(token.text))
          .join('')
          .trim()
      : '',
  );
  return lines.findLast(line => line !== '');
}
