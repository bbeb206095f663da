import { hideUsedKeysIn } from '../../secrets/usedKeys.ts';
import type { OutputCallback, ToolInvocation } from '../../tools/base/toolBase.ts';
import { Kind, type ToolResult } from '../../tools/base/toolTypes.ts';
import { LinkedAbort } from '../transport/linkedAbort.ts';
import { createToolTimeoutResult } from './toolResponses.ts';

export type Execution =
  | { status: 'completed' | 'timed_out'; result: ToolResult }
  | { status: 'failed'; error: unknown }
  /** With a result when the tool could still tell what it had done. */
  | { status: 'interrupted'; result?: ToolResult };

export interface ExecutionLimits {
  /** None for kinds that have their own, or that wait for people. */
  timeoutMs?: number;
  /** How long an aborted tool has to come to an end. */
  graceMs: number;
}

/** Runs a tool under a signal of its own, and never waits for it longer than that is of use. */
export async function executeInvocation(
  invocation: ToolInvocation,
  batchSignal: AbortSignal,
  onOutput: OutputCallback | undefined,
  { timeoutMs, graceMs }: ExecutionLimits,
): Promise<Execution> {
  const abort = new LinkedAbort(batchSignal);
  const timers: NodeJS.Timeout[] = [];
  let isSettled = false;
  const updateOutput: OutputCallback = output => {
    if (!isSettled) onOutput?.(hideUsedKeysIn(output));
  };
  const run = async (): Promise<Execution> => {
    try {
      const result = hideUsedKeysIn(await invocation.execute(abort.signal, updateOutput));
      return { status: batchSignal.aborted ? 'interrupted' : 'completed', result };
    } catch (error) {
      return batchSignal.aborted ? { status: 'interrupted' } : { status: 'failed', error };
    }
  };
  const limit = new Promise<Execution>(resolve => {
    const giveUp = () => resolve({ status: 'interrupted' });
    const onAbort = () => timers.push(setTimeout(giveUp, graceMs));
    if (batchSignal.aborted) onAbort();
    else abort.signal.addEventListener('abort', onAbort, { once: true });
    if (timeoutMs === undefined) return;
    const timeOut = () => {
      resolve({ status: 'timed_out', result: createToolTimeoutResult(timeoutMs) });
      abort.abort();
    };
    timers.push(setTimeout(timeOut, timeoutMs));
  });
  try {
    return await Promise.race([run(), limit]);
  } finally {
    isSettled = true;
    abort.unlink();
    for (const timer of timers) clearTimeout(timer);
  }
}

export function getExecutionLimits(kind: Kind): ExecutionLimits {
  return { graceMs: ABORT_GRACE_MS, ...(LIMITED_KINDS.has(kind) && { timeoutMs: TIMEOUT_MS }) };
}

const ABORT_GRACE_MS = 5_000;
const TIMEOUT_MS = 5 * 60_000;
const LIMITED_KINDS: ReadonlySet<Kind> = new Set([
  Kind.Read,
  Kind.Search,
  Kind.Edit,
  Kind.Delete,
  Kind.Move,
]);
