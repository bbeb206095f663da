/*
 * Pins down the arithmetic of the memory budget, the agent limit and the default session total
 * with tables of cases. Memory size is passed in, so the budget figures don't depend on the
 * machine.
 */
import { expect, test } from 'vitest';
import { createChildHeapPolicy } from './childHeapPolicy.ts';
import {
  type DaemonMemoryBudget,
  deriveDefaultMaxTotalSessions,
  formatMemoryBudgetStderr,
  resolveDaemonMemoryBudget,
} from './memoryBudget.ts';

const GIB = 1024 ** 3;
const resolve = (givenMb: number | undefined, gib: number) =>
  resolveDaemonMemoryBudget(givenMb, { bytes: gib * GIB, source: 'system' });

// Half of 8192 MB gives 4096. A configured 9000 is cut to what is there. The last row is both
// capped and too small, yet lacks the hint meant for derived budgets.
test.each<[number | undefined, number, RegExp]>([
  [undefined, 8, /budget 4096 MB \(derived, 8192 MB available via system\)$/],
  [2048, 8, /budget 2048 MB \(option, .*\)$/],
  [9000, 8, /budget 8192 MB .*; capped down from the configured 9000 MB$/],
  [undefined, 1, /; below the 1024 MB minimum budget \(a derived budget .* ~2048 MB; /],
  [1024, 0.5, /configured 1024 MB; below the 1024 MB minimum budget$/],
])('a budget of %s on %s GiB: %s', (given, gib, line) => {
  expect(formatMemoryBudgetStderr(resolve(given, gib))).toMatch(line);
});

// 400 MB can't hold one heap of 512. 100,000 MB would hold 195, but the cap of 25 applies.
test.each([
  [400, 4096, 0, null],
  [1100, 4096, 2, 550],
  [100_000, 2000, 25, 2000],
])(
  '%i MB for agents: %s of them, each with %s MB',
  (childPoolMb, legacyChildCeilingMb, max, each) => {
    const budget = { ...resolve(undefined, 8), childPoolMb, legacyChildCeilingMb };
    const policy = createChildHeapPolicy(budget satisfies DaemonMemoryBudget, 'limit');
    // Asks once at the limit and once above it, which explains the single refusal expected below.
    expect([policy.decide(max).refuse, policy.decide(max + 1).refuse]).toEqual([false, true]);
    const figures = { maxConcurrentChildren: max, perChildCeilingMb: each, refusals: 1 };
    expect(policy.snapshot()).toMatchObject(figures);
    const off = createChildHeapPolicy(budget, 'off');
    expect(off.decide(1_000).refuse).toBe(false);
    expect(off.snapshot()).toMatchObject({ maxConcurrentChildren: null, perChildCeilingMb: null });
  },
);

// One workspace needs no total, unset means 20 each, and 0 means unlimited.
test.each([
  [undefined, 1, undefined],
  [undefined, 2, 40],
  [5, 3, 15],
  [0, 2, undefined],
])('%s sessions in each of %i workspaces: %s', (each, count, total) => {
  expect(deriveDefaultMaxTotalSessions(each, count)).toBe(total);
});
