import type { Config } from '@tarn-code/core/config/config';
import type { RetryInfo, TurnEndEvent, TurnEvent } from '@tarn-code/core/core/client/turnEvents';
import type { TurnOptions } from '@tarn-code/core/core/client/turnOptions';
import type { Part } from '@tarn-code/core/core/content/contentTypes';
import { toParts } from '@tarn-code/core/core/content/parts';
import {
  type CompletedToolCall,
  isCompleted,
  type ToolCall,
} from '@tarn-code/core/core/scheduler/toolCallRecords';
import { createErrorResponse } from '@tarn-code/core/core/scheduler/toolResponses';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { settleChatRecording } from '@tarn-code/core/sessions/recording/chatRecordingService';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import {
  type ToolCallRequestInfo,
  ToolConfirmationOutcome,
  ToolErrorType,
} from '@tarn-code/core/tools/base/toolTypes';
import { getErrorStatus } from '@tarn-code/core/utils/errors/errors';
import {
  FatalBudgetExceededError,
  FatalCancellationError,
  FatalError,
} from '@tarn-code/core/utils/errors/fatalErrors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { describeSessionRefusal } from '../entry/sessionRefusal.ts';
import { nextBackgroundPrompt, tellFinishedShells } from './backgroundWork.ts';
import {
  CANCELLED_MESSAGE,
  classifyApiError,
  createTurnLimitError,
  describeError,
  handleToolError,
} from './errorExits.ts';
import { formatLoopDetectedMessage } from './goalTexts.ts';
import type { BaseJsonOutputAdapter } from './io/baseJsonOutputAdapter.ts';
import { takeInterruptedTurn } from './lastTurn.ts';
import { buildPromptParts } from './promptParts.ts';
import { RunBudget } from './runBudget.ts';
import {
  emitNonInteractiveFinalMessage,
  readSessionFigures,
  stopBackgroundTasks,
} from './runResult.ts';
import {
  buildInitialSystemReminders,
  describeSessionOnce,
  insertAfterFunctionResponses,
} from './sessionDescription.ts';

export interface RunOptions {
  adapter: BaseJsonOutputAdapter;
  /** Cancels the run. */
  abortController?: AbortController;
  /** Called once it is certain that the prompt needs a model, for runs that have not signed in. */
  signIn?: () => Promise<void>;
  /** The input is no command, whatever it begins with. */
  isPlainText?: boolean;
  /** There when a program answers the questions about tool calls. */
  controlService?: ApprovalService;
  /** A cancelled run ends with `TurnInterruptedError`, after which the session goes on. */
  recoverableCancellation?: boolean;
  /** There is no new input: what the model has not answered yet is sent again. */
  continueLastTurn?: boolean;
}

export interface ApprovalService {
  /** For the calls of one answer; told of each change. */
  getToolCallUpdateCallback(): (calls: readonly ToolCall[]) => void;
}

export class TurnInterruptedError extends Error {
  override name = 'TurnInterruptedError';

  constructor() {
    super(CANCELLED_MESSAGE);
  }
}

/**
 * Works through one prompt until the model asks for no more tools. Whatever happens, the adapter gets
 * exactly one result. Gives the exit code; a failure is thrown. The process goes on in either case.
 */
