/** Fires the scheduled prompts of a session, and those of its project if no other session does. */
import { randomBytes } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import { cutText } from '../utils/text/formatters.ts';
import { describeSchedule } from './cronExpression.ts';
import {
  type CronJob,
  computeJitter,
  findDueMinute,
  MINUTE_MS,
  startOfMinute,
} from './cronJobs.ts';
import { ProjectTasks, type ProjectTasksOptions } from './projectTasks.ts';
import type { DurableCronTask } from './scheduledTaskFile.ts';
import { type LoopWakeup, Wakeups } from './wakeups.ts';

export interface CronSchedulerOptions
  extends Pick<
    ProjectTasksOptions,
    'sessionId' | 'recurringMaxAgeMs' | 'firesDurable' | 'firesOnlyBound'
  > {
  /** Without it there are no durable jobs. */
  projectRoot?: string;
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
/** Between two checks. A busy computer may need a moment. */
const MAX_PAUSE_MS = 5 * MINUTE_MS;

export class CronScheduler {
  /** Told of each fire, also of wakeups. */
  onFire: (job: CronJob | LoopWakeup) => void = () => {};
  /** Told of the project's single tasks that were due while nothing ran. `noteStarted` ends each. */
  onMissed: (tasks: readonly DurableCronTask[]) => void = () => {};

  /** Told when others may have changed the project's tasks. */
  onProjectRead: () => void = () => {};

  readonly wakeups = new Wakeups();
  private readonly recurringMaxAgeMs: number;
  private readonly now: () => number;
  private readonly jobs = new Map<string, CronJob>();
  private readonly project: ProjectTasks | undefined;
  private readonly testTimers = new Map<string, NodeJS.Timeout>();
  private timer: NodeJS.Timeout | undefined;
  private lastCheckMs: number;
  private isDisabled = false;

  constructor({ projectRoot, now = Date.now, ...options }: CronSchedulerOptions) {
    const { jobs } = this;
    this.recurringMaxAgeMs = options.recurringMaxAgeMs;
    this.now = now;
    this.lastCheckMs = now();
    if (projectRoot === undefined) return;
    this.project = new ProjectTasks({
      ...options,
      projectRoot,
      now,
      jobs,
      fire: job => this.onFire(job),
      onMissed: tasks => this.onMissed(tasks),
      onRead: () => this.onProjectRead(),
    });
  }

  // Life

  start(): void {
    if (this.timer || this.isDisabled) return;
    this.lastCheckMs = this.now();
    this.timer = setInterval(() => this.check(), CHECK_MS);
    this.timer.unref();
  }

  async stop(): Promise<void> {
    clearInterval(this.timer);
    this.timer = undefined;
    for (const timer of this.testTimers.values()) clearTimeout(timer);
    this.testTimers.clear();
    await this.project?.stop();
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
      expiresAt: recurring ? now + this.recurringMaxAgeMs : Number.POSITIVE_INFINITY,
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
    if (!this.project) throw new Error('Durable cron jobs require a project root.');
    const job = this.create(cronExpr, prompt, recurring, name);
    job.durable = true;
    clearTimeout(this.testTimers.get(job.id));
    await this.project.add(job);
    return job;
  }

  /** False when there is no such job or wakeup. */
  async delete(id: string): Promise<boolean> {
    const job = this.jobs.get(id);
    if (!job) return this.wakeups.cancel(id);
    this.jobs.delete(id);
    clearTimeout(this.testTimers.get(id));
    if (job.durable) await this.project?.remove(job);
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

  noteStarted(id: string): void {
    this.project?.noteStarted(id);
  }

  /** Begins to follow the project's tasks. */
  async followProject(): Promise<void> {
    if (this.isDisabled || !this.project?.firesDurable) return;
    this.start();
    await this.project.follow();
  }

  // Firing

  /** Each second. What throws for one job must not keep the others from their time. */
  check(): void {
    if (this.isDisabled) return;
    const now = this.now();
    const jump = now - this.lastCheckMs;
    for (const job of [...this.jobs.values()]) {
      // The clock was set, or the computer has slept. Neither makes a schedule older.
      if (Math.abs(jump) > MAX_PAUSE_MS) job.expiresAt += jump;
      if (job.durable && !this.project?.mayFire(job)) continue;
      try {
        this.fireIfDue(job, now);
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
    this.project?.check(now);
  }

  private fireIfDue(job: CronJob, now: number): void {
    // The clock was ahead, and has been put back. The job must not wait until it is as late again.
    if (job.lastFiredAt !== undefined && job.lastFiredAt > now + 2 * MINUTE_MS) {
      job.lastFiredAt = startOfMinute(now);
    }
    const minute = findDueMinute(job, now, this.lastCheckMs);
    if (minute === undefined) return;
    if (job.lastFiredAt !== undefined && job.lastFiredAt >= minute) return;
    job.lastFiredAt = minute;
    const hasExpired = job.recurring && now >= job.expiresAt;
    if (!job.recurring || hasExpired) this.jobs.delete(job.id);
    if (!job.recurring && job.durable) this.project?.keepUntilStarted(job.id);
    this.onFire(job);
    if (job.recurring && job.durable) this.project?.noteFired(job, hasExpired);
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

  getExitSummary(): string | undefined {
    const ending = this.describeEnding();
    const count = ending.length;
    if (count === 0) return undefined;
    return [
      `Session ending. ${count} active loop${count === 1 ? '' : 's'} cancelled:`,
      ...ending.map(line => `  - ${line}`),
    ].join('\n');
  }

  /** What ends with the session, a line for each. */
  describeEnding(): string[] {
    const jobs = [...this.jobs.values()].filter(({ durable }) => !durable);
    return [
      ...jobs.map(
        ({ id, cronExpr, prompt, recurring }) =>
          `[${id}] ${describeSchedule(cronExpr, recurring)}: ${shorten(prompt)}`,
      ),
      ...this.wakeups
        .list()
        .map(
          ({ id, fireAtMs, prompt }) =>
            `[${id}] wakeup at ${new Date(fireAtMs).toISOString()}: ${shorten(prompt)}`,
        ),
    ];
  }
}

function shorten(prompt: string): string {
  return cutText(prompt.replace(/\s+/g, ' ').trim(), 60);
}

const logger = createDebugLogger('CRON');
