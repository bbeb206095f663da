import { isDeepStrictEqual } from 'node:util';
import { hideUsedKeysIn } from '../../secrets/usedKeys.ts';
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import { normalizeError } from '../../utils/errors/errors.ts';

/** Gives the error instead of throwing it. The arguments stay as the model gave them. */
export function buildInvocation(
  tool: DeclarativeTool,
  args: Record<string, unknown>,
  callId?: string,
  promptId?: string,
): ToolInvocation | Error {
  try {
    const invocation = tool.build(structuredClone(args));
    if (callId) invocation.setCallId?.(callId);
    if (promptId) invocation.setPromptId?.(promptId);
    return invocation;
  } catch (error) {
    return normalizeError(error);
  }
}

/** The arguments that will really run. */
export function getRunningArguments(invocation: ToolInvocation): Record<string, unknown> {
  return { ...invocation.params };
}

/** For whoever is asked about the call: a hook may have put a key into it. */
export function getShownArguments(invocation: ToolInvocation): Record<string, unknown> {
  return hideUsedKeysIn(getRunningArguments(invocation));
}

/** Hosts send back what they were shown, so each hidden key gets into its place again. */
export function restoreHiddenArguments(
  given: Record<string, unknown>,
  invocation: ToolInvocation,
): Record<string, unknown> {
  const shown = getShownArguments(invocation);
  const running = getRunningArguments(invocation);
  const entries = Object.entries(given).map(([name, value]) => [
    name,
    Object.hasOwn(shown, name) && isDeepStrictEqual(value, shown[name]) ? running[name] : value,
  ]);
  return Object.fromEntries(entries);
}

/** Counts how often a tool was called in the same wrong way, for models that don't learn from it. */
export class RetryCounts {
  private readonly counts = new Map<string, { message: string; count: number }>();

  recordRetryableToolError(toolName: string, message: string): number {
    const known = this.counts.get(toolName);
    const count = known?.message === message ? known.count + 1 : 1;
    this.counts.set(toolName, { message, count });
    return count;
  }

  forget(toolName: string): void {
    this.counts.delete(toolName);
  }
}
