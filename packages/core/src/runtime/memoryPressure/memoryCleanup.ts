export type PressureLevel = 'normal' | 'soft' | 'hard' | 'critical';
export type CleanupAction = 'light' | 'moderate' | 'aggressive';
export type CleanupStep =
  'evict_stale_cache' | 'evict_cold_cache' | 'compact_history' | 'clear_file_cache' | 'trigger_gc';

export interface CleanupRecommendation {
  action: CleanupAction;
  steps: readonly CleanupStep[];
}

/** From the weakest to the strongest. */
export const CLEANUP_ACTIONS: readonly CleanupAction[] = ['light', 'moderate', 'aggressive'];

export function recommendCleanup(
  level: Exclude<PressureLevel, 'normal'>,
  mayCollectGarbage: boolean,
): CleanupRecommendation {
  if (level === 'soft') return { action: 'light', steps: ['evict_stale_cache'] };
  const steps: CleanupStep[] = ['evict_cold_cache', 'compact_history', 'clear_file_cache'];
  if (level === 'hard') return { action: 'moderate', steps };
  return { action: 'aggressive', steps: mayCollectGarbage ? [...steps, 'trigger_gc'] : steps };
}

/** What a cleanup reaches. */
export interface CleanupTarget {
  getFileReadCache(): { evictNotAccessedSince(minutes: number): unknown };
  getFileService(): { clearCache(): void };
  getWorkspaceContext(): { clearPathCache(): void };
}

/**
 * The read cache only loses what has not been touched for long: it holds a few bytes for each file
 * and decides whether the model may edit it.
 */
export const CLEANUP_STEPS: Record<CleanupStep, (target: CleanupTarget) => void> = {
  evict_stale_cache: target => target.getFileReadCache().evictNotAccessedSince(60),
  evict_cold_cache: target => target.getFileReadCache().evictNotAccessedSince(15),
  // The owner of the history adds this one.
  compact_history: () => {},
  clear_file_cache: target => {
    target.getFileService().clearCache();
    target.getWorkspaceContext().clearPathCache();
  },
  trigger_gc: () => globalThis.gc?.(),
};
