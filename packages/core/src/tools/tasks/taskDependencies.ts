import { listTasks } from '../../agents/team/teamTasks.ts';

export interface NewDependencies {
  addBlocks: readonly string[];
  addBlockedBy: readonly string[];
}

/**
 * The way from the task back to itself that the new dependencies would make; nothing when there is none.
 * Circles among other tasks don't matter here.
 */
export async function findDependencyCycle(
  team: string,
  taskId: string,
  { addBlocks, addBlockedBy }: NewDependencies,
): Promise<string[] | undefined> {
  const edges = new Map<string, Set<string>>();
  const add = (from: string, to: string) => edges.set(from, (edges.get(from) ?? new Set()).add(to));
  for (const { id, blocks, blockedBy } of await listTasks(team)) {
    for (const other of blocks) add(id, other);
    for (const other of blockedBy) add(other, id);
  }
  for (const other of addBlocks) add(taskId, other);
  for (const other of addBlockedBy) add(other, taskId);

  const visited = new Set([taskId]);
  const walk = (path: string[]): string[] | undefined => {
    for (const next of edges.get(path.at(-1) ?? '') ?? []) {
      if (next === taskId) return [...path, taskId];
      if (visited.has(next)) continue;
      visited.add(next);
      const cycle = walk([...path, next]);
      if (cycle) return cycle;
    }
    return undefined;
  };
  return walk([taskId]);
}
