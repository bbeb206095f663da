/*
 * Keeps one supervisor for each workspace and moves the set of them from what runs to what is
 * wanted. A reconcile waits for the one before it, lets planReconcile find the difference, ends
 * old workers, begins new ones, and goes back to the earlier set when a step fails. Removal and
 * stop don't wait in that line: they take entries out of the shared map at once, and a start that
 * is under way finds out afterwards that its entry has gone. Requests look up their supervisor in
 * the same map, so a worker gets no new ones once its end has begun.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WorkerRequest } from '../../../channels/worker/workerMessages.ts';
import type { WorkspaceStartupFailure } from '../channelErrors.ts';
import type { TargetGroup } from '../channelSelection.ts';
import { planReconcile } from './workerReconcile.ts';
import { WorkerRequestError } from './workerRequests.ts';
import {
  ChannelWorkerStartupError,
  type WorkerSnapshot,
  type WorkerSupervisor,
} from './workerSupervisor.ts';

export type GroupSnapshot = WorkerSnapshot & { workspaceCwd: string };

export interface ReconcileOptions {
  /** Workers that run what they should, and are to read their settings anew. */
  isForced?: (workspaceCwd: string) => boolean;
  onRollingBack?: () => void;
}

/** The wanted workers could not be started. */
export class ChannelWorkerReconcileError extends Error {
  override readonly name = 'ChannelWorkerReconcileError';
  /** The workers of before run again. */
  readonly rolledBack: boolean;
  /**
   * Undefined when the rollback went through; rolledBack is derived from just that.
   */
  readonly rollbackError: string | undefined;
  /**
   * Empty when the failure was not one that a worker reported at its start, such as an old worker
   * that could not be ended.
   */
  readonly startupFailures: readonly WorkspaceStartupFailure[];

  constructor(
    cause: unknown,
    startupFailures: readonly WorkspaceStartupFailure[],
    rollbackError?: string,
  ) {
    super(getErrorMessage(cause), { cause });
    this.rolledBack = rollbackError === undefined;
    this.rollbackError = rollbackError;
    this.startupFailures = startupFailures;
  }
}

interface GroupEntry {
  target: TargetGroup;
  supervisor: WorkerSupervisor;
}

/** One worker for each workspace that has chats. */
export class WorkerGroup {
  private readonly createSupervisor: (target: TargetGroup) => WorkerSupervisor;
  private readonly entries = new Map<string, GroupEntry>();
  /** Workspaces that are being removed. Their channels are known for the case that they stay. */
  private readonly draining = new Map<string, TargetGroup | undefined>();
  /**
   * A second removal gets the promise of the first, and a restore waits for it.
   */
  private readonly removals = new Map<string, Promise<void>>();
  private reconciling: Promise<void> = Promise.resolve();
  private isStopped = false;

  constructor(createSupervisor: (target: TargetGroup) => WorkerSupervisor) {
    this.createSupervisor = createSupervisor;
  }

  /** Two bots with one token would each get half of the messages, so the old worker ends before the new one begins. */
  reconcile(wanted: readonly TargetGroup[], options: ReconcileOptions = {}): Promise<void> {
    const work = this.reconciling.then(() => this.run(wanted, options));
    // The line goes on after a failure: the caller gets the rejection through work, while the next
    // reconcile only waits until this one is over.
    this.reconciling = work.catch(() => {});
    return work;
  }

  snapshots(): GroupSnapshot[] {
    return [...this.entries].map(([workspaceCwd, { supervisor }]) => ({
      ...supervisor.snapshot(),
      workspaceCwd,
    }));
  }

  workspaceActivity(workspaceCwd: string): number {
    const snapshot = this.entries.get(workspaceCwd)?.supervisor.snapshot();
    if (!snapshot) return 0;
    const { state, nextRestartAt } = snapshot;
    // A worker with a restart ahead counts as busy, even if no process runs at the moment.
    const isBusy = state === 'starting' || state === 'running' || nextRestartAt !== undefined;
    return isBusy ? 1 : 0;
  }

  /** Its worker is gone when this completes, in order or by force. */
  removeWorkspace(workspaceCwd: string): Promise<void> {
    const running = this.removals.get(workspaceCwd);
    if (running) return running;
    // The target is read before end runs, since end takes the entry out at once. A workspace
    // without a worker is noted too, as undefined, so that no reconcile starts one there.
    this.draining.set(workspaceCwd, this.entries.get(workspaceCwd)?.target);
    const removal = this.end(workspaceCwd).finally(() => this.removals.delete(workspaceCwd));
    this.removals.set(workspaceCwd, removal);
    return removal;
  }

  async restoreWorkspace(workspaceCwd: string): Promise<void> {
    // The old worker must have ended before another with the same channels begins. A removal that
    // failed does not stand in the way.
    await this.removals.get(workspaceCwd)?.catch(() => {});
    const target = this.draining.get(workspaceCwd);
    this.draining.delete(workspaceCwd);
    if (target && !this.entries.has(workspaceCwd)) await this.begin(target);
  }

  /** It won't come back. */
  forgetWorkspace(workspaceCwd: string): void {
    this.draining.delete(workspaceCwd);
  }