export async function runNonInteractive(
  config: Config,
  settings: LoadedSettings,
  input: string,
  promptId: string,
  options: RunOptions,
): Promise<number> {
  const { adapter, abortController = new AbortController(), signIn } = options;
  const { signal } = abortController;
  const startTime = Date.now();
  const budget = new RunBudget(
    { seconds: config.getMaxWallTimeSeconds(), toolCalls: config.getMaxToolCalls() },
    abortController,
  );
  const run = new HeadlessRun(config, options, promptId, signal, budget);
  let onComplete: (() => unknown) | undefined;
  try {
    await config.assertCanStartTurn().catch(error => {
      throw describeSessionRefusal(error, config.getSessionId());
    });
    await describeSessionOnce(config, adapter);
    const prompt = options.continueLastTurn
      ? takeInterruptedTurn(config)
      : await buildPromptParts(input, config, signal, {
          ...{ settings, promptId },
          isPlainText: options.isPlainText ?? false,
        });
    throwIfStopped(signal);
    if (prompt.kind === 'answer') {
      const { text, isError } = prompt;
      const settle = () => settleChatRecording(config);
      await emitNonInteractiveFinalMessage(text, isError, adapter, config, startTime, settle);
      if (isError && config.getOutputFormat() === 'text') writeStderrLine(text);
      return isError ? 1 : 0;
    }
    onComplete = prompt.onComplete;
    await signIn?.();
    const reminders = buildInitialSystemReminders(config);
    const isTyped = prompt.content === input && reminders.length === 0;
    const first: TurnOptions = {
      promptId,
      kind: prompt.turnKind ?? 'prompt',
      ...(!isTyped && !options.continueLastTurn && { displayText: input }),
      ...(prompt.modelOverride && { model: prompt.modelOverride }),
      ...(prompt.onAccepted && { onAccepted: prompt.onAccepted }),
    };
    await run.work(insertAfterFunctionResponses(toParts(prompt.content), reminders), first);
    // Whoever has read the result can rely on the transcript, whatever happens to this process.
    await settleChatRecording(config);
    adapter.emitResult({
      isError: false,
      durationMs: Date.now() - startTime,
      apiDurationMs: run.apiDurationMs,
      numTurns: run.turnCount,
      ...readSessionFigures(config),
      ...(run.structuredResult === undefined
        ? { summary: run.answerText }
        : { structuredResult: run.structuredResult }),
    });
    return 0;
  } catch (error) {
    const failure = signal.aborted ? describeStop(signal, options) : error;
    run.closeOpenOutput();
    await settleChatRecording(config);
    adapter.emitResult({
      isError: true,
      durationMs: Date.now() - startTime,
      apiDurationMs: run.apiDurationMs,
      numTurns: run.turnCount,
      errorMessage: describeFailure(failure, config),
      ...readSessionFigures(config),
    });
    if (failure instanceof ModelRequestError) await tellStopFailureHooks(failure, config);
    throw failure;
  } finally {
    budget.stop();
    await onComplete?.();
    await adapter.waitForOutput();
  }
}

/** The model's answers to one prompt, and the tools that run between them. */
class HeadlessRun {
  turnCount = 0;
  apiDurationMs = 0;
  /** What the model has said since its last call. */
  answerText = '';
  structuredResult: unknown;

  private readonly config: Config;
  private readonly adapter: BaseJsonOutputAdapter;
  private readonly controlService: ApprovalService | undefined;
  private readonly promptId: string;
  private readonly signal: AbortSignal;
  private readonly budget: RunBudget;
  /** Announced to the reader, but without a result. */
  private readonly openCalls = new Map<string, ToolCallRequestInfo>();
  private readonly warnedTools = new Set<string>();
  private isAnswerOpen = false;

  constructor(
    config: Config,
    { adapter, controlService }: RunOptions,
    promptId: string,
    signal: AbortSignal,
    budget: RunBudget,
  ) {
    this.config = config;
    this.adapter = adapter;
    this.controlService = controlService;
    this.promptId = promptId;
    this.signal = signal;
    this.budget = budget;
  }

  async work(parts: Part[], first: TurnOptions): Promise<void> {
    let message = parts;
    let turn = first;
    for (;;) {
      await this.receiveAnswer(message, turn);
      if (this.openCalls.size > 0) {
        const calls = await this.runTools([...this.openCalls.values()]);
        message = calls.flatMap(call => call.response.responseParts);
        if (this.signal.aborted) this.keepResults(message);
        throwIfStopped(this.signal);
        if (await this.takeStructuredResult(calls)) return;
        turn = { ...turn, kind: 'tool_results' };
        continue;
      }
      const next = await nextBackgroundPrompt(this.config, this.signal);
      throwIfStopped(this.signal);
      if (!next) return;
      message = toParts(next.content);
      const { promptId } = this;
      turn = { promptId, kind: 'automatic', displayText: next.displayText };
    }
  }

