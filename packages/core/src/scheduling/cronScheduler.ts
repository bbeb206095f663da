/** Fires the scheduled prompts of a session, and those of its project if no other session does. */
import { randomBytes, randomUUID } from 'node:crypto';
import { type FSWatcher, watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { cutText } from '../utils/text/formatters.ts';
import { humanReadableCron, matches, parseCron } from './cronExpression.ts';
import {
  type CronJob,
  computeJitter,
  durableTaskToJob,
  jobToDurableTask,
  nextDurableFireMs,
} from './cronJobs.ts';
import {
  addCronTask,
  annotateCronRunSession,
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
import { type LoopWakeup, Wakeups } from './wakeups.ts';

export interface CronSchedulerOptions {
  /** Without it there are no durable jobs. */
  projectRoot?: string;
  sessionId: string;
  recurringMaxAgeMs: number;
  /** Whether this session may fire the project's tasks. */
  firesDurable: boolean;
  /** Of those only the ones that belong to this session; others are looked after elsewhere. */
  firesOnlyBound?: boolean;
  now?: () => number;
}

export interface ListedJob extends Pick<CronJob, 'id' | 'cronExpr' | 'prompt' | 'recurring'> {
  durable?: boolean;
  name?: string;
  lastFiredAt?: number;
  /** Of a wakeup, whose expression is "@wakeup". */
  fireAtMs?: number;
}

const MAX_JOBS = 50;
const CHECK_MS = 1_000;
const LOCK_CHECK_MS = 10_000;
const RELOAD_DEBOUNCE_MS = 300;
const MINUTE_MS = 60_000;
/** How far back a computer that has slept looks for what it has missed. */
const MAX_SLEEP_MINUTES = 7 * 24 * 60;

export class CronScheduler {
  /** Told of each fire, also of wakeups. */
  onFire: (job: CronJob | LoopWakeup) => void = () => {};
  /** Told of the project's single tasks that were due while nothing ran. They are gone from the file. */
  onMissed: (tasks: readonly DurableCronTask[]) => void = () => {};

  readonly wakeups = new Wakeups();
  private readonly options: CronSchedulerOptions;
  private readonly now: () => number;
  private readonly jobs = new Map<string, CronJob>();
  private readonly addsInFlight = new Set<string>();
  private readonly removalsInFlight = new Set<string>();
  /** Single tasks whose prompt waits. They leave the file when its turn begins. */
  private readonly firedOneShots = new Set<string>();
  private readonly testTimers = new Map<string, NodeJS.Timeout>();
  private readonly lockId = randomUUID();
  private persistChain: Promise<unknown> = Promise.resolve();
  private timer: NodeJS.Timeout | undefined;
  private watcher: FSWatcher | undefined;
  private reloadTimer: NodeJS.Timeout | undefined;
  private lastCheckMs: number;
  private nextLockCheckMs = 0;
  private holdsLock = false;
  private isDisabled = false;

  constructor(options: CronSchedulerOptions) {
    this.options = options;
    this.now = options.now ?? Date.now;
    this.lastCheckMs = this.now();
  }

  // Life

  start(): void {
    if (this.timer || this.isDisabled) return;
    this.lastCheckMs = this.now();
    this.timer = setInterval(() => this.check(), CHECK_MS);
    this.timer.unref();
  }

  /** Completes when everything that was fired is noted in the file. */
  async stop(): Promise<void> {
    clearInterval(this.timer);
    this.timer = undefined;
    clearTimeout(this.reloadTimer);
    this.watcher?.close();
    this.watcher = undefined;
    for (const timer of this.testTimers.values()) clearTimeout(timer);
    this.testTimers.clear();
    await this.persistChain;
    const { projectRoot, sessionId } = this.options;
    if (projectRoot && this.holdsLock) await releaseLock(projectRoot, sessionId, this.lockId);
    this.holdsLock = false;
  }

  /** Nothing fires any more in this session. */
  disable(): void {
    this.isDisabled = true;
    void this.stop();
  }

  // Jobs

  create(cronExpr: string, prompt: string, recurring: boolean, name?: string): CronJob {
    if (this.isDisabled) {
      throw new Error('This session has reached its limit, and fires no schedules any more.');
    }
    if (this.jobs.size >= MAX_JOBS) {
      throw new Error(`Maximum number of cron jobs (${MAX_JOBS}) reached. Delete some jobs first.`);
    }
    const id = randomBytes(4).toString('hex');
    const now = this.now();
    const job: CronJob = {
      id,
      cronExpr,
      prompt,
      recurring,
      createdAt: now,
      ...(name && { name }),
      expiresAt: recurring ? now + this.options.recurringMaxAgeMs : Number.POSITIVE_INFINITY,
      jitterMs: computeJitter(id, cronExpr, recurring),
      // Not for the minute in which it was made.
      lastFiredAt: startOfMinute(now),
    };
    this.jobs.set(id, job);
    this.fireSoonInTests(job);
    this.start();
    return job;
  }

  async createDurable(
    cronExpr: string,
    prompt: string,
    recurring: boolean,
    name?: string,
  ): Promise<CronJob> {
    const { projectRoot } = this.options;
    if (!projectRoot) throw new Error('Durable cron jobs require a project root.');
    const job = this.create(cronExpr, prompt, recurring, name);
    job.durable = true;
    clearTimeout(this.testTimers.get(job.id));
    this.addsInFlight.add(job.id);
    try {
      await addCronTask(projectRoot, jobToDurableTask(job));
      await this.startFileWatcher(projectRoot);
    } catch (error) {
      this.jobs.delete(job.id);
      throw error;
    } finally {
      this.addsInFlight.delete(job.id);
    }
    return job;
  }

  /** False when there is no such job or wakeup. */
  async delete(id: string): Promise<boolean> {
    const job = this.jobs.get(id);
    if (!job) return this.wakeups.cancel(id);
    const { projectRoot } = this.options;
    this.jobs.delete(id);
    clearTimeout(this.testTimers.get(id));
    if (job.durable && projectRoot) {
      this.removalsInFlight.add(id);
      try {
        await removeCronTasks(projectRoot, [id]);
      } catch (error) {
        // Else it would come back with the next start, after the user was told that it is gone.
        this.jobs.set(id, job);
        throw error;
      } finally {
        this.removalsInFlight.delete(id);
      }
    }
    this.firedOneShots.delete(id);
    return true;
  }

  list(): ListedJob[] {
    const wakeups = this.wakeups.list().map(({ id, fireAtMs, prompt }) => ({
      id,
      prompt,
      fireAtMs,
      cronExpr: '@wakeup',
      recurring: false,
    }));
    return [...this.jobs.values(), ...wakeups];
  }

  /** The turn of a fired prompt begins: from now on it can't be lost any more. */
  noteStarted(id: string): void {
    const { projectRoot } = this.options;
    if (!projectRoot || !this.firedOneShots.has(id)) return;
    void this.trackPersist(async () => {
      await removeCronTasks(projectRoot, [id]);
      this.firedOneShots.delete(id);
    });
  }

  // Firing

  /** Each second. What throws for one job must not keep the others from their time. */
  check(): void {
    if (this.isDisabled) return;
    const now = this.now();
    for (const job of [...this.jobs.values()]) {
      if (job.durable && !this.mayFire(job)) continue;
      try {
        const outcome = this.processJob(job, new Date(now), now);
        if (outcome !== 'none' && job.durable) this.persistFire(job, outcome);
      } catch (error) {
        logger.warn(`Job ${job.id} could not be fired:`, error);
      }
    }
    for (const wakeup of this.wakeups.takeDue(now)) {
      try {
        this.onFire(wakeup);
      } catch (error) {
        logger.warn(`Wakeup ${wakeup.id} could not be fired:`, error);
      }
    }
    this.lastCheckMs = now;
    if (now >= this.nextLockCheckMs) {
      this.nextLockCheckMs = now + LOCK_CHECK_MS;
      void this.followLock();
    }
  }

  processJob(job: CronJob, currentDate: Date, currentMs: number): 'fired' | 'fired-final' | 'none' {
    const minute = this.findDueMinute(job, currentDate, currentMs);
    if (minute === undefined) return 'none';
    if (job.lastFiredAt !== undefined && job.lastFiredAt >= minute) return 'none';
    job.lastFiredAt = minute;
    const hasExpired = job.recurring && currentMs >= job.expiresAt;
    if (!job.recurring || hasExpired) this.jobs.delete(job.id);
    if (!job.recurring && job.durable) this.firedOneShots.add(job.id);
    this.onFire(job);
    return hasExpired ? 'fired-final' : 'fired';
  }

  /** The latest minute that is due: what was missed before it comes only once. */
  private findDueMinute(job: CronJob, date: Date, now: number): number | undefined {
    const { jitterMs, cronExpr } = job;
    const current = startOfMinute(date.getTime());
    const window = Math.ceil(Math.abs(jitterMs) / MINUTE_MS);
    const slept = Math.min(MAX_SLEEP_MINUTES, Math.floor((now - this.lastCheckMs) / MINUTE_MS));
    for (let offset = window; offset >= -(window + slept); offset--) {
      const minute = current + offset * MINUTE_MS;
      if (now >= minute + jitterMs && matches(cronExpr, new Date(minute))) return minute;
    }
    return undefined;
  }

  private mayFire({ boundSessionId, sessionMode }: CronJob): boolean {
    // A session of its own for each fire is made by the daemon.
    if (sessionMode === 'per_run') return false;
    return boundSessionId ? boundSessionId === this.options.sessionId : this.holdsLock;
  }

  private fireSoonInTests(job: CronJob): void {
    if (process.env['TARN_CODE_TEST_CRON_FAST'] !== '1') return;
    const delay = Number(process.env['TARN_CODE_TEST_CRON_DELAY_MS']) || 5_000;
    logger.debug(`Test seam: auto-fire scheduled for job ${job.id} in ${delay}ms`);
    const timer = setTimeout(() => {
      if (this.jobs.get(job.id) !== job || this.isDisabled) return;
      job.lastFiredAt = startOfMinute(this.now());
      if (!job.recurring) this.jobs.delete(job.id);
      this.onFire(job);
    }, delay);
    timer.unref();
    this.testTimers.set(job.id, timer);
  }

  // The project's file

  /** Begins to follow the project's tasks. */
  async followProject(): Promise<void> {
    const { projectRoot } = this.options;
    if (!projectRoot || !this.options.firesDurable || this.isDisabled) return;
    await this.startFileWatcher(projectRoot);
    await this.reload();
    this.start();
    if (this.options.firesOnlyBound) await this.catchUp(projectRoot);
    else await this.followLock();
  }

  private async followLock(): Promise<void> {
    const { projectRoot, sessionId, firesDurable, firesOnlyBound } = this.options;
    if (!projectRoot || !firesDurable || firesOnlyBound) return;
    if (!this.watcher || this.isDisabled) return;
    const hadLock = this.holdsLock;
    try {
      this.holdsLock = await takeLock(projectRoot, sessionId, this.lockId);
      if (this.holdsLock && !hadLock) await this.catchUp(projectRoot);
    } catch (error) {
      logger.warn('The lock of the schedules could not be taken:', error);
    }
  }

  /** Takes over what others have changed, but not over its own changes that are still on their way. */
  private async reload(): Promise<void> {
    const { projectRoot, recurringMaxAgeMs } = this.options;
    if (!projectRoot) return;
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
    for (const { id, durable } of [...this.jobs.values()]) {
      if (durable && !wanted.has(id) && !this.addsInFlight.has(id)) this.jobs.delete(id);
    }
    for (const task of wanted.values()) {
      const { id } = task;
      if (this.removalsInFlight.has(id) || this.firedOneShots.has(id)) continue;
      const existing = this.jobs.get(id);
      const job = durableTaskToJob(task, recurringMaxAgeMs, existing);
      // A stamp of this session may still be on its way to the file.
      const known = existing?.lastFiredAt ?? startOfMinute(task.createdAt);
      job.lastFiredAt = Math.max(job.lastFiredAt ?? 0, known);
      this.jobs.set(id, job);
    }
  }

  /** What was due while no session ran: repeated tasks come once, the user is asked about the others. */
  private async catchUp(projectRoot: string): Promise<void> {
    const now = this.now();
    const late: string[] = [];
    const expired: string[] = [];
    const missed: DurableCronTask[] = [];
    for (const task of await readCronTasks(projectRoot)) {
      const job = this.jobs.get(task.id);
      if (!job || !this.mayFire(job) || this.isOnTime(task, now)) continue;
      if (!task.recurring) missed.push(task);
      else {
        this.fireLate(job, now);
        (this.jobs.has(task.id) ? late : expired).push(task.id);
      }
    }
    await this.persistCatchUpStamps(late);
    // Else its last fire would come again with each start.
    if (expired.length > 0) await this.trackPersist(() => removeCronTasks(projectRoot, expired));
    if (missed.length === 0) return;
    for (const { id } of missed) this.jobs.delete(id);
    await removeCronTasks(
      projectRoot,
      missed.map(({ id }) => id),
    );
    this.onMissed(missed);
  }

  private isOnTime(task: DurableCronTask, now: number): boolean {
    try {
      return nextDurableFireMs(task) >= now - MINUTE_MS;
    } catch {
      return true;
    }
  }

  private fireLate(job: CronJob, now: number): void {
    job.lastFiredAt = startOfMinute(now);
    if (now >= job.expiresAt) this.jobs.delete(job.id);
    this.onFire(job);
  }

  private persistFire(job: CronJob, outcome: 'fired' | 'fired-final'): void {
    const { projectRoot, sessionId } = this.options;
    const { id, lastFiredAt = 0, recurring } = job;
    // The file keeps a single task until its prompt is with the model.
    if (!projectRoot || !recurring) return;
    if (outcome === 'fired-final') {
      void this.trackPersist(() => removeCronTasks(projectRoot, [id]));
      return;
    }
    void this.persistStamps(projectRoot, new Map([[id, lastFiredAt]]), { sessionId });
  }

  async persistCatchUpStamps(ids: readonly string[]): Promise<void> {
    const { projectRoot, sessionId } = this.options;
    const stamps = new Map(
      ids.flatMap((id): Array<[string, number]> => {
        const stamp = this.jobs.get(id)?.lastFiredAt;
        return stamp === undefined ? [] : [[id, stamp]];
      }),
    );
    if (!projectRoot || stamps.size === 0) return;
    await this.persistStamps(projectRoot, stamps, { kind: 'catch-up', sessionId });
  }

  private async persistStamps(
    projectRoot: string,
    stamps: ReadonlyMap<string, number>,
    { sessionId, ...run }: Omit<CronRun, 'at'>,
  ): Promise<void> {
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

  /** One after the other. A lost one only means that the task may come again in a later session. */
  trackPersist(write: () => Promise<unknown>): Promise<void> {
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

  async startFileWatcher(projectRoot: string): Promise<void> {
    if (this.watcher) return;
    const path = getCronTasksPath(projectRoot);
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

  async annotateRunSession(
    taskId: string,
    firedAt: number,
    outcome: { sessionId?: string; dispatchFailed?: boolean },
  ): Promise<void> {
    const { projectRoot } = this.options;
    if (!projectRoot) return;
    await new Promise(resolve => setImmediate(resolve));
    await this.persistChain;
    await updateCronTasks(projectRoot, tasks =>
      tasks.map(task =>
        task.id === taskId ? annotateCronRunSession(task, firedAt, outcome) : task,
      ),
    );
  }

  /** What ends with the session. */
  getExitSummary(): string | undefined {
    const jobs = [...this.jobs.values()].filter(({ durable }) => !durable);
    const wakeups = this.wakeups.list();
    const count = jobs.length + wakeups.length;
    if (count === 0) return undefined;
    return [
      `Session ending. ${count} active loop${count === 1 ? '' : 's'} cancelled:`,
      ...jobs.map(
        ({ id, cronExpr, prompt }) =>
          `  - [${id}] ${humanReadableCron(cronExpr)}: ${shorten(prompt)}`,
      ),
      ...wakeups.map(
        ({ id, fireAtMs, prompt }) =>
          `  - [${id}] wakeup at ${new Date(fireAtMs).toISOString()}: ${shorten(prompt)}`,
      ),
    ].join('\n');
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

function startOfMinute(ms: number): number {
  return Math.floor(ms / MINUTE_MS) * MINUTE_MS;
}

function shorten(prompt: string): string {
  return cutText(prompt.replace(/\s+/g, ' ').trim(), 60);
}

const logger = createDebugLogger('CRON');
