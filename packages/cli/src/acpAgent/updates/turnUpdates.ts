/*
 * Turns the events of one turn into updates for the client. Each event first goes through the
 * `TurnFollower`, which returns finished results and whatever was dropped; these are told before
 * the event itself. Changes of calls then go to the approvals, and what the model's side reports
 * goes to `takeAnswer`. Call ids are remembered so that a start is told once and an announced call
 * that never comes whole is withdrawn. Nothing here waits for a sending, so updates are handed
 * over in the order of the events. `closeOpenCalls` is left to the owner of the turn.
 */
import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import { describeCompression } from '@tarn-code/core/engine/compression/compressionNotice';
import { toolResultBoundaryArtifact } from '@tarn-code/core/engine/content/resultBoundaryDiagnostics';
import type {
  ConversationEvent,
  ConversationListener,
} from '@tarn-code/core/engine/conversation/conversation';
import { type TurnChange, TurnFollower } from '@tarn-code/core/engine/conversation/turnFollower';
import {
  describeFallback,
  describeRetry,
  TURN_TEXTS,
} from '@tarn-code/core/engine/conversation/turnTexts';
import type { CompletedToolCall, ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { MISSING_TRANSCRIPT_TOOL_RESULT_MESSAGE } from '@tarn-code/core/sessions/replay/replayMachine';
import type { EmitterContext } from '@tarn-code/core/sessions/updates/baseEmitter';
import { ToolCallEmitter } from '@tarn-code/core/sessions/updates/toolCallEmitter';
import type { ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { isShellProgressData } from '@tarn-code/core/tools/shell/shellDisplay';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { CallApprovals } from '../permissions/callApprovals.ts';
import { MessageEmitter } from './messageEmitter.ts';

/**
 * Without `tellAnswer` the answer is streamed in pieces. With it, the text goes out once at each
 * `turn_end`, and `isLast` is false when the model stopped to call tools.
 */
export interface TurnUpdateOptions {
  /** Gets what the model has said in one go. */
  onResponse?: (text: string) => void;
  /** Sends it, instead of the pieces as they come. */
  tellAnswer?: (text: string, isLast: boolean) => Promise<void>;
}

/** Shows the client one turn as it happens, and has it asked about the calls that need a yes. */
export class TurnUpdates {
  readonly turn = new TurnFollower();
  private readonly context: EmitterContext;
  private readonly messages: MessageEmitter;
  private readonly calls: ToolCallEmitter;
  private readonly approvals: CallApprovals;
  private readonly signal: AbortSignal;
  private readonly options: TurnUpdateOptions;
  private readonly runningCallIds = new Set<string>();
  /** Calls whose agent the client knows of. */
  private readonly readyCallIds = new Set<string>();
  /** The names of calls whose arguments are still on the way. */
  private readonly begunCalls = new Map<string, string>();

  constructor(
    context: EmitterContext,
    approvals: CallApprovals,
    signal: AbortSignal,
    options: TurnUpdateOptions = {},
  ) {
    this.context = context;
    this.messages = new MessageEmitter(context);
    this.calls = new ToolCallEmitter(context);
    this.approvals = approvals;
    this.signal = signal;
    this.options = options;
  }

  /**
   * An arrow function held in a field, so it can be handed over by itself and still finds `this`.
   */
  readonly listener: ConversationListener = event => this.take(event);

  private take(event: ConversationEvent): void {
    // This has to come before the switch: `turn_end` reads the text and the duration from the
    // follower, and `showProgress` looks up open calls in it.
    const { results, dropped } = this.turn.take(event);
    if (dropped) this.dropAnswer(dropped);
    for (const call of results) this.reportResult(call);
    switch (event.type) {
      case 'request':
      case 'calls_finished':
        return;
      case 'calls_changed':
        // The approvals get the whole list at each change, along with the signal of the turn.
        this.approvals.take(event.calls, this.signal);
        for (const call of event.calls) if (call.status === 'executing') this.tellOfStart(call);
        return;
      case 'call_output':
        this.showProgress(event.callId, event.output);
        return;
      case 'news':
        for (const { kind, displayText } of event.entries) {
          // What the user has said stands there already.
          if (kind !== 'prompt') this.notify(displayText, 'news');
        }
        return;
      default:
        this.takeAnswer(event);
    }
  }

  private takeAnswer(event: TurnEvent): void {
    const { messages, calls } = this;
    switch (event.type) {
      case 'content':
        // With `tellAnswer` the pieces are held back here, because the whole text follows at
        // `turn_end`.
        if (!this.options.tellAnswer) this.send(messages.emitMessage(event.value, 'assistant'));
        return;
      case 'thought': {
        const { subject, description } = event.value;
        // Subject `Plan` and description `read it` give `**Plan** read it`. An empty part is
        // filtered out, so no stray space is left.
        const text = [subject && `**${subject}**`, description].filter(Boolean).join(' ');
        this.send(messages.emitMessage(text, 'assistant', { thought: true }));
        return;
      }
      case 'calls_begun':
        for (const { callId, name } of event.value) {
          // The client sees the call as pending before its arguments are there. The `tool_call`
          // with the same id takes it off this list and sends the start again, now with arguments.
          this.begunCalls.set(callId, name);
          this.send(calls.emitStart(callId, name, undefined, 'pending', { isPreparing: true }));
        }
        return;
      case 'tool_call': {
        const { callId, name, args } = event.value;
        this.begunCalls.delete(callId);
        this.send(calls.emitStart(callId, name, args));
        return;
      }
      // A retry without `retryInfo` sends nothing here; an answer it makes void has already been
      // handled by `dropAnswer`.
      case 'retry':
        // It is no part of the answer.
        if (event.retryInfo) this.sendThought(describeRetry(event.retryInfo));
        return;
      case 'model_fallback':
        this.sendThought(describeFallback(event));
        return;
      case 'compressed': {
        const { config } = this.context;
        this.notify(describeCompression(event.value, config?.getModel?.() ?? ''), 'compression');
        return;
      }
      case 'stop_hook_loop':
        this.send(messages.emitStopHookLoop(event.value));
        return;
      case 'turn_end': {
        // Calls still without arguments are withdrawn first, then come usage and answer.
        // `onResponse` is called even when the text is empty, whereas `tellAnswer` is not.
        const { text, lastAnswerMs } = this.turn;
        this.discardBegunCalls();
        if (event.usage) this.send(messages.emitUsageMetadata(event.usage, lastAnswerMs));
        if (text) {
          const told = this.options.tellAnswer?.(text, event.reason !== 'tool_calls');
          if (told) this.send(told);
        }
        this.options.onResponse?.(text);
      }
    }
  }

  private sendThought(line: string): void {
    // Clients join pieces of a message, so the blank line keeps the next thought out of this
    // paragraph.
    this.send(this.messages.emitMessage(`${line}\n\n`, 'assistant', { thought: true }));
  }

  /** What was said so far can't be taken back, but nobody must take it for one text with the rest. */
  private dropAnswer({ text, calls }: NonNullable<TurnChange['dropped']>): void {
    this.discardBegunCalls();
    // These calls had come whole and so are no longer in `begunCalls`; they have to be withdrawn
    // separately.
    for (const { callId, name } of calls) {
      this.send(this.calls.emitPreparationDiscarded(callId, name));
    }
    // With `tellAnswer` no piece of the dropped text was sent, so there is nothing to set the new
    // answer apart from.
    if (text && !this.options.tellAnswer) this.notify(TURN_TEXTS.newAnswer, 'retry');
  }

  /** They never came as a whole, or were not to be run. */
  private discardBegunCalls(): void {
    for (const [callId, name] of this.begunCalls) {
      this.send(this.calls.emitPreparationDiscarded(callId, name));
    }
    // Otherwise the next `turn_end` would withdraw the same calls again.
    this.begunCalls.clear();
  }

  /** A limit may end the turn between the calls and their work. */
  closeOpenCalls(): void {
    for (const { callId, name } of this.turn.takeOpenCalls()) {
      if (this.calls.isTodoWriteTool(name)) continue;
      const error = new Error(MISSING_TRANSCRIPT_TOOL_RESULT_MESSAGE);
      this.send(this.calls.emitError(callId, name, error));
    }
  }

  private tellOfStart({ request: { callId, name } }: ToolCall): void {
    // A running call can be in the list at several changes, but its start is told only the first
    // time.
    if (this.runningCallIds.has(callId)) return;
    this.runningCallIds.add(callId);
    if (this.calls.isTodoWriteTool(name)) return;
    this.updateCall(callId, { status: 'in_progress', _meta: { toolName: name } });
  }

  private showProgress(callId: string, output: ToolResultDisplay): void {
    // Output of a call that is no longer open is dropped, so no progress follows its result.
    const toolName = this.turn.findOpenCall(callId)?.name;
    if (!toolName) return;
    // Only shell progress and the first sign that an agent's session is ready are passed on; other
    // output is ignored until the result.
    if (isShellProgressData(output)) {
      this.updateCall(callId, {
        status: 'in_progress',
        _meta: { toolName, shellProgress: output },
      });
    } else if (
      readMember(output, 'subagentSessionReady') === true &&
      !this.readyCallIds.has(callId)
    ) {
      // Noted before sending, so later output with the same flag sends nothing more.
      this.readyCallIds.add(callId);
      this.updateCall(callId, { _meta: { toolName, subagentSessionReady: true } });
    }
  }

  private updateCall(toolCallId: string, fields: object): void {
    // Leaves out what stays as it is, which the type of a whole update does not know.
    const update = { sessionUpdate: 'tool_call_update', toolCallId, ...fields };
    this.send(this.context.sendUpdate(update as Parameters<EmitterContext['sendUpdate']>[0]));
  }

  /**
   * Any status other than `success` counts as a failure, and an error message goes along only if
   * the response holds an error.
   */
  private reportResult({ request, status, response }: CompletedToolCall): void {
    const { callId, name, args } = request;
    const { responseParts, resultDisplay, error, artifacts, persistedOutputFiles } = response;
    this.send(
      this.calls.emitResult({
        toolName: name,
        callId,
        success: status === 'success',
        args,
        message: responseParts,
        resultDisplay,
        ...(error && { errorMessage: error.message }),
        ...(artifacts && { artifacts }),
        boundaryArtifact: toolResultBoundaryArtifact(persistedOutputFiles, artifacts),
      }),
    );
  }

  /**
   * For lines that are no part of the answer: each becomes a message of its own, and `source`
   * tells what caused it.
   */
  private notify(text: string, source: string): void {
    this.send(this.messages.emitNotice(text, source));
  }

  /** The work never waits for the client. */
  private send(sent: Promise<void>): void {
    // The failure is only logged. Without the catch it would be an unhandled rejection, which ends
    // a Node process by default.
    sent.catch(error => logger.debug('An update could not be sent:', error));
  }
}

const logger = createDebugLogger('ACP');
