import type { ToolInvocationGuard } from '@tarn-code/core/config/valueTypes';
import { normalizeExternalToolGuardResult } from '@tarn-code/core/permissions/toolGuardReasons';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { readText } from '@tarn-code/core/utils/json/members';

/** What the host is told of a call that is about to run. */
export interface GuardedCall {
  callId: string;
  toolName: string;
  args: Record<string, unknown>;
  /** The prompt of the host for which the call runs; a turn that nobody asked for has none. */
  promptId?: string;
  workingDirectory?: string;
}

/** Sends a call to the host and gives its answer as it came. */
export type AskHost = (call: GuardedCall, signal: AbortSignal) => Promise<unknown>;

/** Longer than the host may wait for a guard of its own, so that its reason arrives. */
const HOST_TIMEOUT_MS = 130_000;

/**
 * Lets the host of this agent decide on each tool call: `toolInvocationGuard` of the session's config.
 * It fails when the answer is late or no decision, and the scheduler then refuses the call.
 */
export function createRemoteToolGuard(
  askHost: AskHost,
  timeoutMs = HOST_TIMEOUT_MS,
): ToolInvocationGuard {
  return async ({ callId, toolName, args, invocationContext, workingDirectory, signal }) => {
    const promptId = readText(invocationContext, 'promptId');
    const call: GuardedCall = {
      callId,
      toolName,
      args,
      ...(promptId !== undefined && { promptId }),
      ...(workingDirectory !== undefined && { workingDirectory }),
    };
    const ended = AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]);
    return normalizeExternalToolGuardResult(await waitForAbortable(askHost(call, ended), ended));
  };
}
