import { randomUUID } from 'node:crypto';
import { type FSWatcher, watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { parseCron } from './cronExpression.ts';
import {
  type CronJob,
  durableTaskToJob,
  jobToDurableTask,
  MINUTE_MS,
  nextDurableFireMs,
  startOfMinute,
} from './cronJobs.ts';
import {
  addCronTask,
  appendCronRun,
  type CronRun,
  type DurableCronTask,
  getCronTasksPath,
  readCronTasks,
  removeCronTasks,
  taskHasLegacyCondition,
  updateCronTasks,
} from './scheduledTaskFile.ts';
import { releaseLock, takeLock } from './schedulerLock.ts';

export interface ProjectTasksOptions {
  projectRoot: string;
  sessionId: string;
  recurringMaxAgeMs: number;
  /** Whether this session may fire the project's tasks. */
  firesDurable: boolean;
  /** Of those only the ones that belong to this session; others are looked after elsewhere. */
  firesOnlyBound?: boolean;
  now: () => number;
  /** All jobs of the session, by id. Those of the project are kept here as its file has them. */
  jobs: Map<string, CronJob>;
  fire: (job: CronJob) => void;
  /** Told of single tasks that were due while nothing ran. They are gone from the file. */
  onMissed: (tasks: readonly DurableCronTask[]) => void;
  /** Told when the file has been read anew. */
  onRead: () => void;
}

/** The scheduled prompts that a project keeps in its file, as one of its sessions sees them. */
export class ProjectTasks {
  private readonly options: ProjectTasksOptions;
  private readonly addsInFlight = new Set<string>();
  private readonly removalsInFlight = new Set<string>();
  /** Single tasks whose prompt waits. They leave the file when its turn begins. */
  private readonly firedOneShots = new Set<string>();
  private readonly lockId = randomUUID();
  private persistChain: Promise<unknown> = Promise.resolve();
  private watcher: FSWatcher | undefined;
  private reloadTimer: NodeJS.Timeout | undefined;
  private nextLockCheckMs = 0;
  private holdsLock = false;
  private isOver = false;

  constructor(options: ProjectTasksOptions) {
    this.options = options;
  }

  get firesDurable(): boolean {
    return this.options.firesDurable;
  }

  /** Fires the tasks from now on, if no other session does. */
  async follow(): Promise<void> {
    if (!this.firesDurable || this.isOver) return;
    await this.startFileWatcher();
    await this.reload();
    if (this.options.firesOnlyBound) await this.catchUp();
    else await this.followLock();
  }

  /** Completes when everything that was fired is noted in the file. */
  async stop(): Promise<void> {
    this.isOver = true;
    clearTimeout(this.reloadTimer);
    this.watcher?.close();
    this.watcher = undefined;
    await this.persistChain;
    const { projectRoot, sessionId } = this.options;
    if (this.holdsLock) await releaseLock(projectRoot, sessionId, this.lockId);
    this.holdsLock = false;
  }

  async add(job: CronJob): Promise<void> {
    const { projectRoot, jobs } = this.options;
    this.addsInFlight.add(job.id);
    try {
      await addCronTask(projectRoot, jobToDurableTask(job));
      await this.startFileWatcher();
    } catch (error) {
      jobs.delete(job.id);
      throw error;
    } finally {
      this.addsInFlight.delete(job.id);
    }
  }

  async remove(job: CronJob): Promise<void> {
    const { projectRoot, jobs } = this.options;
    this.removalsInFlight.add(job.id);
    try {
      await removeCronTasks(projectRoot, [job.id]);
    } catch (error) {
      // Else it would come back with the next start, after the user was told that it is gone.
      jobs.set(job.id, job);
      throw error;
    } finally {
      this.removalsInFlight.delete(job.id);
    }
    this.firedOneShots.delete(job.id);
  }

  mayFire({ boundSessionId, sessionMode }: CronJob): boolean {
    // A session of its own for each fire is made by the daemon.
    if (sessionMode === 'per_run') return false;
    return boundSessionId ? boundSessionId === this.options.sessionId : this.holdsLock;
  }

  noteFired({ id, lastFiredAt = 0 }: CronJob, wasLast: boolean): void {
    if (wasLast) void this.removeLater([id]);
    else void this.persistStamps(new Map([[id, lastFiredAt]]));
  }

  /** The file keeps a single task that has fired until its prompt is with the model. */
  keepUntilStarted(id: string): void {
    this.firedOneShots.add(id);
  }

  /** The turn of a fired prompt begins: from now on it can't be lost any more. */
  noteStarted(id: string): void {
    if (!this.firedOneShots.has(id)) return;
    void this.removeLater([id], () => this.firedOneShots.delete(id));
  }

  /** Called each second; looks now and then whether the session that fires the tasks still lives. */
  check(now: number): void {
    if (now < this.nextLockCheckMs) return;
    this.nextLockCheckMs = now + LOCK_CHECK_MS;
    void this.followLock();
  }

  private async followLock(): Promise<void> {
    const { projectRoot, sessionId, firesDurable, firesOnlyBound } = this.options;
    if (!firesDurable || firesOnlyBound || !this.watcher || this.isOver) return;
    const hadLock = this.holdsLock;
    try {
      this.holdsLock = await takeLock(projectRoot, sessionId, this.lockId);
      if (this.holdsLock && !hadLock) await this.catchUp();
    } catch (error) {
      logger.warn('The lock of the schedules could not be taken:', error);
    }
  }

  /** Takes over what others have changed, but not over its own changes that are still on their way. */
  private async reload(): Promise<void> {
    const { projectRoot, recurringMaxAgeMs, jobs } = this.options;
    let tasks: DurableCronTask[];
    try {
      tasks = await readCronTasks(projectRoot);
    } catch (error) {
      logger.warn(`The scheduled tasks can't be read: ${getErrorMessage(error)}`);
      return;
    }
    const isActive = (task: DurableCronTask) =>
      task.enabled !== false && !taskHasLegacyCondition(task) && isSchedule(task);
    const wanted = new Map(tasks.filter(isActive).map(task => [task.id, task]));
    for (const { id, durable } of [...jobs.values()]) {
      if (durable && !wanted.has(id) && !this.addsInFlight.has(id)) jobs.delete(id);
    }
    for (const task of wanted.values()) {
      const { id } = task;
      if (this.removalsInFlight.has(id) || this.firedOneShots.has(id)) continue;
      const existing = jobs.get(id);
      const job = durableTaskToJob(task, recurringMaxAgeMs, existing);
      // A stamp of this session may still be on its way to the file.
      const known = existing?.lastFiredAt ?? startOfMinute(task.createdAt);
      job.lastFiredAt = Math.max(job.lastFiredAt ?? 0, known);
      // It goes by the clock, which may have been set since.
      if (existing?.createdAt === job.createdAt) job.expiresAt = existing.expiresAt;
      jobs.set(id, job);
    }
    this.options.onRead();
  }

  /** What was due while no session ran: repeated tasks come once, the user is asked about the others. */
  private async catchUp(): Promise<void> {
    const { projectRoot, jobs, fire, onMissed } = this.options;
    const now = this.options.now();
    const late = new Map<string, number>();
    const expired: string[] = [];
    const missed: DurableCronTask[] = [];
    for (const task of await readCronTasks(projectRoot)) {
      const { id } = task;
      const job = jobs.get(id);
      if (!job || !this.mayFire(job) || isOnTime(task, now)) continue;
      if (!task.recurring) {
        missed.push(task);
        continue;
      }
      job.lastFiredAt = startOfMinute(now);
      if (now < job.expiresAt) late.set(id, job.lastFiredAt);
      else {
        jobs.delete(id);
        expired.push(id);
      }
      fire(job);
    }
    await this.persistStamps(late, { kind: 'catch-up' });
    // Else its last fire would come again with each start.
    if (expired.length > 0) await this.removeLater(expired);
    if (missed.length === 0) return;
    for (const { id } of missed) {
      jobs.delete(id);
      this.keepUntilStarted(id);
    }
    onMissed(missed);
  }

  private async persistStamps(
    stamps: ReadonlyMap<string, number>,
    run: Pick<CronRun, 'kind'> = {},
  ): Promise<void> {
    const { projectRoot, sessionId } = this.options;
    if (stamps.size === 0) return;
    await this.trackPersist(() =>
      updateCronTasks(projectRoot, tasks => {
        let hasChanged = false;
        const stamped = tasks.map(task => {
          const at = stamps.get(task.id);
          if (at === undefined || at <= (task.lastFiredAt ?? 0)) return task;
          hasChanged = true;
          const ownSession = task.sessionMode === 'per_run' ? {} : { sessionId };
          const runs = appendCronRun(task.runs, { at, ...run, ...ownSession });
          return { ...task, lastFiredAt: at, runs };
        });
        return hasChanged ? stamped : tasks;
      }),
    );
  }

  private removeLater(ids: readonly string[], onRemoved?: () => void): Promise<void> {
    return this.trackPersist(async () => {
      await removeCronTasks(this.options.projectRoot, ids);
      onRemoved?.();
    });
  }

  /** One after the other. A lost one only means that the task may come again in a later session. */
  private trackPersist(write: () => Promise<unknown>): Promise<void> {
    const run = this.persistChain.then(write).then(
      () => {},
      error =>
        logger.warn(
          `Durable cron persist failed — disk state is stale and the task may fire again in a later session: ${getErrorMessage(error)}`,
        ),
    );
    this.persistChain = run;
    return run;
  }

  private async startFileWatcher(): Promise<void> {
    if (this.watcher) return;
    const path = getCronTasksPath(this.options.projectRoot);
    try {
      await mkdir(dirname(path), { recursive: true });
      this.watcher ??= watch(dirname(path), { persistent: false }, (_event, name) => {
        if (name !== null && name !== basename(path)) return;
        clearTimeout(this.reloadTimer);
        this.reloadTimer = setTimeout(() => void this.reload(), RELOAD_DEBOUNCE_MS);
        this.reloadTimer.unref();
      });
      this.watcher.on('error', error =>
        logger.warn(
          `Tasks-file watcher error — durable task changes from other sessions may not be picked up until restart: ${getErrorMessage(error)}`,
        ),
      );
    } catch (error) {
      logger.debug('The scheduled tasks are not watched:', error);
    }
  }
}

/** The file may have been written by hand. */
function isSchedule({ id, cron }: DurableCronTask): boolean {
  try {
    parseCron(cron);
    return true;
  } catch (error) {
    logger.warn(`Task ${id} never fires: ${getErrorMessage(error)}`);
    return false;
  }
}

function isOnTime(task: DurableCronTask, now: number): boolean {
  try {
    return nextDurableFireMs(task) >= now - MINUTE_MS;
  } catch {
    return true;
  }
}

const LOCK_CHECK_MS = 10_000;
const RELOAD_DEBOUNCE_MS = 300;
const logger = createDebugLogger('CRON');
