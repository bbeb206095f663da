import { randomUUID } from 'node:crypto';
import {
  INITIAL_MESSAGE_DISPLAY,
  type MessageDisplayFlush,
  stepMessageDisplay,
} from '../engine/client/messageDisplay.ts';
import type { HookExecutionRequest } from './hookTypes.ts';

export interface MessageDisplayOptions {
  messageBus: { request(message: object): Promise<unknown> };
  signal?: AbortSignal;
  warn: (message: string, error: unknown) => void;
}

/**
 * Tells hooks what an answer shows while it streams in: one dispatcher for each model call, one
 * firing at a time. The answer does not wait for them; what comes meanwhile goes with the next one.
 */
export class MessageDisplayDispatcher {
  private readonly options: MessageDisplayOptions;
  private readonly messageId = randomUUID();
  private state = INITIAL_MESSAGE_DISPLAY;
  private firing: Promise<void> | undefined;

  constructor(options: MessageDisplayOptions) {
    this.options = options;
  }

  push(chunk: string): void {
    // While hooks run, the text only grows.
    const debounceMs = this.firing ? Number.POSITIVE_INFINITY : DEBOUNCE_MS;
    const { state, flush } = stepMessageDisplay(this.state, chunk, Date.now(), debounceMs, false);
    this.state = state;
    if (flush) this.fire(flush);
  }

  /** What was shown has been thrown away; the answer begins anew. */
  restart(): void {
    this.state = { ...INITIAL_MESSAGE_DISPLAY, lastFlushMs: this.state.lastFlushMs };
  }

  /** Always sends the whole text once more, unless the answer was cancelled. */
  finish(): void {
    const { flush } = stepMessageDisplay(this.state, '', Date.now(), DEBOUNCE_MS, true);
    if (flush && !this.options.signal?.aborted) this.fire(flush);
  }

  private fire(flush: MessageDisplayFlush): void {
    const firing = (this.firing ?? Promise.resolve())
      .then(() => this.request(flush))
      .catch(error => this.options.warn('MessageDisplay hook failed:', error))
      .finally(() => {
        if (this.firing === firing) this.firing = undefined;
      });
    this.firing = firing;
  }

  private async request({ displayedText, isFinal }: MessageDisplayFlush): Promise<void> {
    const { messageBus, signal } = this.options;
    if (signal?.aborted) return;
    const message: HookExecutionRequest = {
      type: 'hook-execution-request',
      eventName: 'MessageDisplay',
      input: { message_id: this.messageId, displayed_text: displayedText, is_final: isFinal },
      signal,
    };
    await messageBus.request(message);
  }
}

const DEBOUNCE_MS = 250;
