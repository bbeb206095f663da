import type { Config } from '../../config/config.ts';
import { toPermissionMode } from '../../hooks/hookTypes.ts';
import type { EditorType } from '../../ide/externalEditors.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type {
  EarlierResult,
  ToolCallRequestInfo,
  ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import { shareAnswerBudget } from './answerRoom.ts';
import { boundBatchResults, recordToolResults } from './batchResults.ts';
import { admitCall } from './callAdmission.ts';
import type { CallEntry } from './callEntry.ts';
import { CallQuestions } from './callQuestions.ts';
import { isSafeCall, partitionByConcurrencySafety, runConcurrently } from './concurrencySafety.ts';
import { RetryCounts } from './invocationBuilding.ts';
import { dedupeRequestsByCallId } from './invocationGuard.ts';
import { applyBatchHooks } from './postToolBatch.ts';
import { RequestQueue } from './requestQueue.ts';
import { ToolCallBatch } from './toolCallBatch.ts';
import { type CompletedToolCall, isCompleted, type ToolCall } from './toolCallRecords.ts';
import { reportToolCall } from './toolCallReport.ts';
import { runToolCall } from './toolCallRun.ts';
import type { FullTurnQuestion } from './toolResultImages.ts';
import type { ToolResultRecorder } from './toolResultRecorder.ts';
import { NO_TOOL_SPANS, type ToolSpans } from './toolSpans.ts';

export interface CoreToolSchedulerOptions {
  config: Config;
  /** Live output of calls that run. */
  outputUpdateHandler?: (callId: string, output: ToolResultDisplay) => void;
  /** The finished batch, in the order of the calls. New requests may be scheduled from here. */
  onAllToolCallsComplete?: (calls: CompletedToolCall[]) => void | Promise<void>;
  /** All calls of the batch, at every change of one. Empty when the batch is over. */
  onToolCallsUpdate?: (calls: ToolCall[]) => void;
  getPreferredEditor: () => EditorType | undefined;
  /** Told when an editor that needed the terminal has given it back. */
  onEditorClose: () => void;
  /** Told right before an editor takes the terminal. */
  onEditorOpen?: () => void;
  /** Asked for each batch: the next session of a window has its own. Without one nothing is recorded. */
  getRecorder?: () => ToolResultRecorder | undefined;
  /** Whether the rest of the turn may move to a model that takes images. */
  onToolResultFullTurnModel?: FullTurnQuestion;
}

interface RunningBatch {
  calls: ToolCallBatch;
  questions: CallQuestions;
  onAbort: () => void;
}

/**
 * Takes the calls of one answer through judgement, approval and execution, and hands back the
 * finished batch. One owner has one scheduler, which serves one batch at a time.
 */
export class CoreToolScheduler {
  private readonly options: CoreToolSchedulerOptions;
  private readonly config: Config;
  private readonly spans: ToolSpans;
  private readonly queue = new RequestQueue();
  private readonly retries = new RetryCounts();
  private batch: RunningBatch | undefined;
  private isScheduling = false;
  private isRunningCalls = false;
  private mustRunAgain = false;
  private isFinishing = false;

  constructor(options: CoreToolSchedulerOptions) {
    this.options = options;
    this.config = options.config;
    this.spans = options.config.getToolSpans() ?? NO_TOOL_SPANS;
  }

  /** Results come through `onAllToolCallsComplete`. While a batch runs, the next request waits. */
  schedule(
    request: ToolCallRequestInfo | ToolCallRequestInfo[],
    signal: AbortSignal,
  ): Promise<void> {
    const requests = Array.isArray(request) ? request : [request];
    const serve = () => this.serve(requests, signal);
    const served = this.isBusy() ? this.queue.wait(signal, serve) : serve();
    // A request that came to nothing ends no batch, and others may wait behind it.
    return served.finally(() => this.serveNext());
  }

  private isBusy(): boolean {
    return this.isScheduling || this.batch !== undefined;
  }

