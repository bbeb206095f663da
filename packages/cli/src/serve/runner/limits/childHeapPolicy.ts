/*
 * Works out from the memory budget how many agents may run side by side and refuses those beyond
 * that number. The figures are fixed at creation; only the count of refusals changes afterwards.
 */
import {
  type DaemonMemoryBudget,
  MAX_MODELED_ACP_CHILDREN,
  MIN_CHILD_HEAP_MB,
} from './memoryBudget.ts';

/** "limit" starts no more agents than the memory of the budget lets live side by side. */
export type ChildHeapMode = 'off' | 'limit';

export interface ChildHeapSnapshot {
  mode: ChildHeapMode;
  childPoolMb: number;
  minChildHeapMb: number;
  maxConcurrentChildren: number | null;
  perChildCeilingMb: number | null;
  refusals: number;
}

export interface ChildHeapPolicy {
  /** For the number of agents that would run then. */
  decide: (concurrentChildren: number) => { refuse: boolean };
  snapshot: () => ChildHeapSnapshot;
}

export function createChildHeapPolicy(
  { childPoolMb, legacyChildCeilingMb }: DaemonMemoryBudget,
  mode: ChildHeapMode,
): ChildHeapPolicy {
  // A pool of 1100 MB holds two heaps of 512 MB, and each may then grow to 550 MB.
  const admissible = Math.min(
    Math.floor(childPoolMb / MIN_CHILD_HEAP_MB),
    MAX_MODELED_ACP_CHILDREN,
  );
  const ceilingMb =
    admissible > 0 ? Math.min(Math.floor(childPoolMb / admissible), legacyChildCeilingMb) : 0;
  // Also fails if the legacy ceiling is under the minimum; in "limit" mode no agent is then
  // admitted.
  const isModeled = ceilingMb >= MIN_CHILD_HEAP_MB;
  const maxConcurrentChildren = isModeled ? admissible : 0;
  let refusals = 0;
  return {
    decide(concurrentChildren) {
      // Each refused question is counted, so ask only for a real start.
      const refuse = mode !== 'off' && concurrentChildren > maxConcurrentChildren;
      if (refuse) refusals++;
      return { refuse };
    },
    snapshot: () => ({
      mode,
      childPoolMb,
      minChildHeapMb: MIN_CHILD_HEAP_MB,
      maxConcurrentChildren: mode === 'off' ? null : maxConcurrentChildren,
      perChildCeilingMb: mode !== 'off' && isModeled ? ceilingMb : null,
      refusals,
    }),
  };
}
