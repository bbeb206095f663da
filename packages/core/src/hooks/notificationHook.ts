import type { PartUnion } from '../engine/content/contentTypes.ts';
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
