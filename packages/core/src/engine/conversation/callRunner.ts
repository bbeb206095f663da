import type { Config } from '../../config/config.ts';
import {
  type ToolCallRequestInfo,
  ToolErrorType,
  type ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import type {
  CoreToolScheduler,
  CoreToolSchedulerOptions,
} from '../scheduler/coreToolScheduler.ts';
import type { CompletedToolCall, ToolCall } from '../scheduler/toolCallRecords.ts';
import type { FullTurnQuestion } from '../scheduler/toolResultImages.ts';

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

/** Gives the reason why the owner of the conversation does not let a call run. */
export type CallRefusal = (
  request: ToolCallRequestInfo,
) => string | undefined | Promise<string | undefined>;

/**
 * Runs the calls of one conversation. Its one scheduler remembers what has failed before, and tells
 * the model when it goes on in the same way.
 */
export class CallRunner {
  private readonly config: Config;
  private readonly editor: EditorHost | undefined;
  private readonly refuse: CallRefusal | undefined;
  private scheduler: CoreToolScheduler | undefined;
  private batch: Batch | undefined;

  constructor(config: Config, editor?: EditorHost, refuse?: CallRefusal) {
    this.config = config;
    this.editor = editor;
    this.refuse = refuse;
  }

  /** Ends with the finished batch, also after an abort: each call has its answer. */
  async run(
    requests: ToolCallRequestInfo[],
    signal: AbortSignal,
    tell: (event: CallEvent) => void,
    /** Whether the answer to the results may come from a model that sees their pictures. */
    askFullTurn: FullTurnQuestion = () => false,
  ): Promise<CompletedToolCall[]> {
    const refused = await this.refuseCalls(requests);
    const allowed = requests.filter(request => !refused.some(call => call.request === request));
    if (allowed.length === 0) {
      if (refused.length > 0) tell({ type: 'calls_finished', calls: refused });
      return refused;
    }
    const scheduler = await this.getScheduler();
    return new Promise((resolve, reject) => {
      this.batch = { tell, askFullTurn, resolve, requests, refused };
      scheduler.schedule(allowed, signal).catch(reject);
    });
  }

  private async refuseCalls(
    requests: readonly ToolCallRequestInfo[],
  ): Promise<CompletedToolCall[]> {
    const reasons: Array<{ request: ToolCallRequestInfo; reason: string }> = [];
    for (const request of requests) {
      const reason = await this.refuse?.(request);
      if (reason !== undefined) reasons.push({ request, reason });
    }
    if (reasons.length === 0) return [];
    const { createNotStartedToolErrorResponse } = await import('../scheduler/toolResponses.ts');
    return reasons.map(({ request, reason }) => ({
      status: 'error',
      request,
      durationMs: 0,
      response: createNotStartedToolErrorResponse(request, reason, ToolErrorType.EXECUTION_DENIED),
    }));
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
      getRecorder: () => config.getChatRecordingService(),
      onToolCallsUpdate: calls => {
        if (calls.length > 0) this.batch?.tell({ type: 'calls_changed', calls });
      },
      outputUpdateHandler: (callId, output) =>
        this.batch?.tell({ type: 'call_output', callId, output }),
      onToolResultFullTurnModel: selector => this.batch?.askFullTurn(selector) ?? false,
      onAllToolCallsComplete: calls => this.finish(calls),
    });
    return this.scheduler;
  }

  private finish(finished: CompletedToolCall[]): void {
    const { batch } = this;
    this.batch = undefined;
    const calls = batch ? inOrder(batch, finished) : finished;
    try {
      batch?.tell({ type: 'calls_finished', calls });
    } finally {
      batch?.resolve(calls);
    }
  }
}

function inOrder({ requests, refused }: Batch, finished: CompletedToolCall[]): CompletedToolCall[] {
  if (refused.length === 0) return finished;
  const placeOf = ({ request }: CompletedToolCall) => requests.indexOf(request);
  return [...finished, ...refused].sort((a, b) => placeOf(a) - placeOf(b));
}

interface Batch {
  /** All that the answer has asked for. */
  requests: readonly ToolCallRequestInfo[];
  refused: readonly CompletedToolCall[];
  tell: (event: CallEvent) => void;
  askFullTurn: FullTurnQuestion;
  resolve: (calls: CompletedToolCall[]) => void;
}
