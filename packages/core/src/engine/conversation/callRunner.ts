import type { Config } from '../../config/config.ts';
import type { ToolCallRequestInfo, ToolResultDisplay } from '../../tools/base/toolTypes.ts';
import type {
  CoreToolScheduler,
  CoreToolSchedulerOptions,
} from '../scheduler/coreToolScheduler.ts';
import type { CompletedToolCall, ToolCall } from '../scheduler/toolCallRecords.ts';

/** What a front end gives when its user may change a proposed text in an editor of his own. */
export type EditorHost = Pick<
  CoreToolSchedulerOptions,
  'getPreferredEditor' | 'onEditorOpen' | 'onEditorClose'
>;

export type CallEvent =
  /** All calls of the answer, at every change of one. Those that wait take the user's answer. */
  | { type: 'calls_changed'; calls: readonly ToolCall[] }
  | { type: 'call_output'; callId: string; output: ToolResultDisplay }
  | { type: 'calls_finished'; calls: readonly CompletedToolCall[] };

/**
 * Runs the calls of one conversation. Its one scheduler remembers what has failed before, and tells
 * the model when it goes on in the same way.
 */
export class CallRunner {
  private readonly config: Config;
  private readonly editor: EditorHost | undefined;
  private scheduler: CoreToolScheduler | undefined;
  private batch: Batch | undefined;

  constructor(config: Config, editor?: EditorHost) {
    this.config = config;
    this.editor = editor;
  }

  /** Ends with the finished batch, also after an abort: each call has its answer. */
  async run(
    requests: ToolCallRequestInfo[],
    signal: AbortSignal,
    tell: (event: CallEvent) => void,
  ): Promise<CompletedToolCall[]> {
    if (requests.length === 0) return [];
    const scheduler = await this.getScheduler();
    return new Promise((resolve, reject) => {
      this.batch = { tell, resolve };
      scheduler.schedule(requests, signal).catch(reject);
    });
  }

  /** Many prompts are answered without any call, so it is loaded with the first one. */
  private async getScheduler(): Promise<CoreToolScheduler> {
    if (this.scheduler) return this.scheduler;
    const { CoreToolScheduler } = await import('../scheduler/coreToolScheduler.ts');
    const { config, editor } = this;
    this.scheduler ??= new CoreToolScheduler({
      config,
      getPreferredEditor: () => editor?.getPreferredEditor(),
      onEditorOpen: () => editor?.onEditorOpen?.(),
      onEditorClose: () => editor?.onEditorClose(),
      chatRecordingService: config.getChatRecordingService(),
      onToolCallsUpdate: calls => {
        if (calls.length > 0) this.batch?.tell({ type: 'calls_changed', calls });
      },
      outputUpdateHandler: (callId, output) =>
        this.batch?.tell({ type: 'call_output', callId, output }),
      onAllToolCallsComplete: calls => this.finish(calls),
    });
    return this.scheduler;
  }

  private finish(calls: CompletedToolCall[]): void {
    const { batch } = this;
    this.batch = undefined;
    try {
      batch?.tell({ type: 'calls_finished', calls });
    } finally {
      batch?.resolve(calls);
    }
  }
}

interface Batch {
  tell: (event: CallEvent) => void;
  resolve: (calls: CompletedToolCall[]) => void;
}
