/*
 * Describes what the scheduler needs from a hook system and from its answers, and wraps the event
 * for failed calls so that an error in a hook comes back as a value. The methods that fire events
 * are optional, as are some of the answers, so callers have to allow for their absence. A missing
 * answer is undefined.
 */
import type { HookPermissionMode } from '../../hooks/hookTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ToolCallResponseInfo } from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { PostToolBatchToolCall } from './postToolBatch.ts';

/** What the user's hooks answered to one event. */
export interface ToolHookOutput {
  getPermissionDecision?(): 'allow' | 'ask' | 'deny' | undefined;
  /** Arguments to run the call with instead of its own. */
  getUpdatedInput?(): Record<string, unknown> | undefined;
  getAdditionalContext(): string | undefined;
  getBlockingError(): { blocked: boolean; reason: string };
  shouldStopExecution(): boolean;
  getEffectiveReason(): string;
  getArtifacts?(): NonNullable<ToolCallResponseInfo['artifacts']>;
}

/** The events around tool calls, as far as the session's hook system answers them. */
export interface ToolHooks {
  /**
   * Lets a caller skip the work of preparing an event that no hook listens to.
   */
  hasHooksForEvent(event: string): boolean;
  firePreToolUseEvent?(
    toolName: string,
    toolInput: Record<string, unknown>,
    toolUseId: string,
    permissionMode: HookPermissionMode,
    signal?: AbortSignal,
    toolCallId?: string,
  ): Promise<ToolHookOutput | undefined>;
  firePostToolUseEvent?(
    toolName: string,
    toolInput: Record<string, unknown>,
    toolResponse: Record<string, unknown>,
    toolUseId: string,
    permissionMode: HookPermissionMode,
    signal?: AbortSignal,
    toolCallId?: string,
  ): Promise<ToolHookOutput | undefined>;
  /**
   * The order differs from the two events above: the id of the use comes before the name of the
   * tool. Both are strings, so the compiler would not notice a swap.
   */
  firePostToolUseFailureEvent?(
    toolUseId: string,
    toolName: string,
    toolInput: Record<string, unknown>,
    error: string,
    isInterrupt: boolean,
    permissionMode: HookPermissionMode,
    signal?: AbortSignal,
    toolCallId?: string,
  ): Promise<ToolHookOutput | undefined>;
  firePostToolBatchEvent?(
    toolCalls: PostToolBatchToolCall[],
    permissionMode: HookPermissionMode,
    signal?: AbortSignal,
  ): Promise<ToolHookOutput | undefined>;
}

/** The call has failed already: a hook that fails too must not hide why. */
export async function safelyFirePostToolUseFailureHook(
  hooks: ToolHooks,
  call: {
    toolUseId: string;
    toolName: string;
    toolInput: Record<string, unknown>;
    error: string;
    isInterrupt: boolean;
    permissionMode: HookPermissionMode;
    callId: string;
  },
): Promise<ToolHookOutput | { hookError: string } | undefined> {
  try {
    // Awaited inside the try, or a rejection would escape the catch. The undefined argument stands
    // in the place of the signal: after an interrupt, the signal of the batch is aborted already.
    return await hooks.firePostToolUseFailureEvent?.(
      call.toolUseId,
      call.toolName,
      call.toolInput,
      call.error,
      call.isInterrupt,
      call.permissionMode,
      undefined,
      call.callId,
    );
  } catch (error) {
    const hookError = getErrorMessage(error);
    log.warn(`PostToolUseFailure hook failed for ${call.toolName}: ${hookError}`);
    // An object of its own lets the caller tell a broken hook from one that had nothing to say,
    // which gives undefined.
    return { hookError };
  }
}

const log = createDebugLogger('TOOL_SCHEDULER');