  /** What was done before the end of this prompt counts for the next one. */
  private keepResults(parts: Part[]): void {
    this.config.getLlmClient()?.addHistory({ role: 'user', parts });
  }

  /** After a failure: nothing that was begun may stay open for whoever reads along. */
  closeOpenOutput(): void {
    if (this.isAnswerOpen) this.adapter.finalizeAssistantMessage();
    this.isAnswerOpen = false;
    for (const request of this.openCalls.values()) {
      this.adapter.emitToolResult(
        request,
        createErrorResponse(request, 'The run ended before this call.', undefined, 'not_started'),
      );
    }
    this.openCalls.clear();
  }

  /** Any end but a good one is an error. */
  private async receiveAnswer(parts: Part[], turn: TurnOptions): Promise<void> {
    const { adapter, config, signal } = this;
    const client = config.getLlmClient();
    if (!client) throw new Error('The session has no model client.');
    tellFinishedShells(config);
    this.answerText = '';
    let failure: Error | undefined;
    const askedAt = Date.now();
    adapter.startAssistantMessage();
    this.isAnswerOpen = true;
    try {
      for await (const event of client.sendMessageStream(parts, signal, turn)) {
        adapter.processEvent(event);
        if (event.type === 'content') this.answerText += event.value;
        else if (event.type === 'tool_call') this.openCalls.set(event.value.callId, event.value);
        else if (event.type === 'retry' || event.type === 'model_fallback') this.restart(event);
        else if (event.type === 'turn_end') {
          throwIfStopped(signal);
          if (event.reason !== 'answered' && event.reason !== 'tool_calls') {
            throw failure ?? describeEnd(event);
          }
          if (event.message) writeStderrLine(event.message);
        } else failure = readFailure(event, config) ?? failure;
      }
    } finally {
      this.apiDurationMs += Date.now() - askedAt;
      this.turnCount++;
    }
    adapter.finalizeAssistantMessage();
    this.isAnswerOpen = false;
  }

  private restart(event: Extract<TurnEvent, { type: 'retry' | 'model_fallback' }>): void {
    const discarded = [...this.openCalls.values()];
    this.openCalls.clear();
    const preserveText = event.type === 'retry' && event.isContinuation;
    this.adapter.restartAttempt(preserveText, discarded);
    if (!preserveText) this.answerText = '';
    const info = event.type === 'retry' ? event.retryInfo : undefined;
    this.adapter.emitSystemMessage('retry', {
      reason: event.type,
      ...(info && {
        attempt: info.attempt,
        maxRetries: info.maxRetries,
        delayMs: info.delayMs,
      }),
      discardedToolCalls: discarded.length,
      preserveText,
    });
    log.debug(`The answer begins again (${event.type}), ${discarded.length} calls are dropped.`);
    if (info) this.tellOfWait(info);
  }

  /** Somebody who looks at a silent terminal or log for a minute believes that the program hangs. */
  private tellOfWait({ message, attempt, maxRetries, delayMs }: RetryInfo): void {
    if (this.config.getOutputFormat() !== 'text') return;
    const seconds = Math.ceil(delayMs / 1_000);
    writeStderrLine(
      `${sanitizeLine(message)} Trying again in ${seconds}s (${attempt}/${maxRetries}).`,
    );
  }

  private async runTools(requests: ToolCallRequestInfo[]): Promise<CompletedToolCall[]> {
    this.budget.spendToolCalls(requests.length);
    // Many prompts are answered without any.
    const { executeToolCalls } = await import('@tarn-code/core/core/scheduler/executeToolCall');
    const askProgram = this.controlService?.getToolCallUpdateCallback();
    const calls = await executeToolCalls(this.config, requests, this.signal, {
      onToolCallsUpdate: updated => {
        askProgram?.(updated);
        for (const call of updated) if (isCompleted(call)) this.reportResult(call);
      },
      outputUpdateHandler: (callId, output) => {
        const request = this.openCalls.get(callId);
        if (request) this.adapter.emitToolProgress(request, output);
      },
    });
    for (const call of calls) this.reportResult(call);
    return calls;
  }

