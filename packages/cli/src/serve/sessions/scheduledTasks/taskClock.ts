/**
 * Has the agent work on time, whether a client is there or not. One timer for each workspace, set to the
 * task that comes next.
 */
import { randomUUID } from 'node:crypto';
import { type FSWatcher, watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { nextDurableFireMs } from '@tarn-code/core/scheduling/cronJobs';
import {
  type DurableCronTask,
  getCronTasksPath,
  readCronTasks,
} from '@tarn-code/core/scheduling/scheduledTaskFile';
import { releaseLock, takeLock } from '@tarn-code/core/scheduling/schedulerLock';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { allSettledWithLimit } from '../../app/asyncLimits.ts';
import { hostedService } from '../../services/hostedService.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import {
  type ClaimedRun,
  claimRun,
  giveBackRun,
  holdTask,
  isLate,
  isRunning,
  noteBegun,
  noteFailed,
  startRun,
} from './taskRuns.ts';
import { decideStep, isActiveTask } from './taskState.ts';
import { onTimeJump } from './timeJumps.ts';

export const scheduledTasks = hostedService(
  'schedules',
  (runtime: WorkspaceRuntime) => new TaskClock(runtime),
  clock => clock.stop(),
);

export class TaskClock {
  /** Runs that are being started. */
  startingCount = 0;
  private readonly runtime: WorkspaceRuntime;
  private readonly lockId = randomUUID();
  /** Sessions that could not be opened, by task, with the time at which they should have been. */
  private readonly failedAt = new Map<string, number>();
  private timer: NodeJS.Timeout | undefined;
  private fileTimer: NodeJS.Timeout | undefined;
  private watcher: FSWatcher | undefined;
  private removeJumpListener: (() => void) | undefined;
  private looking: Promise<void> | undefined;
  private lockTimer: NodeJS.Timeout | undefined;
  private releasing: Promise<void> | undefined;
  private wantsAnotherLook = false;
  private lastTrouble: string | undefined;
  private isHeld = false;
  private isOver = false;

  constructor(runtime: WorkspaceRuntime) {
    this.runtime = runtime;
  }

  /** The runtime is closed before its agent and its services end. */
  private get mayBegin(): boolean {
    return !this.isOver && !this.isHeld && this.runtime.generationGuard.isOpen;
  }

  /** Called again, it changes nothing. */
  start(): void {
    if (this.removeJumpListener || this.isOver) return;
    this.removeJumpListener = onTimeJump(() => this.look());
    void this.watchFile().then(() => this.look());
  }

  /** Nothing begins while it isn't decided whether the workspace stays. */
  hold(isHeld: boolean): void {
    this.isHeld = isHeld;
    if (isHeld) clearTimeout(this.timer);
    else this.look();
  }

  async stop(): Promise<void> {
    this.isOver = true;
    clearTimeout(this.timer);
    clearTimeout(this.fileTimer);
    this.watcher?.close();
    this.removeJumpListener?.();
    await this.looking;
    if (this.lockTimer) await this.releaseLock();
  }

  /** Reads the tasks anew, does what is due, and waits for the next one. */
  look(): void {
    if (!this.mayBegin) return;
    this.wantsAnotherLook = this.looking !== undefined;
    this.looking ??= this.work().finally(() => {
      this.looking = undefined;
      if (this.wantsAnotherLook) this.look();
    });
  }

  private async work(): Promise<void> {
    clearTimeout(this.timer);
    const { workspaceCwd } = this.runtime;
    let tasks: DurableCronTask[];
    try {
      tasks = (await readCronTasks(workspaceCwd)).filter(isActiveTask);
      this.lastTrouble = undefined;
    } catch (error) {
      // When somebody has mended the file, it is read again.
      this.tell(getErrorMessage(error));
      return;
    }
    const outcomes = await allSettledWithLimit(tasks, AT_ONCE, task => this.attend(task));
    const times = outcomes.map(each =>
      each.status === 'fulfilled' ? each.value : this.noteTrouble(each.reason),
    );
    const next = Math.min(...times);
    if (!this.mayBegin || next === Number.POSITIVE_INFINITY) return;
    const delay = Math.min(MAX_DELAY_MS, Math.max(MIN_DELAY_MS, next - Date.now()));
    this.timer = setTimeout(() => this.look(), delay).unref();
  }

  /** Gives when the task wants to be looked at again. */
  private async attend(task: DurableCronTask): Promise<number> {
    const now = Date.now();
    const step = decideStep(task, now, this.runtime.bridge.hasSession);
    if (step.kind === 'wait') return step.until;
    if (!this.mayBegin) return Number.POSITIVE_INFINITY;
    if (step.kind === 'run') return this.run(task, now);
    return this.openSession(task, now);
  }

