import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import type { Config } from '@tarn-code/core/config/config';
import type { TurnEndEvent, TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { ConversationEvent } from '@tarn-code/core/engine/conversation/conversation';
import { describeFallback, describeRetry } from '@tarn-code/core/engine/retry/retryText';
import {
  type CompletedToolCall,
  isCompleted,
  type ToolCall,
  wasDenied,
} from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createErrorResponse } from '@tarn-code/core/engine/scheduler/toolResponses';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { type ToolCallRequestInfo, ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import { showCallAgents } from '../programOutput/subagentOutput.ts';
import { handleToolError } from './errorExits.ts';
import { readFailure } from './runFailures.ts';

/** Told of each change of the calls, some of which may wait for an answer. */
type AskProgram = (calls: readonly ToolCall[]) => void;

/** Tells the reader of the output what the conversation does, and keeps what the result will say. */
export class RunOutput {
  turnCount = 0;
  apiDurationMs = 0;
  structuredResult: unknown;
  /** Some events say more about the end that follows them than the end itself. */
  failure: Error | undefined;

  private readonly config: Config;
  private readonly adapter: BaseJsonOutputAdapter;
  private readonly signal: AbortSignal;
  private readonly askProgram: AskProgram | undefined;
  /** Announced to the reader, but without a result. */
  private readonly openCalls = new Map<string, ToolCallRequestInfo>();
  private readonly warnedTools = new Set<string>();
  /** Of the turns that others have followed, such as those for the results of agents. */
  private readonly earlierAnswers: string[] = [];
  /** What the model has said since its last call. */
  private answerText = '';
  private isAnswerOpen = false;
  /** The last request has ended its turn. */
  private isAnswered = false;
  private askedAt = 0;

  constructor(
    config: Config,
    adapter: BaseJsonOutputAdapter,
    signal: AbortSignal,
    askProgram: AskProgram | undefined,
  ) {
    this.config = config;
    this.adapter = adapter;
    this.signal = signal;
    this.askProgram = askProgram;
  }

  /** Agents speak to the same program as the conversation does, and ask it. Gives the end of this. */
  followAgents(): () => void {
    const { askProgram, config } = this;
    const stopShowing = showCallAgents(config, this.adapter, (name, reason) =>
      this.reportError(name, new Error(reason), ToolErrorType.EXECUTION_DENIED),
    );
    if (!askProgram) return stopShowing;
    const questions = getApprovalSource(config);
    const stopAsking = questions.subscribe(() =>
      askProgram([...questions.get().values()].flatMap(({ calls }) => calls)),
    );
    return () => {
      stopShowing();
      stopAsking();
    };
  }

  /** The answers of all turns, in their order. */
  get answer(): string {
    return [...this.earlierAnswers, this.answerText].filter(Boolean).join('\n\n');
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
        if (this.isAnswered) this.earlierAnswers.push(this.answerText.trimEnd());
        this.answerText = '';
        // The reader would not know what the next answer is about.
        for (const { displayText } of event.entries) {
          adapter.emitUserMessage([{ text: displayText }]);
        }
        return;
      default:
        this.takeAnswer(event);
    }
  }

  /** After a failure: nothing that was begun may stay open for the reader. */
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
    this.isAnswered = reason === 'answered';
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
    if (this.config.getOutputFormat() !== 'text') return;
    if (info) writeStderrLine(describeRetry(info));
    if (event.type === 'model_fallback') writeStderrLine(describeFallback(event));
  }

  /** Once for each call, as soon as its result is there. */
  private reportResult(call: CompletedToolCall): void {
    const { request, response } = call;
    if (!this.openCalls.delete(request.callId)) return;
    const { error, errorType, resultDisplay } = response;
    if (wasDenied(call)) this.adapter.recordPermissionDenial(request);
    this.adapter.emitToolResult(request, response);
    const display = typeof resultDisplay === 'string' ? resultDisplay : undefined;
    if (error) this.reportError(request.name, error, errorType, display);
  }

  private reportError(name: string, error: Error, type?: ToolErrorType, display?: string): void {
    // The model may try again and again; the user reads it once.
    const isKnown = this.warnedTools.has(name);
    if (type === ToolErrorType.EXECUTION_DENIED) this.warnedTools.add(name);
    handleToolError(name, error, this.config, isKnown ? undefined : type, display);
  }
}

const log = createDebugLogger('HEADLESS');
