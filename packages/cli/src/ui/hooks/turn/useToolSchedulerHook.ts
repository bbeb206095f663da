import type { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { useRef, useState, useSyncExternalStore } from 'react';
import { findRunningShell, type RunningShell } from './runningShell.ts';
import { ToolCallRunner, type ToolCallRunnerOptions } from './toolCallRunner.ts';
import { approveWaitingCalls } from './toolDisplay.ts';

export interface ToolSchedulerHook {
  /** The calls that run or wait, in their order. */
  toolCalls: readonly ToolCall[];
  /** For the turn hook and whoever has to see every change. The same object at all times. */
  runner: ToolCallRunner;
  /** After a change of the approval mode: answers the calls that wait and need no answer any more. */
  autoApproveOnModeChange: (mode: ApprovalMode) => Promise<void>;
  /** The shell command of the model that runs in the foreground. Ask at the moment of a key. */
  getRunningShell: () => RunningShell | undefined;
}

export function useToolSchedulerHook(options: ToolCallRunnerOptions): ToolSchedulerHook {
  const latest = useRef(options);
  latest.current = options;
  const [stable] = useState(() => {
    const runner = new ToolCallRunner({
      config: options.config,
      getPreferredEditor: () => latest.current.getPreferredEditor(),
      onEditorOpen: () => latest.current.onEditorOpen?.(),
      onEditorClose: () => latest.current.onEditorClose(),
    });
    return {
      runner,
      autoApproveOnModeChange: (mode: ApprovalMode) =>
        approveWaitingCalls(runner.state.get().calls, mode, options.config),
      getRunningShell: () => findRunningShell(runner.state.get().calls),
    };
  });
  const { calls } = useSyncExternalStore(stable.runner.state.subscribe, stable.runner.state.get);
  return { ...stable, toolCalls: calls };
}