  private async serve(requests: ToolCallRequestInfo[], signal: AbortSignal): Promise<void> {
    const unique = dedupeRequestsByCallId(requests);
    if (unique.length === 0) return;
    this.isScheduling = true;
    try {
      this.config.getWorkspaceContext().clearPathCache();
      const batch = this.openBatch(unique, signal);
      this.publish();
      for (const entry of batch.calls.entries) await this.admit(entry, batch);
    } finally {
      this.isScheduling = false;
    }
    await this.runScheduledCalls();
  }

  private openBatch(requests: ToolCallRequestInfo[], signal: AbortSignal): RunningBatch {
    const { config } = this;
    const { getPreferredEditor, onEditorOpen, onEditorClose } = this.options;
    const calls = new ToolCallBatch(requests, signal, this.spans, () => this.publish());
    const questions = new CallQuestions(
      calls,
      { config, signal, getPreferredEditor, onEditorOpen, onEditorClose },
      () => this.runScheduledCalls(),
    );
    const onAbort = () => this.cancelUnstartedCalls(calls);
    this.batch = { calls, questions, onAbort };
    config.getFileReadCache().beginAnswer();
    signal.addEventListener('abort', onAbort, { once: true });
    return this.batch;
  }

  private admit(entry: CallEntry, { calls, questions }: RunningBatch): Promise<void> {
    const { config, retries } = this;
    return admitCall(entry, { config, batch: calls, questions, retries });
  }

  /** Runs what may run. Pauses while a call waits for the user, who may still change everything. */
  private async runScheduledCalls(): Promise<void> {
    if (this.isRunningCalls) {
      this.mustRunAgain = true;
      return;
    }
    this.isRunningCalls = true;
    try {
      do {
        this.mustRunAgain = false;
        await this.attemptExecutionOfScheduledCalls();
      } while (this.mustRunAgain);
    } finally {
      this.isRunningCalls = false;
    }
    await this.finishBatch();
  }

  private async attemptExecutionOfScheduledCalls(): Promise<void> {
    const { batch } = this;
    if (!batch) return;
    const { entries } = batch.calls;
    const isSettled = ({ call, isPostponed }: CallEntry) =>
      call.status === 'scheduled' || isCompleted(call) || isPostponed;
    while (entries.every(isSettled)) {
      const postponed = entries.find(({ isPostponed }) => isPostponed);
      const ready = postponed ? entries.slice(0, entries.indexOf(postponed)) : entries;
      const scheduled = ready.filter(({ call }) => call.status === 'scheduled');
      if (scheduled.length === 0) {
        if (!postponed) return;
        postponed.isPostponed = false;
        await postponed.runInContext(() => this.admit(postponed, batch));
        continue;
      }
      // The calls of an agent may belong to a model with another context.
      await scheduled[0]?.runInContext(() => shareAnswerBudget(this.config, entries));
      const groups = partitionByConcurrencySafety(scheduled, ({ call }) => isSafeCall(call));
      for (const { concurrent, calls } of groups) {
        if (concurrent && calls.length > 1) {
          await runConcurrently(calls, entry => this.run(entry, batch));
          if (!entries.every(isSettled)) return;
          continue;
        }
        for (const entry of calls) {
          await this.run(entry, batch);
          if (!entries.every(isSettled)) return;
        }
      }
    }
  }

  private async run(entry: CallEntry, { calls, questions }: RunningBatch): Promise<void> {
    const { call } = entry;
    const { signal } = calls;
    if (call.status !== 'scheduled') return;
    const { request, tool, outcome } = call;
    const { onToolResultFullTurnModel } = this.options;
    if (calls.mustSkip(entry)) return calls.skip(entry);
    if (calls.buildsOnFailedChange(entry)) return calls.skipBehindFailure(entry);
    try {
      // The hooks around the call belong to its span, too.
      const runInSpan = <Result>(run: () => Result) =>
        this.spans.runInToolSpanContext(entry.span, run);
      const result = await entry.runInContext(() =>
        runInSpan(() =>
          runToolCall(entry, call, {
            config: this.config,
            spans: this.spans,
            signal,
            onStart: invocation => {
              invocation.setEarlierResults?.(listResults(calls.entries));
              calls.change(entry, { status: 'executing', request, tool, invocation, outcome });
            },
            onOutput: output =>
              this.callOwner(() => this.options.outputUpdateHandler?.(request.callId, output)),
            onToolResultFullTurnModel,
          }),
        ),
      );
      // Cancelled in the meantime, before it had started.
      if (isCompleted(entry.call)) return;
      if (result.kind === 'ask') {
        if (signal.aborted) return calls.cancel(entry);
        entry.isApprovedAfterHook = true;
        return questions.ask(entry, { ...call, invocation: result.invocation }, result.verdict);
      }
      if (result.status === 'success') this.retries.forget(request.name);
      calls.finish(entry, result.status, result.response);
    } catch (error) {
      calls.fail(entry, error);
    } finally {
      if (tool.name === ToolNames.SHELL) this.config.getWorkspaceContext().clearPathCache();
    }
  }

