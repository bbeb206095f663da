import type { CallEvent } from '@tarn-code/core/engine/conversation/callRunner';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { isShellProgressData } from '@tarn-code/core/tools/shell/shellDisplay';
import { StateStore } from '../../utils/stateStore.ts';
import { FrameThrottle } from './frameThrottle.ts';
import { findRunningShell, type RunningShell } from './runningShell.ts';
import type { RunningCallFacts } from './toolDisplay.ts';

export interface ToolCallState extends RunningCallFacts {
  /** The batch that runs, in the order of its calls. */
  calls: readonly ToolCall[];
}

const NO_CALLS: ToolCallState = { calls: [] };

/** Many quick calls change faster than they can be drawn, and would wait for it. */
const CALLS_MS = 100;

/** The calls of tools that run now, for whoever draws them or answers them. */
export class ToolCallStore {
  /** Changes at the pace of the screen; only a question comes and goes at once. */
  readonly state = new StateStore<ToolCallState>(NO_CALLS);
  private readonly outputThrottle = new FrameThrottle(() => this.publish());
  private readonly callThrottle = new FrameThrottle(() => this.publish(), CALLS_MS);
  private readonly listeners = new Set<(event: CallEvent) => void>();
  private current: Required<ToolCallState> | undefined;

  /** For those who must not miss any change. Gives a function that unsubscribes. */
  readonly follow = (listener: (event: CallEvent) => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  take(event: CallEvent, batchId: string): void {
    if (event.type === 'calls_changed') this.takeCalls(event.calls, batchId);
    else if (event.type === 'calls_finished') this.forget();
    // A sign of life must not take the place of what is on the screen.
    else if (this.current && !isShellProgressData(event.output)) {
      const { callId, output } = event;
      this.current.outputs = new Map([...this.current.outputs, [callId, output]]);
      this.outputThrottle.schedule();
    }
    for (const listener of [...this.listeners]) listener(event);
  }

  /** The shell command of the model that runs in the foreground. Ask at the moment of a key. */
  readonly getRunningShell = (): RunningShell | undefined =>
    findRunningShell(this.current?.calls ?? []);

  dispose(): void {
    this.outputThrottle.cancel();
    this.callThrottle.cancel();
  }

  private takeCalls(calls: readonly ToolCall[], batchId: string): void {
    const before = listWaiting(this.current?.calls ?? []);
    this.current ??= { calls, batchId, outputs: new Map(), startTimes: new Map() };
    const { current } = this;
    current.calls = calls;
    for (const { status, request } of calls) {
      if (status !== 'executing' || current.startTimes.has(request.callId)) continue;
      current.startTimes = new Map([...current.startTimes, [request.callId, Date.now()]]);
    }
    if (listWaiting(calls) === before) this.callThrottle.schedule();
    else this.callThrottle.flush();
  }

  private forget(): void {
    this.current = undefined;
    this.outputThrottle.cancel();
    this.callThrottle.cancel();
    this.state.set(NO_CALLS);
  }

  private publish(): void {
    if (this.current) this.state.set({ ...this.current });
  }
}

function listWaiting(calls: readonly ToolCall[]): string {
  const waiting = calls.filter(({ status }) => status === 'awaiting_approval');
  return waiting.map(({ request }) => request.callId).join('\n');
}
