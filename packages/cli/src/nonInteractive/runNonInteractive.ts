import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import type { Config } from '@tarn-code/core/config/config';
import type { TurnEndEvent, TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import { toParts } from '@tarn-code/core/engine/content/parts';
import type {
  Conversation,
  ConversationEnd,
  ConversationEvent,
  PromptRequest,
} from '@tarn-code/core/engine/conversation/conversation';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import {
  type CompletedToolCall,
  isCompleted,
  type ToolCall,
} from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createErrorResponse } from '@tarn-code/core/engine/scheduler/toolResponses';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { settleChatRecording } from '@tarn-code/core/sessions/recording/settleChatRecording';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import {
  type ToolCallRequestInfo,
  ToolConfirmationOutcome,
  ToolErrorType,
} from '@tarn-code/core/tools/base/toolTypes';
import {
  FatalBudgetExceededError,
  FatalCancellationError,
  FatalError,
} from '@tarn-code/core/utils/errors/fatalErrors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { describeSessionRefusal } from '../diagnostics/sessionRefusal.ts';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import { takeInterruptedTurn } from '../slashCommands/registry/lastTurn.ts';
import type {
  HeadlessCommandResult,
  HeadlessPrompt,
} from '../slashCommands/registry/runHeadlessSlashCommand.ts';
import { explainRetryWait } from '../text/retryWait.ts';
import {
  CANCELLED_MESSAGE,
  createMissingValueError,
  createTurnLimitError,
  describeError,
  handleToolError,
} from './errorExits.ts';
import { formatLoopDetectedMessage } from './loopTexts.ts';
import { buildPromptParts } from './promptParts.ts';
import { limitTime } from './runBudget.ts';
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
  /** The one of the session, made for runs without a user. */
  conversation: Conversation;
  /** Cancels the run. */
  abortController?: AbortController;
  /** Called once it is certain that the prompt needs a model, for runs that have not signed in. */
  signIn?: () => Promise<void>;
  /** What of the input the user has typed himself, if not all of it. */
  typedText?: string;
  /** The input is no command, whatever it begins with. */
  isPlainText?: boolean;
  /** There when a program answers the questions about tool calls. */
  controlService?: ApprovalService;
  /** A cancelled run ends with `TurnInterruptedError`, after which the session goes on. */
  recoverableCancellation?: boolean;
  /** There is no new input: what the model has not answered yet is sent again. */
  continueLastTurn?: boolean;
  /** There is no new input: these open the turn. */
  news?: readonly InboxEntry[];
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
  const { adapter, conversation, abortController = new AbortController(), signIn } = options;
  const { signal } = abortController;
  const startTime = Date.now();
  const stopClock = limitTime(config.getMaxWallTimeSeconds(), abortController);
  const output = new RunOutput(config, options, signal);
  const stopAsking = output.passOnAgentQuestions();
  let onComplete: (() => unknown) | undefined;
  try {
    await config.assertCanStartTurn().catch(error => {
      throw describeSessionRefusal(error, config.getSessionId());
    });
    await describeSessionOnce(config, adapter);
    let { news = [] } = options;
    const prompt = await readPrompt(config, settings, input, options, signal, output);
    throwIfStopped(signal);
    if (prompt.kind === 'answer' && !prompt.isError) news = conversation.takeOwedNews();
    if (prompt.kind === 'answer' && news.length === 0) {
      const { text, isError } = prompt;
      const settle = () => settleChatRecording(config);
      await emitNonInteractiveFinalMessage(text, isError, adapter, config, startTime, settle);
      if (isError && config.getOutputFormat() === 'text') writeStderrLine(text);
      return isError ? 1 : 0;
    }
    if (prompt.kind === 'prompt') onComplete = prompt.onComplete;
    await signIn?.();
    const goalRun = await followGoal(config, conversation);
    const maxToolCalls = config.getMaxToolCalls();
    const end = await conversation.run(
      {
        signal,
        promptId,
        ...(prompt.kind === 'prompt' && news.length === 0
          ? describePrompt(prompt, input, options, config)
          : { kind: 'automatic' as const, parts: [], news }),
        ...(maxToolCalls >= 0 && { maxToolCalls }),
        isDone: calls => output.takeStructuredResult(calls),
      },
      event => output.take(event),
    );
    throwIfStopped(signal);
    if (end.reason !== 'finished') throw output.failure ?? describeEnd(end, config);
    if (end.message) writeStderrLine(end.message);
    if (config.getJsonSchema() && output.structuredResult === undefined) {
      throw createMissingValueError();
    }
    // The value that was asked for is there, and whatever still runs beside it has lost its purpose.
    if (output.structuredResult !== undefined) await stopBackgroundTasks(config);
    const goal = await goalRun?.end();
    // Whoever has read the result can rely on the transcript, whatever happens to this process.
    await settleChatRecording(config);
    const answer = [output.answerText, goal?.text].filter(Boolean).join('\n\n');
    const isError = goal?.isMet === false;
    adapter.emitResult({
      isError,
      ...(isError && { errorMessage: answer }),
      durationMs: Date.now() - startTime,
      apiDurationMs: output.apiDurationMs,
      numTurns: output.turnCount,
      ...readSessionFigures(config),
      ...(output.structuredResult === undefined
        ? { summary: answer }
        : { structuredResult: output.structuredResult }),
    });
    return isError ? 1 : 0;
  } catch (error) {
    const failure = signal.aborted ? describeStop(signal, options) : error;
    output.close();
    await settleChatRecording(config);
    adapter.emitResult({
      isError: true,
      durationMs: Date.now() - startTime,
      apiDurationMs: output.apiDurationMs,
      numTurns: output.turnCount,
      errorMessage: describeFailure(failure, config),
      ...readSessionFigures(config),
    });
    throw failure;
  } finally {
    stopClock();
    stopAsking();
    await onComplete?.();
    await adapter.waitForOutput();
  }
}

