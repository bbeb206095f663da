/*
 * Rates how close the daemon is to running out of memory and shapes the memory limits for the
 * status answer. Resident memory is measured against what is available and the heap against its
 * limit, both through `measure`, and the higher ratio sets the level. The limits are only reported
 * here, not applied.
 */
import { getHeapStatistics } from 'node:v8';
import type { ChildHeapSnapshot } from '../runner/limits/childHeapPolicy.ts';
import {
  type DaemonMemoryBudget,
  MAX_CHILD_HEAP_MB,
  MIN_CHILD_HEAP_MB,
} from '../runner/limits/memoryBudget.ts';

export interface MemoryReadings {
  /**
   * Left out, V8's own limit for this process is used. Tests pass a fixed one.
   */
  heapLimitBytes?: number;
  availableBytes: number;
  rssBytes: number;
  heapUsedBytes: number;
}

export interface MemoryPressure {
  level: 'normal' | 'elevated' | 'critical';
  ratio: number;
  /**
   * The reading that set `ratio`, or `unknown` if neither could be measured.
   */
  source: 'rss' | 'heap' | 'unknown';
  rssBytes: number;
  rssRatio: number;
  availableBytes: number;
  heapUsedBytes: number;
  heapRatio: number;
  heapLimitBytes: number;
}

/** What can't be measured counts as none, and never as a reason to worry. */
export function computeDaemonMemoryPressure(readings: MemoryReadings): MemoryPressure {
  const { heapLimitBytes: givenLimit = getHeapStatistics().heap_size_limit } = readings;
  const heap = measure(readings.heapUsedBytes, givenLimit);
  const rss = measure(readings.rssBytes, readings.availableBytes);
  // With 600 of 1000 resident and 800 of 1000 on the heap, the ratios are 0.6 and 0.8: the ratio
  // is 0.8, the source `heap` and the level `elevated`.
  const ratio = Math.max(rss.ratio, heap.ratio);
  // A tie goes to `rss`. The check of `isMeasured` is needed because an unmeasured reading has
  // ratio 0 and would otherwise tie with a true 0.
  const isRssDecisive = rss.isMeasured && (!heap.isMeasured || rss.ratio >= heap.ratio);
  return {
    level: ratio >= CRITICAL_RATIO ? 'critical' : ratio >= ELEVATED_RATIO ? 'elevated' : 'normal',
    ratio,
    source: isRssDecisive ? 'rss' : heap.isMeasured ? 'heap' : 'unknown',
    rssBytes: rss.used,
    rssRatio: rss.ratio,
    availableBytes: rss.limit,
    heapUsedBytes: heap.used,
    heapRatio: heap.ratio,
    heapLimitBytes: heap.limit,
  };
}

export function toDaemonStatusMemoryLimits(
  budget: DaemonMemoryBudget | undefined,
  childHeap: ChildHeapSnapshot | undefined,
  journalGrowth: object | undefined,
) {
  if (!budget) return null;
  // These three move under `modeled`; whatever else the budget has is passed through at the top
  // level, so a new field there appears in the answer by itself.
  const { rootReserveMb, childPoolMb, legacyChildCeilingMb, ...figures } = budget;
  return {
    /** A model for the operator: the daemon itself is not held to it. */
    enforced: false,
    journalGrowth: journalGrowth ?? null,
    childHeap: childHeap
      ? {
          mode: childHeap.mode,
          maxConcurrentChildren: childHeap.maxConcurrentChildren,
          perChildCeilingMb: childHeap.perChildCeilingMb,
          refusals: childHeap.refusals,
        }
      : null,
    ...figures,
    modeled: {
      rootReserveMb,
      childPoolMb,
      legacyChildCeilingMb,
      minChildHeapMb: MIN_CHILD_HEAP_MB,
      maxChildHeapMb: MAX_CHILD_HEAP_MB,
    },
  };
}

/**
 * An unusable limit becomes 0 and is never divided by. A bad `used` becomes 0 as well, so the
 * answer has no `NaN` or negative figures. The ratio isn't capped and may exceed 1.
 */
function measure(used: number, limit: number) {
  const usable = Number.isFinite(limit) && limit > 0 ? limit : 0;
  const isKnown = Number.isFinite(used) && used >= 0;
  const isMeasured = usable > 0 && isKnown;
  return {
    isMeasured,
    used: isKnown ? used : 0,
    limit: usable,
    ratio: isMeasured ? used / usable : 0,
  };
}

/**
 * Both thresholds are inclusive: exactly 0.75 is elevated, exactly 0.9 critical.
 */
const ELEVATED_RATIO = 0.75;
const CRITICAL_RATIO = 0.9;
