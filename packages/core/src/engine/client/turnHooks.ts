/** The user's hooks around a turn. One that fails is logged and changes nothing. */
import type { Config } from '../../config/config.ts';
import {
  type HookExecutionRequest,
  type HookOutput,
  toPermissionMode,
} from '../../hooks/hookTypes.ts';
import { MessageDisplayDispatcher } from '../../hooks/messageDisplayDispatcher.ts';
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import { parseAndFormatApiError } from '../../utils/errors/apiErrorText.ts';
import { classifyApiError } from './apiErrorKind.ts';
import type { SessionStartSource } from './turnOptions.ts';

/** The context that hooks add to the conversation's instructions. */
export async function fireSessionStartHook(
  config: Config,
  source: SessionStartSource,
  signal?: AbortSignal,
): Promise<string | undefined> {
  // Having no hook system, having no hook for the event and getting blank output all give
  // undefined, so the caller needs just one test.
  const hooks = config.getHookSystem();
  if (!hooks || !hasHooks(config, 'SessionStart')) return undefined;
  try {
    const mode = toPermissionMode(config.getApprovalMode());
    const output = await hooks.fireSessionStartEvent(
      source,
      config.getModel(),
      mode,
      undefined,
      signal,
    );
    // A hook may still answer after the abort, and its context must not be used then. The throw
    // lands in the catch below, whose own check throws it again before anything is logged as a
    // hook failure.
    signal?.throwIfAborted();
    return output?.getAdditionalContext()?.trim() || undefined;
  } catch (error) {
    signal?.throwIfAborted();
    config.getDebugLogger().warn('SessionStart hook failed:', error);
    return undefined;
  }
}

/** The turn doesn't wait for it. */
export function fireLoopDetectedStopFailure(config: Config, loopType?: LoopType): void {
  // The promise is left running, so it needs its own catch: without it a failing hook would end as
  // an unhandled rejection.
  const hooks = config.getHookSystem();
  if (!hooks || !hasHooks(config, 'StopFailure')) return;
  hooks
    .fireStopFailureEvent('loop_detected', loopType)
    .catch(error => config.getDebugLogger().warn('StopFailure hook failed:', error));
}

/** Tells hooks why a request to the model has failed for good. */
export async function fireRequestStopFailure(
  config: Config,
  error: { message: string; status?: number },
): Promise<void> {
  const hooks = config.getHookSystem();
  if (!hooks || !hasHooks(config, 'StopFailure')) return;
  // The formatting is inside the try as well, so an error that can't be turned into text costs a
  // warning and doesn't replace the failure being reported.
  try {
    const text = parseAndFormatApiError(error, config.getAuthType());
    await hooks.fireStopFailureEvent(classifyApiError(error), error.message, text);
  } catch (failure) {
    config.getDebugLogger().warn('StopFailure hook failed:', failure);
  }
}

/**
 * An empty verdict lets the prompt pass without additions. The two fields don't occur together,
 * since a blocked prompt returns before the context is read.
 */
export interface PromptVerdict {
  /** Present when the prompt must not be sent. */
  blockedBecause?: string;
  /** For the model, beside the prompt. */
  context?: string;
}

export async function fireUserPromptSubmitHook(
  config: Config,
  prompt: string,
  submittedPrompt: string | undefined,
  signal: AbortSignal,
): Promise<PromptVerdict> {
  // Spreading undefined or an empty string adds no key, so hooks see submitted_prompt only when it
  // holds more than whitespace. The value itself goes out untrimmed.
  const input = { prompt, ...(submittedPrompt?.trim() && { submitted_prompt: submittedPrompt }) };
  const output = await fire(config, 'UserPromptSubmit', input, signal);
  // No bus, no hook, a failed hook and a response without output all end here, and the prompt goes
  // through.
  if (!output) return {};
  // Either sign is enough to block. The strict comparison matters: a hook that leaves out
  // "continue" has not objected.
  const isBlocked = isRefusal(output) || output.continue === false;
  if (isBlocked) return { blockedBecause: getReason(output) };
  return { context: output.hookSpecificOutput?.additionalContext?.trim() || undefined };
}

/**
 * The fields go to the hook under these names. The turn loop sets stop_hook_active once a hook has
 * already sent the agent back for the same work, so a hook can tell a repeated stop from the
 * first.
 */
export interface StopHookInput {
  stop_hook_active: boolean;
  last_assistant_message: string;
  context_usage?: number;
  context_limit?: number;
  input_tokens?: number;
}

/** What is still to be done, when a hook doesn't let the agent stop. */
export async function fireStopHook(
  config: Config,
  input: StopHookInput,
  signal: AbortSignal,
): Promise<string | undefined> {
  // The spread gives a plain object type, because an interface is not assignable to a Record with
  // an index signature.
  const output = await fire(config, 'Stop', { ...input }, signal);
  // A hook that wants everything to end wins over one that wants more.
  if (!output || output.continue === false) return undefined;
  // With decision "block" and reason "run the tests" the result is "run the tests"; with
  // "continue: false" added it is undefined, and the agent stops.
  return isRefusal(output) ? getReason(output) : undefined;
}

/** Without such a hook, streaming pays nothing for it. */
export function createMessageDisplay(
  config: Config,
  signal: AbortSignal,
): MessageDisplayDispatcher | undefined {
  const messageBus = config.getMessageBus();
  if (!messageBus || !hasHooks(config, 'MessageDisplay')) return undefined;
  const warn = (message: string, error: unknown) => config.getDebugLogger().warn(message, error);
  return new MessageDisplayDispatcher({ messageBus, signal, warn });
}

/**
 * Sends one event over the message bus and waits for the answer. An abort is thrown on, so a
 * cancelled turn doesn't continue as if no hook had spoken; other failures become undefined, which
 * callers read as no objection.
 */
async function fire(
  config: Config,
  eventName: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<HookOutput | undefined> {
  const messageBus = config.getMessageBus();
  if (!messageBus || !hasHooks(config, eventName)) return undefined;
  const request: HookExecutionRequest = {
    type: 'hook-execution-request',
    eventName,
    input,
    signal,
  };
  try {
    const response = await messageBus.request(request);
    return response.output;
  } catch (error) {
    signal.throwIfAborted();
    config.getDebugLogger().warn(`${eventName} hook failed:`, error);
    return undefined;
  }
}

function hasHooks(config: Config, eventName: string): boolean {
  return !config.getDisableAllHooks() && config.hasHooksForEvent(eventName);
}

function isRefusal({ decision }: HookOutput): boolean {
  return decision === 'block' || decision === 'deny';
}

/**
 * The empty string falls through too, so the text is never empty: a stopReason of "" with the
 * reason "tests fail" gives "tests fail".
 */
function getReason({ stopReason, reason }: HookOutput): string {
  return stopReason || reason || 'No reason provided';
}