  /** The agent fires the task in it, and the session is closed by the usual rules. */
  private async openSession(task: DurableCronTask, now: number): Promise<number> {
    const { id, sessionId = '' } = task;
    const dueAt = nextDurableFireMs(task);
    try {
      await this.runtime.bridge.restoreSession('resume', { sessionId });
      this.failedAt.delete(id);
    } catch (error) {
      if (!this.mayBegin) return Number.POSITIVE_INFINITY;
      // It may be open in a terminal, which fires the task itself.
      logger.warn(`Session ${sessionId} of task ${id} was not opened: ${getErrorMessage(error)}`);
      if (this.failedAt.get(id) === dueAt && now >= dueAt) {
        this.failedAt.delete(id);
        const claimed = await claimRun(this.runtime, id, { now });
        if (claimed) await noteFailed(this.runtime, claimed);
        return now;
      }
      this.failedAt.set(id, dueAt);
    }
    return Math.max(now, dueAt) + RETRY_MS;
  }

  private async run(task: DurableCronTask, now: number): Promise<number> {
    const { runtime } = this;
    const isBusy = isRunning(runtime, task);
    if (isBusy && !task.recurring) return now + RETRY_MS;
    const isOfTerminals = task.sessionMode !== 'per_run';
    // A terminal that has the project open fires those itself.
    if (isOfTerminals && !(await this.takeLock())) return now + LOCKED_RETRY_MS;
    const wasLate = isLate(nextDurableFireMs(task), now);
    const kind = isBusy ? 'skipped' : wasLate ? 'catch-up' : undefined;
    let claimed: ClaimedRun | undefined;
    try {
      claimed = await claimRun(runtime, task.id, { now, ...(kind && { kind }) });
    } finally {
      if (isOfTerminals) this.releaseLockSoon();
    }
    if (claimed && !isBusy) await this.begin(claimed, wasLate && !task.recurring);
    // The list has changed, and has the next time.
    return now;
  }

  private async begin(claimed: ClaimedRun, isMissed: boolean): Promise<void> {
    this.startingCount++;
    try {
      await holdTask(this.runtime, claimed.task.id, async () => {
        const sessionId = await startRun(this.runtime, claimed, { isMissed });
        await noteBegun(this.runtime, claimed, sessionId);
      });
    } catch (error) {
      // The daemon ends, or the workspace is started anew: then the task comes, late.
      if (!this.mayBegin) return await giveBackRun(this.runtime, claimed);
      logger.warn(`Task ${claimed.task.id} did not begin: ${getErrorMessage(error)}`);
      await noteFailed(this.runtime, claimed);
    } finally {
      this.startingCount--;
    }
  }

  private async takeLock(): Promise<boolean> {
    clearTimeout(this.lockTimer);
    await this.releasing;
    return takeLock(this.runtime.workspaceCwd, LOCK_OWNER, this.lockId);
  }

  /** A terminal that has just been opened must have read the list before it fires anything. */
  private releaseLockSoon(): void {
    clearTimeout(this.lockTimer);
    this.lockTimer = setTimeout(() => void this.releaseLock(), LOCK_MS).unref();
  }

  private releaseLock(): Promise<void> {
    clearTimeout(this.lockTimer);
    this.releasing = releaseLock(this.runtime.workspaceCwd, LOCK_OWNER, this.lockId);
    return this.releasing;
  }

  private async watchFile(): Promise<void> {
    const path = getCronTasksPath(this.runtime.workspaceCwd);
    try {
      await mkdir(dirname(path), { recursive: true });
      if (this.isOver) return;
      this.watcher = watch(dirname(path), { persistent: false }, (_event, name) => {
        if (name !== null && name !== basename(path)) return;
        clearTimeout(this.fileTimer);
        this.fileTimer = setTimeout(() => this.look(), SETTLE_MS).unref();
      });
      this.watcher.on('error', error => this.tell(getErrorMessage(error)));
    } catch (error) {
      this.tell(getErrorMessage(error));
    }
  }

  private noteTrouble(error: unknown): number {
    this.tell(getErrorMessage(error));
    return Date.now() + RETRY_MS;
  }

  /** Each trouble once, as long as it lasts. */
  private tell(trouble: string): void {
    if (trouble === this.lastTrouble) return;
    this.lastTrouble = trouble;
    writeStderrLineSafe(`tarn serve: the schedules of ${this.runtime.workspaceCwd}: ${trouble}`);
  }
}

const AT_ONCE = 4;
const RETRY_MS = 15_000;
const LOCKED_RETRY_MS = 5_000;
const SETTLE_MS = 300;
const MIN_DELAY_MS = 50;
/** Timers can't wait longer than 24 days. */
const MAX_DELAY_MS = 24 * 60 * 60_000;
const LOCK_OWNER = 'daemon';
const LOCK_MS = 1_000;
const logger = createDebugLogger('CRON');
