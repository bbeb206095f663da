import { getHeapTargetMb, getUsableMemory } from '@tarn-code/core/runtime/heapLimit';

/** What the daemon and its agents may take together, in whole megabytes. Computed once, at the start. */
export interface DaemonMemoryBudget {
  configuredBudgetMb: number;
  effectiveBudgetMb: number;
  /** "derived": from the memory of the machine. */
  budgetSource: 'option' | 'derived';
  availableMemoryMb: number;
  availableMemorySource: 'cgroup' | 'system';
  insufficientMemory: boolean;
  /** For the daemon itself; the rest is for its agents. */
  rootReserveMb: number;
  childPoolMb: number;
  /** The heap that an agent gets where nothing is limited. */
  legacyChildCeilingMb: number;
}

export const MIN_MEMORY_BUDGET_MB = 1_024;
export const DEFAULT_MEMORY_BUDGET_FRACTION = 0.5;
export const MIN_CHILD_HEAP_MB = 512;
export const MAX_CHILD_HEAP_MB = 16_384;
export const MAX_MODELED_ACP_CHILDREN = 25;
export const DEFAULT_MAX_SESSIONS = 20;

export function resolveDaemonMemoryBudget(
  givenMb: number | undefined,
  { bytes, source } = getUsableMemory(),
): DaemonMemoryBudget {
  const availableMemoryMb = Math.floor(bytes / MIB);
  const derivedMb = Math.floor(availableMemoryMb * DEFAULT_MEMORY_BUDGET_FRACTION);
  const configuredBudgetMb = givenMb ?? derivedMb;
  const effectiveBudgetMb = Math.min(configuredBudgetMb, availableMemoryMb);
  const reserveMb = Math.max(MIN_ROOT_RESERVE_MB, Math.floor(effectiveBudgetMb * ROOT_SHARE));
  const rootReserveMb = Math.min(reserveMb, effectiveBudgetMb);
  return {
    configuredBudgetMb,
    effectiveBudgetMb,
    budgetSource: givenMb === undefined ? 'derived' : 'option',
    availableMemoryMb,
    availableMemorySource: source,
    insufficientMemory: effectiveBudgetMb < MIN_MEMORY_BUDGET_MB,
    rootReserveMb,
    childPoolMb: effectiveBudgetMb - rootReserveMb,
    legacyChildCeilingMb: Math.min(getHeapTargetMb(), MAX_CHILD_HEAP_MB),
  };
}

export function isValidMemoryBudgetMb(value: number): boolean {
  return Number.isSafeInteger(value) && value >= MIN_MEMORY_BUDGET_MB;
}

export function memoryBudgetRangeError(value: number): string {
  return `--memory-budget-mb must be at least ${MIN_MEMORY_BUDGET_MB}, not ${value}.`;
}

/** What the operator reads at the start, in one line. */
export function formatMemoryBudgetStderr(budget: DaemonMemoryBudget): string {
  const { configuredBudgetMb, effectiveBudgetMb, budgetSource, insufficientMemory } = budget;
  const { availableMemoryMb, availableMemorySource } = budget;
  const hostMinimumMb = Math.ceil(MIN_MEMORY_BUDGET_MB / DEFAULT_MEMORY_BUDGET_FRACTION);
  return [
    `tarn serve: memory budget ${effectiveBudgetMb} MB (${budgetSource}, ${availableMemoryMb} MB available via ${availableMemorySource})`,
    effectiveBudgetMb < configuredBudgetMb &&
      `; capped down from the configured ${configuredBudgetMb} MB`,
    insufficientMemory && `; below the ${MIN_MEMORY_BUDGET_MB} MB minimum budget`,
    insufficientMemory &&
      budgetSource === 'derived' &&
      ` (a derived budget needs a host with at least ~${hostMinimumMb} MB; pass --memory-budget-mb to override — requires at least ${MIN_MEMORY_BUDGET_MB} MB available)`,
  ]
    .filter(Boolean)
    .join('');
}

/** What the journals of all sessions may take beyond the usual. */
export function serveJournalGrowthPoolMb({ effectiveBudgetMb }: DaemonMemoryBudget): number {
  const share = Math.floor(effectiveBudgetMb * JOURNAL_GROWTH_POOL_FRACTION);
  return Math.min(share, MAX_JOURNAL_GROWTH_POOL_MB);
}

/** With several workspaces, as many as all of them together may have. Nothing: no limit. */
export function deriveDefaultMaxTotalSessions(
  maxSessions: number | undefined,
  workspaceCount: number,
): number | undefined {
  const each = maxSessions ?? DEFAULT_MAX_SESSIONS;
  const isUnlimited = each === 0 || each === Number.POSITIVE_INFINITY;
  return workspaceCount <= 1 || isUnlimited ? undefined : each * workspaceCount;
}

const MIB = 1024 * 1024;
const MIN_ROOT_RESERVE_MB = 256;
const ROOT_SHARE = 0.2;
const JOURNAL_GROWTH_POOL_FRACTION = 0.05;
const MAX_JOURNAL_GROWTH_POOL_MB = 256;
