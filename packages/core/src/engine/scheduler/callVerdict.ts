import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  decideToolCall,
  judgeToolCall,
  type ToolCallVerdict,
} from '../../permissions/toolCallGate.ts';
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import { type ToolCallRequestInfo, ToolErrorType } from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { buildInvocation, getRunningArguments } from './invocationBuilding.ts';
import type { WaitingToolCall } from './toolCallRecords.ts';

export interface JudgedCall {
  verdict: ToolCallVerdict;
  /** Another one than before when a hook changed the arguments. */
  invocation: ToolInvocation;
}

/** Has the gate decide about a call, and about what a hook may have made of it meanwhile. */
export async function decideCall(
  config: Config,
  tool: DeclarativeTool,
  request: ToolCallRequestInfo,
  invocation: ToolInvocation,
  signal: AbortSignal,
): Promise<JudgedCall> {
  const { name, callId, prompt_id: promptId } = request;
  const args = getRunningArguments(invocation);
  const verdict = await decideToolCall(config, invocation, name, args, signal);
  if (verdict.kind === 'refuse' && verdict.deniedByAutoMode) {
    await tellOfDenial(config, request, args, verdict.deniedByAutoMode, signal);
  }
  if (verdict.kind !== 'run' || !verdict.updatedInput) return { verdict, invocation };

  const changed = buildInvocation(tool, verdict.updatedInput, callId, promptId);
  if (changed instanceof Error) return refuseBadArguments(changed, invocation);
  const newArgs = getRunningArguments(changed);
  const judgement = await judgeToolCall(config, changed, name, newArgs, signal);
  if (judgement.kind === 'refuse') return { verdict: judgement, invocation };
  // The hook has approved these arguments together with the call.
  return { verdict: { kind: 'run' }, invocation: changed };
}

/** Hooks only hear of it: they can neither approve the call nor change it. */
async function tellOfDenial(
  config: Config,
  { name, callId }: ToolCallRequestInfo,
  args: Record<string, unknown>,
  reason: string,
  signal: AbortSignal,
): Promise<void> {
  const hooks = config.getHookSystem();
  if (config.getDisableAllHooks() || !hooks?.hasHooksForEvent('PermissionDenied')) return;
  try {
    await hooks.firePermissionDeniedEvent(name, args, callId, reason, signal, callId);
  } catch (error) {
    log.warn(`PermissionDenied hook failed for tool ${callId}: ${getErrorMessage(error)}`);
  }
}

/** Whether a call that waits for an answer would run without one by now. */
export async function needsNoAnswer(
  config: Config,
  { invocation, request }: Pick<WaitingToolCall, 'invocation' | 'request'>,
  signal: AbortSignal,
): Promise<boolean> {
  const args = getRunningArguments(invocation);
  try {
    return (await judgeToolCall(config, invocation, request.name, args, signal)).kind === 'run';
  } catch (error) {
    log.warn(`A waiting call of ${request.name} can't be judged anew:`, error);
    return false;
  }
}

export function refuseBadArguments(error: Error, invocation: ToolInvocation): JudgedCall {
  const message = `A hook changed the arguments of this call, and they don't pass: ${error.message}`;
  const errorType = ToolErrorType.INVALID_TOOL_PARAMS;
  const failureKind = 'tool_error';
  return { verdict: { kind: 'refuse', message, errorType, failureKind }, invocation };
}

const log = createDebugLogger('TOOL_SCHEDULER');
