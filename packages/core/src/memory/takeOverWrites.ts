/*
 * Follows up on finished tool calls. The calls become write candidates, the refresh of the
 * memories runs first, and its result decides the rest: whether a changed context file needs a
 * refresh of its own, and whether the team's memory is pushed.
 */
import type { Config } from '../config/config.ts';
import type { CompletedToolCall } from '../engine/scheduler/toolCallRecords.ts';
import {
  didWriteProjectContextFile,
  didWriteTeamMemory,
  partWritesToMemory,
  toWriteCandidate,
} from './scope/writtenScopes.ts';
import { refreshMemoryAfterManagedWrite, refreshMemoryInstruction } from './store/memoryRefresh.ts';

/** Brings indexes and instructions up to date. Tells whether the model has written a memory. */
export async function takeOverWrites(
  config: Config,
  calls: readonly CompletedToolCall[],
): Promise<boolean> {
  const projectRoot = config.getProjectRoot();
  const candidates = calls.map(toWriteCandidate);
  const isRefreshed = await refreshMemoryAfterManagedWrite(config, candidates);
  // A refreshed memory has already had the instructions read again, so this is only for writes to
  // context files alone.
  if (!isRefreshed && didWriteProjectContextFile(candidates, projectRoot)) {
    await refreshMemoryInstruction(config);
  }
  if (isRefreshed && didWriteTeamMemory(candidates, projectRoot)) {
    const { pushTeamMemory } = await import('./team/teamMemorySync.ts');
    // The push is handed to the task list and not awaited, so the caller doesn't wait for it.
    config.getMemoryManager()?.tasks.track(pushTeamMemory(config));
  }
  // A refresh alone is not enough: at least one call that succeeded must itself have written to
  // memory.
  return (
    isRefreshed &&
    calls.some(
      ({ request, status }) =>
        status === 'success' && partWritesToMemory({ functionCall: request }, projectRoot),
    )
  );
}