  /** The worker that has the channel does what is asked. */
  async ask(channelName: string, request: WorkerRequest, workspaceCwd?: string): Promise<unknown> {
    const isOwner = ({ target }: GroupEntry) =>
      target.channels.includes(channelName) &&
      (workspaceCwd === undefined || target.workspaceCwd === workspaceCwd);
    const owners = [...this.entries.values()].filter(isOwner);
    const draining = [...this.draining.values()].find(target =>
      target?.channels.includes(channelName),
    );
    const [owner] = owners;
    if (draining && (!owner || owner.target === draining)) {
      throw new WorkerRequestError(
        'unavailable',
        `Channel worker for channel "${channelName}" is unavailable while its workspace is draining.`,
      );
    }
    // Without a given workspace, two of them may each have a channel of this name. Nothing tells
    // which is meant, so neither is asked.
    if (!owner || owners.length > 1) {
      throw new WorkerRequestError(
        'unavailable',
        workspaceCwd === undefined
          ? `No channel worker owns channel "${channelName}".`
          : `No channel worker for the selected workspace owns channel "${channelName}".`,
      );
    }
    return owner.supervisor.ask(request);
  }

  /** The worker in whose workspace something happens. */
  askWorkspace(workspaceCwd: string, request: WorkerRequest): Promise<unknown> {
    const entry = this.entries.get(workspaceCwd);
    if (entry) return entry.supervisor.ask(request);
    return Promise.reject(new WorkerRequestError('unavailable', 'Channel worker is not running.'));
  }

  /** For good. */
  async stop(): Promise<void> {
    // Set before anything ends: a reconcile that is between two steps, or is rolling back, then
    // fails in begin and starts no further worker.
    this.isStopped = true;
    // One worker that fails to stop must not cut short the wait for the others; the first failure
    // is thrown at the end.
    const ended = await Promise.allSettled([...this.entries.keys()].map(cwd => this.end(cwd)));
    await this.reconciling;
    const failure = ended.find(result => result.status === 'rejected');
    if (failure) throw failure.reason;
  }

  killAllSync(): void {
    for (const { supervisor } of this.entries.values()) supervisor.killAllSync();
  }

  private async run(
    wanted: readonly TargetGroup[],
    { isForced, onRollingBack }: ReconcileOptions,
  ): Promise<void> {
    const before = [...this.entries.values()].map(({ target }) => target);
    const running = new Map(before.map(target => [target.workspaceCwd, target.channels]));
    const open = wanted.filter(({ workspaceCwd }) => !this.draining.has(workspaceCwd));
    // With /a [x] and /b [y] running and /a [x] and /c [z] wanted, this stops /b and starts /c. If
    // /c fails, the rollback ends /c and begins /b again, and /a runs on all the time.
    const { stop, start } = planReconcile(running, open, isForced);
    try {
      await this.endAll(stop);
      for (const target of start) await this.begin(target);
    } catch (error) {
      onRollingBack?.();
      const failures = describeStartupFailures(error);
      // rollBack resolves to undefined and a failure of it becomes a text, so the text alone tells
      // whether the earlier workers are back.
      const rollbackError = await this.rollBack(before, start).catch(getErrorMessage);
      throw new ChannelWorkerReconcileError(error, failures, rollbackError ?? undefined);
    }
  }

  private async rollBack(
    before: readonly TargetGroup[],
    begun: readonly TargetGroup[],
  ): Promise<undefined> {
    // Some of these may never have begun; end does nothing for them.
    await this.endAll(begun.map(({ workspaceCwd }) => workspaceCwd));
    for (const target of before) {
      const isOpen = !this.draining.has(target.workspaceCwd);
      // Workers that were never stopped still have their entry. Those whose workspace is draining
      // by now stay down.
      if (isOpen && !this.entries.has(target.workspaceCwd)) await this.begin(target);
    }
    return undefined;
  }

  private async begin(target: TargetGroup): Promise<void> {
    if (this.isStopped) throw new Error('Channel worker group stopped during startup.');
    const { workspaceCwd } = target;
    const entry = { target, supervisor: this.createSupervisor(target) };
    // Entered before the start completes, so that a removal or a stop in the meantime finds this
    // worker and can end it.
    this.entries.set(workspaceCwd, entry);
    try {
      await entry.supervisor.start();
    } catch (error) {
      // If the entry is no longer this one, whoever took it out is ending the worker. An error
      // from ending it here is dropped, so that the caller learns why the start failed.
      if (this.entries.get(workspaceCwd) === entry) await this.end(workspaceCwd).catch(() => {});
      throw new WorkspaceStartError(workspaceCwd, error);
    }
    // A start can succeed although its workspace was removed while it ran. That must not pass for
    // a running worker.
    if (this.entries.get(workspaceCwd) === entry) return;
    throw new Error('Workspace drained during channel worker startup.');
  }

  private async endAll(workspaces: readonly string[]): Promise<void> {
    await Promise.all(workspaces.map(cwd => this.end(cwd)));
  }

  private async end(workspaceCwd: string): Promise<void> {
    const entry = this.entries.get(workspaceCwd);
    if (!entry) return;
    // Taken out before the wait, so that a second call finds nothing to stop and no request
    // reaches a worker that is ending.
    this.entries.delete(workspaceCwd);
    try {
      await entry.supervisor.stop();
    } catch (error) {
      entry.supervisor.killAllSync();
      throw error;
    }
  }
}

/**
 * Adds to each reported failure the workspace it belongs to, which the caller needs when several
 * are started in one reconcile.
 */
class WorkspaceStartError extends Error {
  override readonly name = 'WorkspaceStartError';
  readonly failures: readonly WorkspaceStartupFailure[];

  constructor(workspaceCwd: string, cause: unknown) {
    super(getErrorMessage(cause), { cause });
    const failures = cause instanceof ChannelWorkerStartupError ? cause.startupFailures : [];
    this.failures = failures.map(failure => ({ ...failure, workspaceCwd }));
  }
}

function describeStartupFailures(error: unknown): readonly WorkspaceStartupFailure[] {
  return error instanceof WorkspaceStartError ? error.failures : [];
}
