import { randomUUID } from 'node:crypto';
import type { Config } from '../config/config.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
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

export type MemoryTaskListener = (record: MemoryTaskRecord) => void;

/** What goes on in the background about memories: who shows it, and when all of it has ended. */
export class MemoryTasks {
  private readonly config: Pick<Config, 'warnings'>;
  /** Oldest first. */
  private readonly records = new Map<string, MemoryTaskRecord>();
  private readonly subscriptions = new Set<{
    listener: MemoryTaskListener;
    taskType: MemoryTaskType | undefined;
  }>();
  private readonly inFlight = new Map<string, Promise<unknown>>();
  /** They have found nothing yet that would have to be written down. */
  private readonly undecided = new Set<string>();
  private readonly end = new AbortController();
  private hasWarned = false;

  constructor(config: Pick<Config, 'warnings'>) {
    this.config = config;
  }

  /** Ends what still runs when the session is over. */
  get endSignal(): AbortSignal {
    return this.end.signal;
  }

  create(
    taskType: MemoryTaskType,
    projectRoot: string,
    status: MemoryTaskRecord['status'],
    id: string = randomUUID(),
  ): MemoryTaskRecord {
    const record = { id, taskType, projectRoot, status, updatedAt: '' };
    this.records.set(id, record);
    for (const old of this.records.values()) {
      if (this.records.size <= MAX_TASKS) break;
      if (!this.inFlight.has(old.id) && old !== record) this.records.delete(old.id);
    }
    this.patch(record, {});
    return record;
  }

  get(id: string): MemoryTaskRecord | undefined {
    return this.records.get(id);
  }

  patch(record: MemoryTaskRecord, patch: MemoryTaskPatch): void {
    updateRecord(record, patch);
    for (const { listener, taskType } of [...this.subscriptions]) {
      if (taskType === undefined || taskType === record.taskType) listener(record);
    }
  }

  /** What the user has cancelled stays so, however the run behind it ends. */
  finish(record: MemoryTaskRecord, patch: MemoryTaskPatch): void {
    if (record.status !== 'cancelled') this.patch(record, patch);
  }

  fail(record: MemoryTaskRecord, error: unknown): void {
    const message = getErrorMessage(error);
    const isEnding = this.endSignal.aborted;
    this.finish(record, { status: isEnding ? 'cancelled' : 'failed', error: message });
    if (isEnding || record.status === 'cancelled') return;
    logger.warn(`The task "${record.taskType}" failed:`, error);
    // Once: it will be the same after every turn.
    if (this.hasWarned || !hasErrorCode(error, ...DISK_PROBLEMS)) return;
    this.hasWarned = true;
    this.config.warnings.push(`Nothing new can be remembered: ${message}`);
  }

  /** Work that should have ended before the session does, with a record or without. */
  track(
    run: Promise<unknown>,
    { id }: Pick<MemoryTaskRecord, 'id'> = { id: randomUUID() },
    { isUndecided = false } = {},
  ): void {
    if (isUndecided) this.undecided.add(id);
    const settled = run
      .catch(error => logger.warn('Background work on the memory failed:', error))
      .finally(() => {
        this.inFlight.delete(id);
        this.undecided.delete(id);
      });
    this.inFlight.set(id, settled);
  }

  noteWriting({ id }: Pick<MemoryTaskRecord, 'id'>): void {
    this.undecided.delete(id);
  }

  /** The newest first. */
  listTasksByType(taskType: MemoryTaskType, projectRoot: string): MemoryTaskRecord[] {
    return [...this.records.values()]
      .filter(task => task.taskType === taskType && task.projectRoot === projectRoot)
      .reverse();
  }

  /** Gives a function that unsubscribes. */
  subscribe(
    listener: MemoryTaskListener,
    { taskType }: { taskType?: MemoryTaskType } = {},
  ): () => void {
    const subscription = { listener, taskType };
    this.subscriptions.add(subscription);
    return () => void this.subscriptions.delete(subscription);
  }

  /** True once everything that runs now has ended; false when the time is over before that. */
  async drain({ timeoutMs = 0 }: { timeoutMs?: number } = {}): Promise<boolean> {
    if (this.inFlight.size === 0) return true;
    const all = Promise.allSettled(this.inFlight.values()).then(() => true);
    if (timeoutMs <= 0) return all;
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<boolean>(resolve => {
      timer = setTimeout(() => resolve(false), timeoutMs);
    });
    return Promise.race([all, late]).finally(() => clearTimeout(timer));
  }

  /** What was just learned may still be written down. The user waits only a moment for what may be nothing. */
  async close(): Promise<void> {
    const isDone = await this.drain({ timeoutMs: UNDECIDED_LIMIT_MS });
    const isSaving = [...this.inFlight.keys()].some(id => !this.undecided.has(id));
    if (!isDone && isSaving) await this.drain({ timeoutMs: CLOSE_LIMIT_MS });
    this.end.abort();
    await this.drain({ timeoutMs: ABORT_LIMIT_MS });
  }
}

const DISK_PROBLEMS = ['EACCES', 'EPERM', 'EROFS', 'ENOSPC', 'EDQUOT', 'ENOTDIR', 'EEXIST'];

/** A user who leaves is back at the shell within five seconds. */
const CLOSE_LIMIT_MS = 3_200;
const UNDECIDED_LIMIT_MS = 300;
const ABORT_LIMIT_MS = 500;
/** Interfaces show the last few. */
const MAX_TASKS = 100;

/** What a patch leaves out stays as it is. */
function updateRecord(record: MemoryTaskRecord, patch: MemoryTaskPatch): void {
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

const logger = createDebugLogger('MEMORY');
