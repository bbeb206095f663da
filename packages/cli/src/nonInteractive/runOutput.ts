import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import type { Config } from '@tarn-code/core/config/config';
import type {
  ModelFallbackEvent,
  RetryEvent,
  TurnEndEvent,
} from '@tarn-code/core/engine/client/turnEvents';
import type { ConversationEvent } from '@tarn-code/core/engine/conversation/conversation';
import { type TurnChange, TurnFollower } from '@tarn-code/core/engine/conversation/turnFollower';
import { describeFallback, describeRetry } from '@tarn-code/core/engine/conversation/turnTexts';
import {
  type CompletedToolCall,
  findHandedInValue,
  type ToolCall,
  wasDenied,
} from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createErrorResponse } from '@tarn-code/core/engine/scheduler/toolResponses';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';
import { readWrittenValue } from '@tarn-code/core/tools/structuredOutputTool';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import { showCallAgents } from '../programOutput/subagentOutput.ts';
import { handleToolError } from './errorExits.ts';

/** Told of each change of the calls, some of which may wait for an answer. */
type AskProgram = (calls: readonly ToolCall[]) => void;

/** Tells the reader of the output what the conversation does. */
export class RunOutput {
  readonly turn = new TurnFollower();
  structuredResult: unknown;
  private readonly config: Config;
  private readonly adapter: BaseJsonOutputAdapter;
  private readonly signal: AbortSignal;
  private readonly askProgram: AskProgram | undefined;
  private readonly warnedTools = new Set<string>();
  /** Of the turns that others have followed, such as those for the results of agents. */
  private readonly earlierAnswers: string[] = [];
  /** The last answer is among them, and no further one has begun. */
  private isAnswerKept = false;
  private isAnswerOpen = false;
  /** The last request has ended its turn. */
  private isAnswered = false;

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
    const last = this.isAnswerKept ? '' : this.turn.answer;
    return [...this.earlierAnswers, last].filter(Boolean).join('\n\n');
  }

  take(event: ConversationEvent): void {
    const { adapter, turn } = this;
    const { results, dropped } = turn.take(event);
    switch (event.type) {
      case 'request':
        this.isAnswerKept = false;
        adapter.startAssistantMessage();
        this.isAnswerOpen = true;
        return;
      case 'calls_changed':
        this.askProgram?.(event.calls);
        break;
      case 'call_output': {
        const request = turn.findOpenCall(event.callId);
        if (request) adapter.emitToolProgress(request, event.output);
        return;
      }
      case 'calls_finished':
        break;
      case 'news':
        if (this.isAnswered && !this.isAnswerKept) {
          this.earlierAnswers.push(turn.answer.trimEnd());
        }
        this.isAnswerKept = true;
        // The reader would not know what the next answer is about.
        for (const { displayText } of event.entries) {
          adapter.emitUserMessage([{ text: displayText }]);
        }
        return;
      default:
        adapter.processEvent(event);
        if (event.type === 'retry' || event.type === 'model_fallback') {
          this.restart(event, dropped);
        } else if (event.type === 'turn_end') this.endAnswer(event);
    }
    for (const call of results) this.reportResult(call);
  }

  /** After a failure: nothing that was begun may stay open for the reader. */
  close(): void {
    if (this.isAnswerOpen) this.adapter.finalizeAssistantMessage();
    this.isAnswerOpen = false;
    for (const request of this.turn.takeOpenCalls()) {
      this.adapter.emitToolResult(
        request,
        createErrorResponse(request, 'The run ended before this call.', undefined, 'not_started'),
      );
    }
  }

  /** A run with a schema for its answer is over as soon as the model has handed one in. */
  takeStructuredResult(calls: readonly CompletedToolCall[]): boolean {
    if (!this.config.getJsonSchema()) return false;
    this.structuredResult ??= findHandedInValue(calls);
    return this.structuredResult !== undefined;
  }

  /** What the model has answered in words may be the value. */
  takeWrittenValue(): void {
    const schema = this.config.getJsonSchema();
    if (schema) this.structuredResult ??= readWrittenValue(this.turn.answer, schema);
  }

  /** One that did not end well stays open until the result is written. */
  private endAnswer({ reason }: TurnEndEvent): void {
    this.isAnswered = reason === 'answered';
    const isGood = reason === 'answered' || reason === 'tool_calls';
    if (this.signal.aborted || !isGood) return;
    this.adapter.finalizeAssistantMessage();
    this.isAnswerOpen = false;
  }

  private restart(event: RetryEvent | ModelFallbackEvent, dropped: TurnChange['dropped']): void {
    const discarded = dropped?.calls ?? [];
    const preserveText = !dropped;
    this.adapter.restartAttempt(preserveText, discarded);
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

  private reportResult(call: CompletedToolCall): void {
    const { request, response } = call;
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
