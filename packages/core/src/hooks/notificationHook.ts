import { randomUUID } from 'node:crypto';
import {
  INITIAL_MESSAGE_DISPLAY,
  type MessageDisplayFlush,
  stepMessageDisplay,
} from '../core/client/messageDisplay.ts';
import type { PartUnion } from '../core/content/contentTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import type { HookEventFields } from './hookInputs.ts';
import { createHookOutput, type PostToolUseFailureHookOutput } from './hookOutputs.ts';
import type {
  HookExecutionRequest,
  HookExecutionResponse,
  HookPermissionMode,
} from './hookTypes.ts';

export interface NotificationHookResult {
  additionalContext?: string;
  terminalSequence?: string;
}

/** Tells hooks what the user is being told. Never fails: a broken hook must not silence a message. */
export async function fireNotificationHook(
  messageBus:
    | { request(message: HookExecutionRequest): Promise<HookExecutionResponse> }
    | undefined,
  message: string,
  notificationType: string,
  title?: string,
  signal?: AbortSignal,
): Promise<NotificationHookResult> {
  if (!messageBus) return {};
  try {
    const { success, output } = await messageBus.request({
      type: 'hook-execution-request',
      eventName: 'Notification',
      input: { message, notification_type: notificationType, title },
      signal,
    });
    if (!success || !output) return {};
    const hookOutput = createHookOutput('Notification', output);
    const additionalContext = hookOutput.getAdditionalContext();
    const { terminalSequence } = hookOutput;
    return {
      ...(additionalContext && { additionalContext }),
      ...(terminalSequence && { terminalSequence }),
    };
  } catch (error) {
    log.warn(`Notification hook error: ${getErrorMessage(error)}`);
    return {};
  }
}

/** For calls that fail outside of the scheduler. */
export async function firePostToolUseFailureHook(
  messageBus: { request(message: HookExecutionRequest): Promise<HookExecutionResponse> },
  toolUseId: string,
  toolName: string,
  toolInput: Record<string, unknown>,
  error: string,
  isInterrupt: boolean,
  permissionMode: HookPermissionMode,
  signal?: AbortSignal,
  callId?: string,
): Promise<PostToolUseFailureHookOutput | undefined> {
  const input: HookEventFields['PostToolUseFailure'] = {
    permission_mode: permissionMode,
    tool_use_id: toolUseId,
    ...(callId && { tool_call_id: callId }),
    ...{ tool_name: toolName, tool_input: toolInput },
    ...{ error, is_interrupt: isInterrupt },
  };
  const { output } = await messageBus.request({
    ...{ type: 'hook-execution-request', eventName: 'PostToolUseFailure' },
    ...{ input: { ...input }, signal },
  });
  return output && createHookOutput('PostToolUseFailure', output);
}

export function appendAdditionalContext(content: PartUnion, context?: string): PartUnion {
  if (!context) return content;
  if (typeof content === 'string') return `${content}\n\n${context}`;
  return [...(Array.isArray(content) ? content : [content]), { text: context }];
}

const log = createDebugLogger('HOOKS');

export interface MessageDisplayOptions {
  messageBus: { request(message: object): Promise<unknown> };
  signal?: AbortSignal;
  warn: (message: string, error: unknown) => void;
}

/**
 * Tells hooks what an answer shows while it streams in: one dispatcher for each model call, one
 * firing at a time. Nobody waits for them; what comes meanwhile goes with the next one.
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