async function readPrompt(
  config: Config,
  settings: LoadedSettings,
  input: string,
  { conversation, continueLastTurn, news, isPlainText = false, signIn }: RunOptions,
  signal: AbortSignal,
  output: RunOutput,
): Promise<HeadlessCommandResult> {
  if (news) return { kind: 'prompt', content: [] };
  if (continueLastTurn) return takeInterruptedTurn(config);
  return buildPromptParts(input, config, signal, {
    settings,
    conversation,
    isPlainText,
    signIn,
    onCallEvent: event => output.take(event),
  });
}

function describePrompt(
  { content, turnKind, modelOverride, onAccepted }: HeadlessPrompt,
  input: string,
  { continueLastTurn, typedText = input }: RunOptions,
  config: Config,
): Omit<PromptRequest, 'signal'> {
  const reminders = buildInitialSystemReminders(config);
  const isTyped = content === typedText && reminders.length === 0;
  return {
    kind: turnKind ?? 'prompt',
    parts: insertAfterFunctionResponses(toParts(content), reminders),
    ...(!isTyped && !continueLastTurn && { displayText: typedText }),
    ...(modelOverride && { model: modelOverride }),
    ...(onAccepted && { onAccepted }),
  };
}

/** For a run that ends with its work; other sessions keep their goal. */
async function followGoal(config: Config, { endsWithWork }: Conversation) {
  const goal = endsWithWork ? config.getGoalRuntime()?.getSnapshot().goal : undefined;
  if (goal?.status !== 'active') return undefined;
  const { endGoalRun } = await import('@tarn-code/core/goals/goalTurns');
  return { end: () => endGoalRun(config) };
}

/** Tells whoever reads along what the conversation does, and keeps what the result will say. */
class RunOutput {
  turnCount = 0;
  apiDurationMs = 0;
  /** What the model has said since its last call. */
  answerText = '';
  structuredResult: unknown;
  /** Some events say more about the end that follows them than the end itself. */
  failure: Error | undefined;

  private readonly config: Config;
  private readonly adapter: BaseJsonOutputAdapter;
  private readonly askProgram: ((calls: readonly ToolCall[]) => void) | undefined;
  private readonly signal: AbortSignal;
  /** Announced to the reader, but without a result. */
  private readonly openCalls = new Map<string, ToolCallRequestInfo>();
  private readonly warnedTools = new Set<string>();
  private isAnswerOpen = false;
  private askedAt = 0;