  /** Once for each call, as soon as its result is there. */
  private reportResult({ request, response, outcome }: CompletedToolCall): void {
    if (!this.openCalls.delete(request.callId)) return;
    const { error, errorType, resultDisplay } = response;
    const isDenied = errorType === ToolErrorType.EXECUTION_DENIED;
    if (isDenied || outcome === ToolConfirmationOutcome.Cancel) {
      this.adapter.recordPermissionDenial(request);
    }
    this.adapter.emitToolResult(request, response);
    if (!error) return;
    // The model may try again and again; the user reads it once.
    const isKnown = this.warnedTools.has(request.name);
    if (isDenied) this.warnedTools.add(request.name);
    const display = typeof resultDisplay === 'string' ? resultDisplay : undefined;
    handleToolError(request.name, error, this.config, isKnown ? undefined : errorType, display);
  }

  /** A run with a schema for its answer is over as soon as the model has handed one in. */
  private async takeStructuredResult(calls: readonly CompletedToolCall[]): Promise<boolean> {
    if (!this.config.getJsonSchema()) return false;
    const call = calls.find(
      ({ request, status }) => request.name === ToolNames.STRUCTURED_OUTPUT && status === 'success',
    );
    if (!call) return false;
    this.structuredResult = call.request.args;
    await stopBackgroundTasks(this.config);
    return true;
  }
}

/** The provider refused, or could not be reached. */
class ModelRequestError extends Error {
  override name = 'ModelRequestError';
  readonly status: number | undefined;

  constructor(message: string, status: number | undefined) {
    super(message);
    // A proxy may send its page with 200, which is no code of a failure and would end the process.
    this.status = status !== undefined && status >= 400 ? status : undefined;
  }
}

/** Some events say more about the end that follows them than the end itself. */
function readFailure(event: TurnEvent, config: Config): Error | undefined {
  switch (event.type) {
    case 'error':
      return new ModelRequestError(event.value.error.message, event.value.error.status);
    case 'loop_stopped':
      return new FatalError(formatLoopDetectedMessage(event.value));
    case 'limit_reached':
      return event.value === 'max_session_turns'
        ? createTurnLimitError(config)
        : new FatalBudgetExceededError(`Stopped: the run has reached its limit (${event.value}).`);
    default:
      return undefined;
  }
}

function describeEnd({ reason, message }: TurnEndEvent): Error {
  if (reason === 'cancelled') return new FatalCancellationError(CANCELLED_MESSAGE);
  return new FatalError(message ?? `The model's turn ended early (${reason}).`);
}

/** A spent budget aborts the run too, and says so in its reason. */
function throwIfStopped({ aborted, reason }: AbortSignal): void {
  if (!aborted) return;
  throw reason instanceof FatalBudgetExceededError
    ? reason
    : new FatalCancellationError(CANCELLED_MESSAGE);
}

function describeStop({ reason }: AbortSignal, { recoverableCancellation }: RunOptions): Error {
  if (reason instanceof FatalBudgetExceededError) return reason;
  return recoverableCancellation
    ? new TurnInterruptedError()
    : new FatalCancellationError(CANCELLED_MESSAGE);
}

function describeFailure(failure: unknown, config: Config): string {
  return failure instanceof TurnInterruptedError ? failure.message : describeError(failure, config);
}

/** A hook that fails changes nothing any more. */
async function tellStopFailureHooks(error: ModelRequestError, config: Config): Promise<void> {
  const hooks = config.getHookSystem();
  if (!hooks || !config.hasHooksForEvent('StopFailure')) return;
  const { message } = error;
  const status = getErrorStatus(error);
  try {
    const kind = classifyApiError({ message, ...(status !== undefined && { status }) });
    await hooks.fireStopFailureEvent(kind, message, describeError(error, config));
  } catch (failure) {
    log.warn('StopFailure hook failed:', failure);
  }
}

const log = createDebugLogger('HEADLESS');
