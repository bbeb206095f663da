import { parsePositiveIntegerEnv } from '../../runtime/envKeys.ts';
import { isShellCommandReadOnly } from '../../shell/commands/commandSafetyFallback.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { Kind } from '../../tools/base/toolTypes.ts';
import { getRunningArguments } from './invocationBuilding.ts';
import type { ToolCall } from './toolCallRecords.ts';

/** Calls that run side by side, or a single one that runs alone. */
export interface CallBatch<Call> {
  concurrent: boolean;
  calls: Call[];
}

/** Whether the call can't get in the way of others that run at the same time. */
export function isToolCallConcurrencySafe(
  toolName: string,
  kind: Kind | undefined,
  args: Record<string, unknown>,
): boolean {
  if (toolName === ToolNames.AGENT) return true;
  if (kind === Kind.Execute) {
    const command = args['command'];
    if (typeof command !== 'string') return false;
    try {
      return isShellCommandReadOnly(command);
    } catch {
      // What can't be judged runs alone.
      return false;
    }
  }
  return kind !== undefined && SAFE_KINDS.has(kind);
}

/** The same for a call of a batch. One that is not built yet could do anything. */
export function isSafeCall(call: ToolCall): boolean {
  if (!('tool' in call && call.tool && 'invocation' in call && call.invocation)) return false;
  const { tool, invocation } = call;
  return isToolCallConcurrencySafe(tool.name, tool.kind, getRunningArguments(invocation));
}

/** Keeps the order: neighbours that are safe run together, every other call alone. */
export function partitionByConcurrencySafety<Call>(
  calls: readonly Call[],
  isSafe: (call: Call) => boolean,
): Array<CallBatch<Call>> {
  const batches: Array<CallBatch<Call>> = [];
  for (const call of calls) {
    const concurrent = isSafe(call);
    const last = batches.at(-1);
    if (concurrent && last?.concurrent) last.calls.push(call);
    else batches.push({ concurrent, calls: [call] });
  }
  return batches;
}

/** Starts the calls in order, never more at a time than the limit allows. */
export async function runConcurrently<Call>(
  calls: readonly Call[],
  run: (call: Call) => Promise<void>,
  limit = parsePositiveIntegerEnv(
    process.env['TARN_CODE_MAX_TOOL_CONCURRENCY'],
    DEFAULT_TOOL_CONCURRENCY,
  ),
): Promise<void> {
  const running = new Set<Promise<void>>();
  for (const call of calls) {
    const task = run(call).finally(() => running.delete(task));
    running.add(task);
    if (running.size >= limit) await Promise.race(running);
  }
  await Promise.all(running);
}

// `think` is missing on purpose: the todo list is written.
const SAFE_KINDS: ReadonlySet<Kind> = new Set([Kind.Read, Kind.Search, Kind.Fetch]);
const DEFAULT_TOOL_CONCURRENCY = 10;