  /** Without this, a batch whose call waits for an answer would never end. */
  private cancelUnstartedCalls(calls: ToolCallBatch): void {
    for (const entry of calls.entries) {
      const { status } = entry.call;
      const isWaiting = status === 'awaiting_approval' || status === 'scheduled';
      if (isWaiting || entry.isPostponed) calls.cancel(entry);
    }
    void this.runScheduledCalls();
  }

  private async finishBatch(): Promise<void> {
    const { batch } = this;
    if (!batch || this.isScheduling || this.isFinishing) return;
    const { entries, signal } = batch.calls;
    const [first] = entries;
    const finished = entries.map(({ call }) => call).filter(isCompleted);
    if (!first || finished.length < entries.length) return;

    this.isFinishing = true;
    // The last answer may have come from elsewhere, but the calls may be those of an agent.
    const calls = await first
      .runInContext(() => this.completeResults(finished, entries, signal))
      .catch(error => {
        log.error('The results of a batch could not be completed:', error);
        return finished;
      });
    calls.forEach((call, index) => {
      const entry = entries[index];
      if (entry) entry.call = call;
    });
    this.publish();
    signal.removeEventListener('abort', batch.onAbort);
    // The owner may wait for the model's next answer, and so for its calls: from here on they are served.
    this.batch = undefined;
    this.config.getFileReadCache().endAnswer();
    this.isFinishing = false;
    const told = this.callOwner(() => this.options.onAllToolCallsComplete?.(calls));
    this.publish();
    await told;

    this.config
      .getMemoryPressureMonitor()
      ?.performCheck()
      .catch(error => log.warn('The memory could not be checked:', error));
    this.serveNext();
  }

  private serveNext(): void {
    if (!this.isBusy()) this.queue.serveNext();
  }

  private async completeResults(
    finished: CompletedToolCall[],
    entries: readonly CallEntry[],
    signal: AbortSignal,
  ): Promise<CompletedToolCall[]> {
    const { config } = this;
    const hooks = config.getHookSystem();
    const mode = toPermissionMode(config.getApprovalMode());
    const complete = await applyBatchHooks(hooks, finished, mode, signal);
    const calls = await boundBatchResults(config, complete);
    recordToolResults(this.options.getRecorder?.(), calls, entries);
    entries.forEach(({ span }, index) => {
      const call = calls[index];
      // The record of a call belongs to its span.
      if (call) this.spans.runInToolSpanContext(span, () => reportToolCall(config, call));
    });
    return calls;
  }

  private publish(): void {
    const calls = this.batch?.calls.entries.map(({ call }) => call) ?? [];
    void this.callOwner(() => this.options.onToolCallsUpdate?.(calls));
  }

  /** An owner that fails must not stop the calls, nor the requests that wait. */
  private async callOwner(call: () => void | Promise<void>): Promise<void> {
    try {
      await call();
    } catch (error) {
      log.error('A callback of the owner of the tool calls failed:', error);
    }
  }
}

function listResults(entries: readonly CallEntry[]): EarlierResult[] {
  return entries.flatMap(({ call, recordId }) =>
    isCompleted(call)
      ? [{ recordId, toolName: call.request.name, parts: call.response.responseParts }]
      : [],
  );
}

const log = createDebugLogger('TOOL_SCHEDULER');
