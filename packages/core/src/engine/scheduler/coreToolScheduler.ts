import type { Config } from '../../config/config.ts';
import { toPermissionMode } from '../../hooks/hookTypes.ts';
import type { EditorType } from '../../ide/externalEditors.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ToolCallAnswer } from '../../permissions/planModeShell.ts';
import type { ToolCallVerdict } from '../../permissions/toolCallGate.ts';
import { runWithRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import { getDecisionFromOutcome } from '../../telemetry/decisions.ts';
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import {
  type ToolCallRequestInfo,
  type ToolCallResponseInfo,
  ToolConfirmationOutcome,
  ToolErrorType,
  type ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { RuntimeContentGeneratorView } from '../contentGenerator/contentGeneratorConfig.ts';
import { shareAnswerBudget } from './answerRoom.ts';
import { boundBatchResults, recordToolResults } from './batchResults.ts';
import { CallEntry, captureContext, type Question } from './callEntry.ts';
import { needsNoAnswer } from './callVerdict.ts';
import { describeChangedArguments } from './changedArguments.ts';
import {
  isToolCallConcurrencySafe,
  partitionByConcurrencySafety,
  runConcurrently,
} from './concurrencySafety.ts';
import { handleConfirmationResponse } from './confirmation.ts';
import { getRunningArguments, RetryCounts } from './invocationBuilding.ts';
import { dedupeRequestsByCallId } from './invocationGuard.ts';
import { changesSamePlace, isAboutText, needsEarlierCalls, readPlaces } from './laterJudgement.ts';
import { applyBatchHooks } from './postToolBatch.ts';
import { takeInRequest } from './requestIntake.ts';
import {
  type CompletedToolCall,
  isCompleted,
  type ScheduledToolCall,
  type ToolCall,
} from './toolCallRecords.ts';
import { reportToolCall } from './toolCallReport.ts';
import { CANCELLED_MESSAGE, runToolCall } from './toolCallRun.ts';
import { createErrorResponse } from './toolResponses.ts';
import type { FullTurnQuestion } from './toolResultImages.ts';
import type { ToolResultRecorder } from './toolResultRecorder.ts';
import { NO_TOOL_SPANS, setToolSpanFailure, type ToolSpans } from './toolSpans.ts';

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
  /** Without it no result is recorded. */
  chatRecordingService?: ToolResultRecorder;
  /** Whether the rest of the turn may move to a model that takes images. */
  onToolResultFullTurnModel?: FullTurnQuestion;
  /** Which calls the diagnostics of results follow; all of them if not given. */
  shouldObserveProducer?: (request: ToolCallRequestInfo) => boolean;
}

interface QueuedRequest {
  serve: () => void;
}

interface Batch {
  entries: CallEntry[];
  signal: AbortSignal;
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
  private readonly requestQueue: QueuedRequest[] = [];
  private readonly retries = new RetryCounts();
  private batch: Batch | undefined;
  private isScheduling = false;
  private isRunningCalls = false;
  private mustRunAgain = false;
  /** How often an answer has stood for other calls, too. */
  private releaseCount = 0;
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
    runtimeView?: RuntimeContentGeneratorView,
  ): Promise<void> {
    const requests = Array.isArray(request) ? request : [request];
    const serve = () =>
      runtimeView
        ? runWithRuntimeContentGenerator(runtimeView, () => this.serve(requests, signal))
        : this.serve(requests, signal);
    // A request that came to nothing ends no batch, and others may wait behind it.
    return (this.isBusy() ? this.enqueue(signal, serve) : serve()).finally(() => this.serveNext());
  }

  private isBusy(): boolean {
    return this.isScheduling || this.batch !== undefined;
  }

  private enqueue(signal: AbortSignal, serve: () => Promise<void>): Promise<void> {
    return new Promise((resolve, reject) => {
      const cancel = () => {
        const place = this.requestQueue.indexOf(queued);
        if (place < 0) return;
        this.requestQueue.splice(place, 1);
        reject(new Error('Tool call cancelled while in queue.'));
      };
      const inOwnContext = captureContext();
      const queued: QueuedRequest = {
        serve: () => {
          signal.removeEventListener('abort', cancel);
          inOwnContext(serve).then(resolve, reject);
        },
      };
      this.requestQueue.push(queued);
      if (signal.aborted) cancel();
      else signal.addEventListener('abort', cancel, { once: true });
    });
  }

  private async serve(requests: ToolCallRequestInfo[], signal: AbortSignal): Promise<void> {
    const unique = dedupeRequestsByCallId(requests);
    if (unique.length === 0) return;
    this.isScheduling = true;
    try {
      this.config.getWorkspaceContext().clearPathCache();
      const entries = unique.map(
        request =>
          new CallEntry(
            request,
            this.spans.startToolSpan(request.name, { call_id: request.callId }),
          ),
      );
      const onAbort = () => this.cancelUnstartedCalls();
      this.batch = { entries, signal, onAbort };
      signal.addEventListener('abort', onAbort, { once: true });
      this.publish();
      for (const entry of entries) await this.takeIn(entry, signal);
    } finally {
      this.isScheduling = false;
    }
    await this.runScheduledCalls();
  }

  private async takeIn(entry: CallEntry, signal: AbortSignal): Promise<void> {
    const { request } = entry;
    const { releaseCount } = this;
    try {
      if (signal.aborted) return this.cancel(entry);
      // Hooks and other judges may take their time, and the user sees meanwhile what it is about.
      const show = async (tool: DeclarativeTool, invocation: ToolInvocation) => {
        entry.proposedArguments ??= getRunningArguments(invocation);
        this.change(entry, { status: 'validating', request, tool, invocation });
        const earlier = this.getOpenChangesBefore(entry);
        return !(
          earlier.length > 0 &&
          (isBehindPostponed(earlier, entry.call) ||
            changesSamePlace(earlier, tool, invocation) ||
            (await needsEarlierCalls(this.config, tool, invocation)))
        );
      };
      const taken = await takeInRequest(this.config, request, signal, this.retries, show);
      if (signal.aborted) return this.cancel(entry);
      if (taken.kind === 'postponed') {
        entry.isPostponed = true;
        return;
      }
      if (taken.kind === 'answered') {
        return this.finish(entry, 'error', taken.response, taken.tool);
      }
      const { tool, invocation, verdict } = taken;
      const call: ScheduledToolCall = { status: 'scheduled', request, tool, invocation };
      // A call that is refused says what it was about, too.
      entry.call = { ...call, status: 'validating' };
      entry.judgedPlaces = readPlaces(invocation);
      // While this call was judged, an answer to another one may have allowed it, too.
      const isReleased =
        verdict.kind === 'ask' &&
        releaseCount !== this.releaseCount &&
        (await entry.runInContext(() => needsNoAnswer(this.config, call, signal)));
      if (signal.aborted) return this.cancel(entry);
      if (verdict.kind === 'run' || isReleased) this.change(entry, call);
      else if (verdict.kind === 'ask') this.ask(entry, call, verdict);
      else if (!isAboutText(tool, verdict.errorType)) this.refuse(entry, verdict);
      else if (this.getOpenChangesBefore(entry).length > 0) entry.isPostponed = true;
      // It builds on the text that the refused change would have made.
      else if (this.isBehindRefusedChange(entry)) this.cancel(entry, SKIPPED_MESSAGE);
      else this.refuse(entry, verdict);
    } catch (error) {
      this.fail(entry, error);
    }
  }

  /** Calls of the same answer that are still going to change something first. */
  private getOpenChangesBefore(entry: CallEntry): CallEntry[] {
    const entries = this.batch?.entries ?? [];
    const earlier = entries.slice(0, entries.indexOf(entry));
    return earlier.filter(({ call }) => !isCompleted(call) && !isSafe(call));
  }

  private ask(entry: CallEntry, call: ScheduledToolCall, question: Question): void {
    entry.question = question;
    entry.answer = undefined;
    entry.judgedPlaces = readPlaces(call.invocation);
    entry.blockedSpan ??= this.spans.startToolBlockedOnUserSpan(entry.span, {
      tool_name: entry.request.name,
      call_id: entry.request.callId,
    });
    this.change(entry, {
      ...call,
      status: 'awaiting_approval',
      confirmationDetails: {
        ...question.details,
        onConfirm: (outcome, payload) => this.answer(entry, { outcome, payload }),
      },
    });
  }

  /**
   * Dialog, remote client and a change of the approval mode may all answer. Only the first answer
   * counts: a second approval would run the call twice, a late "no" would mark it cancelled while
   * it runs.
   */
  private async answer(entry: CallEntry, given: ToolCallAnswer): Promise<void> {
    const { call, question } = entry;
    const signal = this.batch?.signal;
    if (call.status !== 'awaiting_approval' || entry.answer || !question || !signal) return;
    entry.answer = given;
    try {
      const result = await entry.runInContext(() =>
        handleConfirmationResponse(call, question, given, {
          config: this.config,
          signal,
          getPreferredEditor: this.options.getPreferredEditor,
          onEditorClose: this.options.onEditorClose,
          onEditorOpen: this.options.onEditorOpen,
        }),
      );
      const allowsMore = getDecisionFromOutcome(given.outcome) === 'auto_accept';
      if (result.kind === 'run' && allowsMore) await this.releaseOthers(entry, signal);
      // The batch may have been aborted while the answer was in work.
      if (entry.call !== call) return;
      const { request, tool } = call;
      if (result.kind === 'ask') {
        const proposal = {
          status: 'scheduled',
          request,
          tool,
          invocation: result.invocation,
        } as const;
        return this.ask(entry, proposal, result.question);
      }
      const isCancel = result.kind === 'cancel';
      const outcome = isCancel ? ToolConfirmationOutcome.Cancel : given.outcome;
      entry.outcome = outcome;
      this.endQuestion(entry, getDecisionFromOutcome(outcome));
      if (result.kind === 'run') {
        const { invocation } = result;
        // Other arguments were judged with the answer.
        if (invocation !== call.invocation) entry.judgedPlaces = readPlaces(invocation);
        const args = getRunningArguments(invocation);
        // The answer of a changed file shows where its text differs from the proposed one.
        const tellsItself = call.confirmationDetails.type === 'edit';
        const change = describeChangedArguments(entry.proposedArguments ?? args, args);
        if (change && !tellsItself) entry.hookContexts.push(change);
        this.change(entry, { status: 'scheduled', request, tool, invocation, outcome });
      } else if (result.kind === 'cancel') {
        entry.isRefusedChange = !isSafe(call);
        this.cancel(entry, result.message, result.reason);
      } else this.refuse(entry, result);
    } catch (error) {
      if (entry.call === call) {
        this.fail(entry, error);
      }
    } finally {
      if (entry.answer === given) entry.answer = undefined;
    }
    await this.runScheduledCalls();
  }

  /** Who allows something always has answered the other questions about it, too. */
  private async releaseOthers(answered: CallEntry, signal: AbortSignal): Promise<void> {
    this.releaseCount++;
    for (const entry of this.batch?.entries ?? []) {
      const { call } = entry;
      const isOpen = () => entry.call === call && !entry.answer;
      // A hook that wants the user to look is not content with a rule.
      if (entry === answered || call.status !== 'awaiting_approval' || !isOpen()) continue;
      if (entry.isApprovedAfterHook) continue;
      const isFree = await entry.runInContext(() => needsNoAnswer(this.config, call, signal));
      if (!isFree || !isOpen()) continue;
      const { request, tool, invocation } = call;
      this.endQuestion(entry, 'auto_accept');
      this.change(entry, { status: 'scheduled', request, tool, invocation });
    }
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
    if (!this.batch) return;
    const { entries, signal } = this.batch;
    const isSettled = ({ call, isPostponed }: CallEntry) =>
      call.status === 'scheduled' || isCompleted(call) || isPostponed;
    while (entries.every(isSettled)) {
      const postponed = entries.find(({ isPostponed }) => isPostponed);
      const ready = postponed ? entries.slice(0, entries.indexOf(postponed)) : entries;
      const scheduled = ready.filter(({ call }) => call.status === 'scheduled');
      if (scheduled.length === 0) {
        if (!postponed) return;
        postponed.isPostponed = false;
        await postponed.runInContext(() => this.takeIn(postponed, signal));
        continue;
      }
      // The calls of an agent may belong to a model with another context.
      await scheduled[0]?.runInContext(() => shareAnswerBudget(this.config, entries));
      for (const { concurrent, calls } of partitionByConcurrencySafety(scheduled, ({ call }) =>
        isSafe(call),
      )) {
        if (concurrent && calls.length > 1) {
          await runConcurrently(calls, entry => this.run(entry));
          if (!entries.every(isSettled)) return;
          continue;
        }
        for (const entry of calls) {
          await this.run(entry);
          if (!entries.every(isSettled)) return;
        }
      }
    }
  }

  private async run(entry: CallEntry): Promise<void> {
    const { call } = entry;
    const signal = this.batch?.signal;
    if (call.status !== 'scheduled' || !signal) return;
    const { request, tool, outcome } = call;
    const { shouldObserveProducer, onToolResultFullTurnModel } = this.options;
    if (!entry.question && this.isBehindRefusedChange(entry)) {
      return this.cancel(entry, SKIPPED_MESSAGE);
    }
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
            onStart: invocation =>
              this.change(entry, { status: 'executing', request, tool, invocation, outcome }),
            onOutput: output =>
              this.callOwner(() => this.options.outputUpdateHandler?.(request.callId, output)),
            onToolResultFullTurnModel,
            shouldObserveProducer: shouldObserveProducer?.(request) ?? true,
          }),
        ),
      );
      // Cancelled in the meantime, before it had started.
      if (isCompleted(entry.call)) return;
      if (result.kind === 'ask') {
        if (signal.aborted) return this.cancel(entry);
        entry.isApprovedAfterHook = true;
        return this.ask(entry, { ...call, invocation: result.invocation }, result.verdict);
      }
      if (result.status === 'success') this.retries.forget(request.name);
      this.finish(entry, result.status, result.response);
    } catch (error) {
      this.fail(entry, error);
    } finally {
      if (tool.name === ToolNames.SHELL) this.config.getWorkspaceContext().clearPathCache();
    }
  }

  private isBehindRefusedChange(entry: CallEntry): boolean {
    const entries = this.batch?.entries ?? [];
    return entries.slice(0, entries.indexOf(entry)).some(({ isRefusedChange }) => isRefusedChange);
  }

  /** Without this, a batch whose call waits for an answer would never end. */
  private cancelUnstartedCalls(): void {
    for (const entry of this.batch?.entries ?? []) {
      const { status } = entry.call;
      const isWaiting = status === 'awaiting_approval' || status === 'scheduled';
      if (isWaiting || entry.isPostponed) this.cancel(entry);
    }
    void this.runScheduledCalls();
  }

  private async finishBatch(): Promise<void> {
    const { batch } = this;
    if (!batch || this.isScheduling || this.isFinishing) return;
    const { entries, signal, onAbort } = batch;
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
    signal.removeEventListener('abort', onAbort);
    // The owner may wait for the model's next answer, and so for its calls: from here on they are served.
    this.batch = undefined;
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
    if (!this.isBusy()) this.requestQueue.shift()?.serve();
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
    recordToolResults(this.options.chatRecordingService, calls);
    entries.forEach(({ span }, index) => {
      const call = calls[index];
      // The record of a call belongs to its span.
      if (call) this.spans.runInToolSpanContext(span, () => reportToolCall(config, call));
    });
    return calls;
  }

  private cancel(entry: CallEntry, message = CANCELLED_MESSAGE, refusalReason?: string): void {
    entry.isPostponed = false;
    setToolSpanFailure(entry.span, 'cancelled', message);
    const response = createErrorResponse(entry.request, message, undefined, 'not_started');
    if (refusalReason) response.refusalReason = refusalReason;
    const details = entry.question?.details;
    if (details?.type === 'edit') {
      // The user sees what was not done.
      const { fileDiff, fileName, filePath, originalContent = null, newContent } = details;
      response.resultDisplay = { fileDiff, fileName, filePath, originalContent, newContent };
    }
    this.finish(entry, 'cancelled', response);
  }

  private refuse(
    entry: CallEntry,
    { message, errorType, failureKind }: Omit<Extract<ToolCallVerdict, { kind: 'refuse' }>, 'kind'>,
  ): void {
    const status = entry.call.status === 'executing' ? 'failed' : 'not_started';
    setToolSpanFailure(entry.span, failureKind, message);
    this.finish(entry, 'error', createErrorResponse(entry.request, message, errorType, status));
  }

  private fail(entry: CallEntry, error: unknown): void {
    const errorType = ToolErrorType.EXECUTION_FAILED;
    const message = getErrorMessage(error);
    this.refuse(entry, { message, errorType, failureKind: 'tool_exception' });
  }

  private finish(
    entry: CallEntry,
    status: CompletedToolCall['status'],
    response: ToolCallResponseInfo,
    tool: DeclarativeTool | undefined = 'tool' in entry.call ? entry.call.tool : undefined,
  ): void {
    const { call } = entry;
    if (isCompleted(call)) return;
    const invocation: ToolInvocation | undefined =
      'invocation' in call ? call.invocation : undefined;
    this.change(entry, {
      status,
      request: call.request,
      tool,
      invocation,
      response,
      durationMs: entry.durationMs,
      outcome: entry.outcome,
    });
    // An answered one has ended already.
    this.endQuestion(entry, 'aborted', 'system');
    // Other calls of the batch may work for a long time yet.
    this.spans.endToolSpan(entry.span);
  }

  private endQuestion(entry: CallEntry, decision: string, source = 'user'): void {
    if (!entry.blockedSpan) return;
    this.spans.endToolBlockedOnUserSpan(entry.blockedSpan, { decision, source });
    entry.blockedSpan = undefined;
  }

  private change(entry: CallEntry, call: ToolCall): void {
    entry.call = call;
    this.publish();
  }

  private publish(): void {
    const calls = this.batch?.entries.map(({ call }) => call) ?? [];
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

/** Questions come in the order of the calls: who allows a test has seen all that is to be tested. */
function isBehindPostponed(earlier: readonly CallEntry[], call: ToolCall): boolean {
  return !isSafe(call) && earlier.some(({ isPostponed }) => isPostponed);
}

function isSafe(call: ToolCall): boolean {
  if (!('tool' in call && call.tool && 'invocation' in call && call.invocation)) return false;
  const { tool, invocation } = call;
  return isToolCallConcurrencySafe(tool.name, tool.kind, getRunningArguments(invocation));
}

const SKIPPED_MESSAGE = 'Skipped, because an earlier call of this answer was rejected.';
const log = createDebugLogger('TOOL_SCHEDULER');
