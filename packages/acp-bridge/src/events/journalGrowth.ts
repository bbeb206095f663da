import type { JournalLimits } from './liveJournal.ts';

export interface JournalGrowthPool {
  /** What the journals of all sessions together may take beyond the usual. */
  poolBytes: number;
  hardCapBytes: number;
  baseline: JournalLimits;
}

/** A turn of hours may take more memory than others, as long as all sessions together don't take too much. */
export function createJournalGrowthPolicy({
  poolBytes,
  hardCapBytes,
  baseline,
}: JournalGrowthPool) {
  const journals = new Set<JournalLimits>();
  const eventsFor = (bytes: number) => Math.ceil((bytes / baseline.maxBytes) * baseline.maxEvents);
  const maxEvents = Math.max(baseline.maxEvents, eventsFor(hardCapBytes));
  let size = poolBytes;
  return {
    /** On a small machine the pool is smaller. What journals have already stays theirs. */
    resize(bytes: number): void {
      size = bytes;
    },

    describe: () => ({ poolBytes: size, hardCapBytes, journals: journals.size }),

    /** The limits of a new journal, and what ends their part in the pool. */
    join(): { limits: JournalLimits; leave: () => void } {
      const limits = { ...baseline };
      journals.add(limits);
      return { limits, leave: () => journals.delete(limits) };
    },

    /** At most doubles a journal. Whether there was room for that. */
    grow(limits: JournalLimits): boolean {
      const taken = [...journals].reduce(
        (sum, { maxBytes }) => sum + Math.max(0, maxBytes - baseline.maxBytes),
        0,
      );
      const available = size - taken;
      const bytes = Math.min(limits.maxBytes * 2, limits.maxBytes + available, hardCapBytes);
      if (available <= 0 || bytes <= limits.maxBytes) return false;
      limits.maxBytes = bytes;
      limits.maxEvents = Math.min(Math.max(limits.maxEvents, eventsFor(bytes)), maxEvents);
      return true;
    },

    shrink(limits: JournalLimits): void {
      Object.assign(limits, baseline);
    },
  };
}

export type JournalGrowthPolicy = ReturnType<typeof createJournalGrowthPolicy>;

const MIB = 1024 * 1024;

/** Of the whole daemon. */
export const journalGrowth = createJournalGrowthPolicy({
  poolBytes: 256 * MIB,
  hardCapBytes: 32 * MIB,
  baseline: { maxEvents: 4_000, maxBytes: 4 * MIB },
});
