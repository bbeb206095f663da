import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import type { RequestFailure } from '../client/turnEvents.ts';
import {
  type CompletedToolCall,
  isCompleted,
  type ToolCall,
} from '../scheduler/toolCallRecords.ts';
import type { ConversationEvent } from './conversation.ts';

/** What an event means beyond itself. */
export interface TurnChange {
  /** Calls that have a result now. Each of them comes once. */
  results: readonly CompletedToolCall[];
  /** There when the answer begins anew: what was shown of it does not count any more. */
  dropped?: { text: string; calls: readonly ToolCallRequestInfo[] };
}

/**
 * Keeps what a front end has to know of a turn while it goes on. The front end hands it each event, and
 * only draws or writes.
 */
export class TurnFollower {
  /** What the model has said since it was asked last. */
  text = '';
  answerCount = 0;
  /** How long the last answer took, and all of them together. */
  lastAnswerMs = 0;
  totalAnswerMs = 0;
  /** Why the last request has failed. */
  failure: RequestFailure | undefined;
  private readonly calls = new Map<string, ToolCallRequestInfo>();
  private isBesideCalls = false;
  private askedAt = 0;

  /** The answer so far. What was said beside calls is none, also when nothing comes after them. */
  get answer(): string {
    return this.isBesideCalls ? '' : this.text;
  }

  /** Calls that the model has asked for, and that have no result. */
  get openCalls(): readonly ToolCallRequestInfo[] {
    return [...this.calls.values()];
  }

  findOpenCall(callId: string): ToolCallRequestInfo | undefined {
    return this.calls.get(callId);
  }

  /** For the end of a turn, which may come between a call and its work. */
  takeOpenCalls(): readonly ToolCallRequestInfo[] {
    const { openCalls } = this;
    this.calls.clear();
    return openCalls;
  }

  take(event: ConversationEvent): TurnChange {
    switch (event.type) {
      case 'request':
        this.askedAt = Date.now();
        this.text = '';
        this.isBesideCalls = false;
        this.failure = undefined;
        break;
      case 'content':
        this.text += event.value;
        break;
      case 'tool_call':
        this.calls.set(event.value.callId, event.value);
        break;
      case 'model_fallback':
        return this.dropAnswer();
      case 'retry':
        if (!event.isContinuation) return this.dropAnswer();
        break;
      case 'error':
        this.failure = event.value.error;
        break;
      case 'turn_end':
        this.answerCount++;
        this.lastAnswerMs = Date.now() - this.askedAt;
        this.totalAnswerMs += this.lastAnswerMs;
        this.isBesideCalls = event.reason === 'tool_calls';
        break;
      case 'calls_changed':
      case 'calls_finished':
        return { results: this.takeResults(event.calls) };
    }
    return NOTHING;
  }

  private dropAnswer(): TurnChange {
    const dropped = { text: this.text, calls: this.takeOpenCalls() };
    this.text = '';
    return { results: [], dropped };
  }

  private takeResults(calls: readonly ToolCall[]): CompletedToolCall[] {
    return calls.filter(isCompleted).filter(({ request }) => this.calls.delete(request.callId));
  }
}

const NOTHING: TurnChange = { results: [] };
