import type { PendingSkill } from './background/pendingSkills.ts';

/** One piece of background work on the memories, for interfaces that show it. */
export type MemoryTaskType = 'extract' | 'dream' | 'skill-review';

export interface MemoryTaskRecord {
  readonly id: string;
  readonly taskType: MemoryTaskType;
  readonly projectRoot: string;
  /** "pending": another one has to end first. */
  status: 'pending' | 'running' | 'completed' | 'skipped' | 'failed' | 'cancelled';
  progressText?: string;
  error?: string;
  metadata?: { pendingSkills?: readonly PendingSkill[]; [name: string]: unknown };
  /** ISO time of the last change. */
  updatedAt: string;
}

export type MemoryTaskPatch = Partial<
  Pick<MemoryTaskRecord, 'status' | 'progressText' | 'error' | 'metadata'>
>;

/** What a patch leaves out stays as it is. */
export function updateRecord(record: MemoryTaskRecord, patch: MemoryTaskPatch): void {
  if (patch.status !== undefined) record.status = patch.status;
  if (patch.progressText !== undefined) record.progressText = patch.progressText;
  if (patch.error !== undefined) record.error = patch.error;
  if (patch.metadata) record.metadata = { ...record.metadata, ...patch.metadata };
  record.updatedAt = new Date().toISOString();
}

/** Skills that a review has written and the user has not decided about. */
export function getPendingSkills({ metadata }: MemoryTaskRecord): readonly PendingSkill[] {
  return metadata?.pendingSkills ?? [];
}
