/*
 * Asks a host whether a tool call may run and reduces its answer to a plain yes, or a no with a
 * reason. The answer arrives as an unknown value, so its shape is tested before it counts, and
 * aborts and errors end in the same refusal. Separately, repeated calls are filtered out of a list
 * of requests by their id.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import { isRecord } from '../../utils/json/isRecord.ts';

export interface GuardContext {
  signal: AbortSignal;
  callId: string;
  toolName: string;
  args: Record<string, unknown>;
  /** The daemon request on whose behalf the call runs. */
  invocationContext?: object;
  promptId?: string;
  workingDirectory?: string;
}

export type GuardDecision = { allowed: true } | { allowed: false; reason: string };

export const GUARD_FAILURE_REASON = 'The tool call could not be checked and was not run.';
export const GUARD_DENIAL_REASON = 'The tool call was not allowed.';

/** Asks the host about a call that is about to run. Whatever isn't a clear yes is a no. */
export async function evaluateToolInvocationGuard(
  guard: (context: GuardContext) => Promise<unknown>,
  context: GuardContext,
): Promise<GuardDecision> {
  const { signal, callId, toolName, args, invocationContext } = context;
  const failure: GuardDecision = { allowed: false, reason: GUARD_FAILURE_REASON };
  if (signal.aborted) return failure;
  log.debug(`Evaluating tool invocation guard: ${callId} ${toolName}`);
  try {
    // The deep copy keeps changes by the host out of the caller's arguments. Made inside the try,
    // it turns arguments that can't be cloned, such as a function, into a refusal.
    const decision = await guard({
      ...context,
      args: structuredClone(args),
      ...(invocationContext && { invocationContext: Object.freeze({ ...invocationContext }) }),
    });
    // The signal may abort while the host answers, and a yes that comes after that must not count.
    if (signal.aborted) return failure;
    if (isRecord(decision) && decision['allowed'] === true) return { allowed: true };
    if (isRecord(decision) && decision['allowed'] === false) {
      const reason = decision['reason'];
      const isGiven = typeof reason === 'string' && reason.trim() !== '';
      return { allowed: false, reason: isGiven ? reason : GUARD_DENIAL_REASON };
    }
    log.debug('Tool invocation guard returned an unrecognized decision; failing closed');
  } catch (error) {
    log.debug('Tool invocation guard evaluation failed', error);
  }
  return failure;
}

/** The same call twice in one answer runs once. Calls without an id are all kept. */
export function dedupeRequestsByCallId(
  requests: readonly ToolCallRequestInfo[],
): ToolCallRequestInfo[] {
  const seen = new Set<string>();
  return requests.filter(({ callId, name }) => {
    // An empty id stays out of the set, or the second call without one would be dropped.
    if (!callId) return true;
    if (seen.has(callId)) {
      log.debug(`dedupeRequestsByCallId: dropping duplicate callId=${callId} name=${name}`);
      return false;
    }
    seen.add(callId);
    return true;
  });
}

const log = createDebugLogger('TOOL_SCHEDULER');
