/*
 * Puts a pending permission question to the PermissionRequest hooks and hands their answer back.
 * The approval mode and the rules of the question travel with the event. No hook system, no hook
 * for the event, no answer and a failure all give undefined, so the caller can't tell them apart.
 */
import type { SessionValues } from '../config/values.ts';
import type { HookPermissionAnswer } from '../hooks/hookOutputs.ts';
import type { HookSystem } from '../hooks/hookSystem.ts';
import { toPermissionMode } from '../hooks/hookTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { ToolCallConfirmationDetails } from '../tools/base/toolTypes.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';

export interface PermissionHookConfig extends Pick<SessionValues, 'getApprovalMode'> {
  getHookSystem(): HookSystem | undefined;
}

/** Lets the user's hooks answer a question that the user would be asked now. */
export async function askPermissionHooks(
  config: PermissionHookConfig,
  name: string,
  args: Record<string, unknown>,
  details: ToolCallConfirmationDetails,
  signal: AbortSignal,
): Promise<HookPermissionAnswer | undefined> {
  const hooks = config.getHookSystem();
  if (!hooks?.hasHooksForEvent('PermissionRequest')) return undefined;
  const mode = toPermissionMode(config.getApprovalMode());
  // Details without the field, or with `hideAlwaysAllow`, make this `false`, which `rules || []`
  // turns into an empty list.
  const rules = 'permissionRules' in details && !details.hideAlwaysAllow && details.permissionRules;
  try {
    const output = await hooks.firePermissionRequestEvent(name, args, mode, rules || [], signal);
    return output?.getPermissionAnswer();
  } catch (error) {
    log.warn(`PermissionRequest hooks failed for ${name}: ${getErrorMessage(error)}`);
    return undefined;
  }
}

const log = createDebugLogger('PERMISSIONS');
