import type { Config } from '@tarn-code/core/config/config';
import type { CoreToolScheduler } from '@tarn-code/core/core/scheduler/coreToolScheduler';
import type { CompletedToolCall, ToolCall } from '@tarn-code/core/core/scheduler/toolCallRecords';
import type { EditorType } from '@tarn-code/core/ide/externalEditors';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { isShellProgressData } from '@tarn-code/core/tools/shell/shellDisplay';
import { StateStore } from '../stateStore.ts';
import { FrameThrottle } from './frameThrottle.ts';
import type { RunningCallFacts } from './toolDisplay.ts';

export interface ToolCallRunnerOptions {
  config: Config;
  getPreferredEditor: () => EditorType | undefined;
  /** An editor takes the terminal. */
  onEditorOpen?: () => void;
  /** The terminal belongs to the interface again. */
  onEditorClose: () => void;
}

export interface ToolCallState extends RunningCallFacts {
  /** The batch that runs, in the order of its calls. */
  calls: readonly ToolCall[];
}

const NO_CALLS: ToolCallState = { calls: [] };

/** Many quick calls change faster than they can be drawn, and would wait for it. */
const CALLS_MS = 100;

/** Runs the calls of the conversation on the screen, and lets the interface follow them. */
export class ToolCallRunner {
  /** Told of questions at once, and of all else at a pace that can be drawn. */
  readonly state = new StateStore<ToolCallState>(NO_CALLS);
  private readonly options: ToolCallRunnerOptions;
  private readonly outputThrottle = new FrameThrottle(() => this.publish());
  private readonly callThrottle = new FrameThrottle(() => this.publish(), CALLS_MS);
  private scheduler: CoreToolScheduler | undefined;
  private current: Required<ToolCallState> | undefined;
  private onComplete: ((calls: CompletedToolCall[]) => void) | undefined;

  constructor(options: ToolCallRunnerOptions) {
    this.options = options;
  }

  /**
   * Ends with the finished batch, also after an abort. `onComplete` gets it in the very moment in
   * which the calls leave `state`, so that nobody sees the time in between.
   */
  async run(
    requests: ToolCallRequestInfo[],
    signal: AbortSignal,
    batchId: string,
    onComplete?: (calls: CompletedToolCall[]) => void,
  ): Promise<CompletedToolCall[]> {
    if (requests.length === 0) return [];
    const scheduler = await this.getScheduler();
    return new Promise((resolve, reject) => {
      this.current = { calls: [], batchId, outputs: new Map(), startTimes: new Map() };
      this.onComplete = calls => {
        // Some only learn of results here, so nobody may miss the last state of a call.
        this.callThrottle.settle();
        this.outputThrottle.cancel();
        this.current = undefined;
        onComplete?.(calls);
        this.state.set(NO_CALLS);
        resolve(calls);
      };
      scheduler.schedule(requests, signal).catch(reject);
    });
  }

  /** What most prompts never need is loaded with the first call. */
  private async getScheduler(): Promise<CoreToolScheduler> {
    if (this.scheduler) return this.scheduler;
    const { CoreToolScheduler } = await import('@tarn-code/core/core/scheduler/coreToolScheduler');
    const { config, getPreferredEditor, onEditorOpen, onEditorClose } = this.options;
    this.scheduler ??= new CoreToolScheduler({
      config,
      getPreferredEditor,
      onEditorOpen,
      onEditorClose,
      chatRecordingService: config.getChatRecordingService(),
      onToolCallsUpdate: calls => this.takeCalls(calls),
      outputUpdateHandler: (callId, output) => {
        // A sign of life must not take the place of what is on the screen.
        if (!this.current || isShellProgressData(output)) return;
        this.current.outputs = new Map([...this.current.outputs, [callId, output]]);
        this.outputThrottle.schedule();
      },
      onAllToolCallsComplete: calls => this.onComplete?.(calls),
    });
    return this.scheduler;
  }

  private takeCalls(calls: readonly ToolCall[]): void {
    const { current } = this;
    if (!current || calls.length === 0) return;
    // A question appears at once, and goes at once when it is answered: a key would meet the old one.
    const isUrgent = [...current.calls, ...calls].some(it => it.status === 'awaiting_approval');
    current.calls = calls;
    for (const { status, request } of calls) {
      if (status !== 'executing' || current.startTimes.has(request.callId)) continue;
      current.startTimes = new Map([...current.startTimes, [request.callId, Date.now()]]);
    }
    if (isUrgent) this.callThrottle.flush();
    else this.callThrottle.schedule();
  }

  private publish(): void {
    if (this.current) this.state.set({ ...this.current });
  }
}