  constructor(config: Config, { adapter, controlService }: RunOptions, signal: AbortSignal) {
    this.config = config;
    this.adapter = adapter;
    this.askProgram = controlService?.getToolCallUpdateCallback();
    this.signal = signal;
  }

  /** Agents ask the same program as the conversation does. */
  passOnAgentQuestions(): () => void {
    const { askProgram } = this;
    const questions = getApprovalSource(this.config);
    if (!askProgram) return () => {};
    return questions.subscribe(() =>
      askProgram([...questions.get().values()].flatMap(({ calls }) => calls)),
    );
  }

  take(event: ConversationEvent): void {
    const { adapter } = this;
    switch (event.type) {
      case 'request':
        this.askedAt = Date.now();
        this.answerText = '';
        this.failure = undefined;
        adapter.startAssistantMessage();
        this.isAnswerOpen = true;
        return;
      case 'calls_changed':
        this.askProgram?.(event.calls);
        for (const call of event.calls) if (isCompleted(call)) this.reportResult(call);
        return;
      case 'call_output': {
        const request = this.openCalls.get(event.callId);
        if (request) adapter.emitToolProgress(request, event.output);
        return;
      }
      case 'calls_finished':
        for (const call of event.calls) this.reportResult(call);
        return;
      case 'news':
        return;
      default:
        this.takeAnswer(event);
    }
  }

  /** After a failure: nothing that was begun may stay open for whoever reads along. */
  close(): void {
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

  /** A run with a schema for its answer is over as soon as the model has handed one in. */
  takeStructuredResult(calls: readonly CompletedToolCall[]): boolean {
    if (!this.config.getJsonSchema()) return false;
    const call = calls.find(
      ({ request, status }) => request.name === ToolNames.STRUCTURED_OUTPUT && status === 'success',
    );
    if (!call) return false;
    this.structuredResult = call.request.args;
    return true;
  }

  private takeAnswer(event: TurnEvent): void {
    this.adapter.processEvent(event);
    if (event.type === 'content') this.answerText += event.value;
    else if (event.type === 'tool_call') this.openCalls.set(event.value.callId, event.value);
    else if (event.type === 'retry' || event.type === 'model_fallback') this.restart(event);
    else if (event.type === 'turn_end') this.endAnswer(event);
    else this.failure = readFailure(event) ?? this.failure;
  }

  /** One that did not end well stays open until the result is written. */
  private endAnswer({ reason }: TurnEndEvent): void {
    this.apiDurationMs += Date.now() - this.askedAt;
    this.turnCount++;
    const isGood = reason === 'answered' || reason === 'tool_calls';
    if (this.signal.aborted || !isGood) return;
    this.adapter.finalizeAssistantMessage();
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
    if (info && this.config.getOutputFormat() === 'text') writeStderrLine(explainRetryWait(info));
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

function readFailure(event: TurnEvent): Error | undefined {
  switch (event.type) {
    case 'error':
      return new ModelRequestError(event.value.error.message, event.value.error.status);
    case 'loop_stopped':
      return new FatalError(formatLoopDetectedMessage(event.value));
    default:
      return undefined;
  }
}

function describeEnd(end: ConversationEnd, config: Config): unknown {
  switch (end.reason) {
    case 'cancelled':
      return new FatalCancellationError(CANCELLED_MESSAGE);
    case 'unsaved':
      return describeSessionRefusal(end.error, config.getSessionId());
    case 'limit':
      return end.limit === 'max_tool_calls'
        ? new FatalBudgetExceededError(
            `Stopped: the run has reached its limit of ${config.getMaxToolCalls()} tool calls (--max-tool-calls).`,
          )
        : createTurnLimitError(config);
    default:
      return new FatalError(
        ('message' in end && end.message) || `The model's turn ended early (${end.reason}).`,
      );
  }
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

const log = createDebugLogger('HEADLESS');
