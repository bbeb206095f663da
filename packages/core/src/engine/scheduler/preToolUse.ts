/*
 * Puts a call to the PreToolUse hooks just before it runs and turns their answer into a verdict:
 * run, ask or refuse. The checks go from strict to mild: a refusal ends the matter, changed
 * arguments are judged afresh, and only a call that would still run can be turned into a question
 * to the user. Context from the hooks is collected on the call's entry, whatever the verdict.
 * Without hooks, or without an answer from them, the call keeps its invocation and runs.
 */
import type { Config } from '../../config/config.ts';
import { toPermissionMode } from '../../hooks/hookTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  getMissingPromptKind,
  sessionCanPrompt,
  type ToolCallVerdict,
} from '../../permissions/toolCallGate.ts';
import type { ToolInvocation } from '../../tools/base/toolBase.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import type { CallEntry } from './callEntry.ts';
import { decideCall, type JudgedCall, refuseBadArguments } from './callVerdict.ts';
import { buildInvocation, getRunningArguments } from './invocationBuilding.ts';
import type { ScheduledToolCall } from './toolCallRecords.ts';
import type { ToolHookOutput } from './toolHooks.ts';
import { type ToolFailureKind, type ToolSpans, withHookSpan } from './toolSpans.ts';

/** Lets the user's hooks judge a call that is about to run, and change its arguments. */
export async function judgeByHooks(
  config: Config,
  spans: ToolSpans,
  entry: CallEntry,
  { request, tool, invocation }: ScheduledToolCall,
  toolUseId: string,
  signal: AbortSignal,
): Promise<JudgedCall> {
  const unchanged: JudgedCall = { verdict: { kind: 'run' }, invocation };
  // The user has already answered the question a hook raised. Firing the hooks again would raise
  // it once more, and the call would never get to run.
  if (entry.isApprovedAfterHook) return unchanged;
  const output = await firePreToolUse(config, spans, unchanged, request, toolUseId, signal);
  if (!output) return unchanged;

  const context = output.getAdditionalContext();
  // Stored before the refusal is decided, so the context of a hook that blocks the call is kept
  // too.
  if (context) entry.hookContexts.push(context);
  const decision = output.getPermissionDecision?.();
  const { blocked, reason } = output.getBlockingError();
  // One of the three signs is enough, and it counts before any new arguments, which are then not
  // even built.
  if (decision === 'deny' || blocked || output.shouldStopExecution()) {
    return {
      verdict: createRefusal(reason || output.getEffectiveReason(), 'pre_hook_blocked'),
      invocation,
    };
  }

  let judged = unchanged;
  const updatedInput = output.getUpdatedInput?.();
  if (updatedInput) {
    // New arguments make a new invocation, and the earlier judgement says nothing about it. It
    // therefore goes through `decideCall` again and may end in a question or a refusal, even if
    // the hook itself allowed the call. Arguments the tool can't take are refused together with
    // the old invocation.
    const changed = buildInvocation(tool, updatedInput, request.callId, request.prompt_id);
    if (changed instanceof Error) return refuseBadArguments(changed, invocation);
    judged = await decideCall(config, tool, request, changed, signal);
  }
  // A hook's question only tightens a verdict of `run`. A refusal stays a refusal, and a question
  // that `decideCall` already has is not replaced by the hook's.
  if (decision !== 'ask' || judged.verdict.kind !== 'run') return judged;
  return { ...judged, verdict: await askForHook(config, judged.invocation, output, signal) };
}

async function firePreToolUse(
  config: Config,
  spans: ToolSpans,
  { invocation }: JudgedCall,
  request: ScheduledToolCall['request'],
  toolUseId: string,
  signal: AbortSignal,
): Promise<ToolHookOutput | undefined> {
  const hooks = config.getHookSystem();
  if (!hooks?.firePreToolUseEvent || !hooks.hasHooksForEvent('PreToolUse')) return undefined;
  const { name, callId } = request;
  const mode = toPermissionMode(config.getApprovalMode());
  // Read from the invocation, so that the hooks judge what would run rather than what the request
  // said.
  const args = getRunningArguments(invocation);
  try {
    return await withHookSpan(
      spans,
      { hookEvent: 'PreToolUse', toolName: name, toolUseId },
      async () => hooks.firePreToolUseEvent?.(name, args, toolUseId, mode, signal, callId),
    );
  } catch (error) {
    // A hook that fails answers all the same; this is a defect of the hook system itself.
    log.warn(`PreToolUse hooks failed for ${name}:`, error);
    // The caller takes this as no answer, just as when there are no hooks for the event.
    return undefined;
  }
}

async function askForHook(
  config: Config,
  invocation: ToolInvocation,
  output: ToolHookOutput,
  signal: AbortSignal,
): Promise<ToolCallVerdict> {
  const reason = output.getEffectiveReason();
  // Checked before the details are fetched: where nobody can answer, a question would leave the
  // call waiting, so it becomes a refusal that carries the hook's reason.
  if (!canPromptForAskBounce(config)) {
    const message = `A hook wants the user to approve this call, and nobody can here: ${reason}`;
    return createRefusal(message, getMissingPromptKind(config));
  }
  const details = await invocation.getConfirmationDetails(signal);
  // The hook's reason goes behind the tool's own warnings, in a new array that leaves `details` as
  // it was.
  const warnings = [...(details.warnings ?? []), reason];
  // The hook asks again next time, whatever rule an answer would save.
  return { kind: 'ask', details: { ...details, warnings, hideAlwaysAllow: true } };
}

export function canPromptForAskBounce(config: Config): boolean {
  return sessionCanPrompt(config);
}

function createRefusal(message: string, failureKind: ToolFailureKind): ToolCallVerdict {
  return { kind: 'refuse', message, errorType: ToolErrorType.EXECUTION_DENIED, failureKind };
}

const log = createDebugLogger('TOOL_SCHEDULER');
