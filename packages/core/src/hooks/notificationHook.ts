/*
 * Sends a notification over the message bus and reduces the hooks' answer to the two texts a
 * caller can use. Each way of getting nothing, from a missing bus to a thrown error, ends in an
 * empty object.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { createHookOutput } from './hookOutputs.ts';
import type { HookExecutionRequest, HookExecutionResponse } from './hookTypes.ts';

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
    // Awaited inside the `try`, so a rejection, such as the bus gives for an aborted signal, is
    // caught below.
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
    // Empty texts are left out too, so a member that is present has something in it.
    return {
      ...(additionalContext && { additionalContext }),
      ...(terminalSequence && { terminalSequence }),
    };
  } catch (error) {
    log.warn(`Notification hook error: ${getErrorMessage(error)}`);
    return {};
  }
}

const log = createDebugLogger('HOOKS');
