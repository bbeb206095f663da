/*
 * Decides which channels run in which workspace, and turns each change into a reconcile of the
 * worker group. Changes of the selection, switches and reloads wait in one queue; apply then
 * prepares, reserves the channels, reconciles, and records the groups as committed only on
 * success. Shutdown and the drain of a workspace go past the queue straight to the group, so
 * queued work asks again after its waits whether the manager is still open. Messages and webhook
 * tasks go through the group to the worker that owns the channel, and their failures come back as
 * errors with a code.
 */
import type { ChannelWebhookTask } from '@tarn-code/channel-base/webhooks/webhookPrompt';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WorkerDelivery, WorkerRequest } from '../../../channels/worker/workerMessages.ts';
import {
  type ChannelControlCode,
  ChannelDeliveryError,
  ChannelWebhookEnqueueError,
  ChannelWorkerControlError,
} from '../channelErrors.ts';
import type { ChannelSelection, TargetGroup } from '../channelSelection.ts';
import {
  ChannelWorkerReconcileError,
  type GroupSnapshot,
  type ReconcileOptions,
  WorkerGroup,
} from './workerGroup.ts';
import { WorkerRequestError } from './workerRequests.ts';
import type { WorkerSupervisor } from './workerSupervisor.ts';

/**
 * Anything but 'idle' means that a change is under way. 'starting' also covers a new selection
 * that ends some workers, and 'rolling_back' follows when a step of the reconcile has failed.
 */
export type ManagerTransition = 'idle' | 'starting' | 'reconciling' | 'rolling_back' | 'stopping';

export interface ManagerOptions {
  createSupervisor: (target: TargetGroup) => WorkerSupervisor;
  /** `isReload`: names that have left the settings since are left out. */
  resolveGroups: (selection: ChannelSelection, isReload: boolean) => Promise<TargetGroup[]>;
  /** Before the first worker starts. */
  prepare: () => Promise<void>;
  /** No other service of this user may run channels at the same time. */
  reserve: (groups: readonly TargetGroup[]) => void;
  release: () => void;
}

export interface ChannelOwner {
  name: string;
  workspaceCwd: string;
}

export interface ManagerState {
  enabled: boolean;
  state: 'disabled' | 'enabled';
  transition: ManagerTransition;
  selection: ChannelSelection | undefined;
  workers: GroupSnapshot[];
}

/** All changes of what runs pass here, one after the other. */
export class ChannelWorkerManager {
  private readonly options: ManagerOptions;
  private readonly group: WorkerGroup;
  private selection: ChannelSelection | undefined;
  /**
   * What the last successful apply asked for. A failed one leaves it as it was, and a draining
   * workspace stays in it until it is forgotten.
   */
  private committed: readonly TargetGroup[] = [];
  /** What was switched on or off since the selection was made. */
  private switches: ReadonlyArray<ChannelOwner & { isOn: boolean }> = [];
  private transition: ManagerTransition = 'idle';
  private isDraining = false;
  /**
   * True between a successful reserve and the release, so that several ways to the end release
   * only once.
   */
  private isReserved = false;
  private queue: Promise<unknown> = Promise.resolve();

  constructor(options: ManagerOptions) {
    this.options = options;
    this.group = new WorkerGroup(options.createSupervisor);
  }

  get state(): ManagerState {
    // Tells what is wanted, not what lives: a worker that has crashed shows in its snapshot, while
    // this stays true.
    const enabled = this.committed.length > 0;
    return {
      enabled,
      state: enabled ? 'enabled' : 'disabled',
      transition: this.transition,
      selection: this.selection,
      workers: this.group.snapshots(),
    };
  }

  setSelection(selection: ChannelSelection): Promise<void> {
    return this.enqueue(async () => {
      const groups = await this.options.resolveGroups(selection, false);
      await this.apply(groups, 'starting');
      // Kept only after apply has succeeded, so a failed change leaves the old selection for later
      // reloads. The switches were made against the old selection and go with it.
      Object.assign(this, { selection, switches: [] });
    });
  }

  /** Stops all, and lets another service have the channels. */
  disable(): Promise<void> {
    return this.enqueue(async () => {
      await this.apply([], 'stopping');
      Object.assign(this, { selection: undefined, switches: [] });
    });
  }

  isEnabled({ name, workspaceCwd }: ChannelOwner): boolean {
    return this.committed.some(
      group => group.workspaceCwd === workspaceCwd && group.channels.includes(name),
    );
  }

  /** All names are channels of the workspace. */
  setChannelsEnabled(workspaceCwd: string, names: readonly string[], isOn: boolean): Promise<void> {
    return this.enqueue(async () => {
      // Names that already are as wanted drop out. With [a] running and a and b switched on, only
      // b is left and the workspace gets [a, b]; if nothing is left, no worker is touched.
      const changed = names
        .map(name => ({ name, workspaceCwd, isOn }))
        .filter(owner => this.isEnabled(owner) !== isOn);
      if (changed.length === 0) return;
      // An earlier switch of the same channel gives way to the new one, so the list holds the
      // latest for each channel.
      const others = this.switches.filter(each => !changed.some(owner => isSame(each, owner)));
      await this.apply(applySwitches(this.committed, changed), isOn ? 'starting' : 'stopping');
      this.switches = [...others, ...changed];
    });
  }

  /** The workers read their settings anew. With a workspace, only that one's does. */
  reload(workspaceCwd?: string): Promise<void> {
    return this.enqueue(async () => {
      if (this.committed.length === 0) {
        throw new ChannelWorkerControlError(
          'channel_worker_not_enabled',
          'This daemon has no channel worker to reload.',
        );
      }
      const groups = await this.resolveCommitted();
      // Forced, because a worker with unchanged channels would otherwise be kept and would not
      // read its settings.
      if (workspaceCwd === undefined) return this.apply(groups, 'reconciling', () => true);
      // All others stay as they are.
      const others = this.committed.filter(group => group.workspaceCwd !== workspaceCwd);
      const own = groups.filter(group => group.workspaceCwd === workspaceCwd);
      // If the workspace has no channels left in the settings, own is empty and its worker just
      // ends.
      await this.apply([...others, ...own], 'reconciling', cwd => cwd === workspaceCwd);
    });
  }

  /** A workspace has come, perhaps while the first workers are starting. */
  refreshWorkspaces(): Promise<void> {
    return this.enqueue(async () => {
      // Asks for a selection or a switch rather than for committed groups: a selection may have
      // found no channels so far and find some in the new workspace. Nothing is forced, so workers
      // with the same channels run on.
      const isInUse = this.selection !== undefined || this.switches.length > 0;
      if (isInUse) await this.apply(await this.resolveCommitted(), 'reconciling');
    });
  }

  async shutdown(): Promise<void> {
    if (this.isDraining) return;
    // Set before the group stops, without waiting for the queue. Queued changes then fail in
    // assertOpen, and a second call returns at once.
    this.isDraining = true;
    this.transition = 'stopping';
    try {
      await this.group.stop();
    } catch (error) {
      throw toControlError('channel_worker_stop_failed', error);
    } finally {
      this.committed = [];
      this.transition = 'idle';
      // Also after a failed stop, so that the channels don't stay reserved.
      this.release();
    }
  }

  killAllSync(): void {
    this.isDraining = true;
    this.group.killAllSync();
    this.release();
  }

  /**
   * Does not wait in the queue, so it can also end a worker that is just starting. The committed
   * groups stay as they are, in case the drain is cancelled.
   */
  beginWorkspaceDrain(workspaceCwd: string): Promise<void> {
    return this.group.removeWorkspace(workspaceCwd);
  }

  cancelWorkspaceDrain(workspaceCwd: string): Promise<void> {
    return this.group.restoreWorkspace(workspaceCwd);
  }

  forgetWorkspace(workspaceCwd: string): void {
    this.group.forgetWorkspace(workspaceCwd);
    this.committed = this.committed.filter(group => group.workspaceCwd !== workspaceCwd);
    // With its last workspace gone the manager has no channels to reserve.
    if (this.committed.length === 0) this.release();
  }

  workspaceActivity(workspaceCwd: string): number {
    return this.group.workspaceActivity(workspaceCwd);
  }

  async deliverChannelMessage(delivery: WorkerDelivery, workspaceCwd?: string): Promise<void> {
    const { channelName } = delivery.target;
    try {
      await this.ask(channelName, { type: 'channel_delivery', delivery }, workspaceCwd);
    } catch (error) {
      const { reason, code, message } = toRequestError(error);
      // A code that came with the error goes before the one that is derived from its reason.
      throw new ChannelDeliveryError(code ?? DELIVERY_CODES[reason], message);
    }
  }

  /** Completes when the worker has taken it. */
  async enqueueWebhookTask(task: ChannelWebhookTask, workspaceCwd?: string): Promise<void> {
    try {
      await this.ask(task.channelName, { type: 'channel_webhook_task', task }, workspaceCwd);
    } catch (error) {
      const { reason, code, message } = toRequestError(error);
      throw new ChannelWebhookEnqueueError(code ?? WEBHOOK_CODES[reason], message);
    }
  }

  /** What the agent says to the tools for loops of a chat. */
  askLoopTools(workspaceCwd: string, sessionId: string, payload: object): Promise<unknown> {
    const type = 'channel_loop_mcp_message';
    return this.group.askWorkspace(workspaceCwd, { type, sessionId, payload });
  }

  private async ask(channelName: string, request: WorkerRequest, workspaceCwd?: string) {
    // The first workers may be starting: the daemon answers earlier.
    if (this.committed.length === 0) await this.queue;
    // Asked after the wait, since a shutdown may have begun in the meantime.
    if (this.isDraining) throw new WorkerRequestError('unavailable', 'Daemon is shutting down.');
    if (this.committed.length === 0) {
      throw new WorkerRequestError('unavailable', 'Channel worker is not running.');
    }
    return this.group.ask(channelName, request, workspaceCwd);
  }

  private async resolveCommitted(): Promise<TargetGroup[]> {
    const { selection, switches } = this;
    // Without a selection the switches alone make up the groups, starting from none.
    const groups = selection ? await this.options.resolveGroups(selection, true) : [];
    return applySwitches(groups, switches);
  }

  private async apply(
    groups: readonly TargetGroup[],
    transition: ManagerTransition,
    isForced?: ReconcileOptions['isForced'],
  ): Promise<void> {
    this.assertOpen();
    if (groups.length > 0) {
      await this.options.prepare();
      // A shutdown may have come during prepare; nothing may be reserved or started after it.
      this.assertOpen();
      this.options.reserve(groups);
      this.isReserved = true;
    }
    this.transition = transition;
    const onRollingBack = () => {
      this.transition = 'rolling_back';
    };
    try {
      await this.group.reconcile(groups, {
        onRollingBack,
        ...(isForced && { isForced }),
      });
      // Must come before the finally block, which goes by committed to choose what stays reserved.
      this.committed = groups;
    } catch (error) {
      throw toControlError('channel_worker_start_failed', error);
    } finally {
      this.transition = 'idle';
      // Brings the reservation in line with what is committed. After a failure that is the earlier
      // set, not the one reserved above; if it is empty, the reservation ends.
      if (this.committed.length === 0) this.release();
      else this.options.reserve(this.committed);
    }
  }

  private release(): void {
    if (!this.isReserved) return;
    this.isReserved = false;
    this.options.release();
  }

  private enqueue<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.queue.then(() => {
      // Asked when its turn comes, not when it is queued, because the work before it may take
      // long.
      this.assertOpen();
      return work();
    });
    // A failure reaches its caller only; the next in the queue still gets its turn.
    this.queue = result.catch(() => {});
    return result;
  }

  private assertOpen(): void {
    if (!this.isDraining) return;
    throw new ChannelWorkerControlError('channel_worker_unavailable', 'Daemon is shutting down.');
  }
}

/**
 * Lays the switches over the groups in their order. From /w [a, b], with b off and c on, comes /w
 * [a, c]; with a and b both off, /w drops out and its worker ends. A switch to on also makes a
 * group for a workspace that had none.
 */
function applySwitches(
  groups: readonly TargetGroup[],
  switches: ReadonlyArray<ChannelOwner & { isOn: boolean }>,
): TargetGroup[] {
  const chosen = new Map(groups.map(group => [group.workspaceCwd, [...group.channels]]));
  for (const { name, workspaceCwd, isOn } of switches) {
    // Taken out first in either case, so that a channel switched on twice does not stand there
    // twice.
    const others = (chosen.get(workspaceCwd) ?? []).filter(each => each !== name);
    chosen.set(workspaceCwd, isOn ? [...others, name] : others);
  }
  return [...chosen].flatMap(([workspaceCwd, channels]) =>
    channels.length > 0 ? [{ workspaceCwd, channels }] : [],
  );
}

function isSame(one: ChannelOwner, other: ChannelOwner): boolean {
  return one.name === other.name && one.workspaceCwd === other.workspaceCwd;
}

/**
 * An error that already has a control code keeps it. Of a failed reconcile, the result of the
 * rollback and the failures by workspace are handed on; any other error gets the given code and
 * its own text.
 */
function toControlError(code: ChannelControlCode, error: unknown): ChannelWorkerControlError {
  if (error instanceof ChannelWorkerControlError) return error;
  if (!(error instanceof ChannelWorkerReconcileError)) {
    return new ChannelWorkerControlError(code, getErrorMessage(error), { cause: error });
  }
  const { rolledBack, rollbackError, startupFailures, message } = error;
  return new ChannelWorkerControlError(code, message, {
    rolledBack,
    ...(rollbackError !== undefined && { rollbackError }),
    ...(startupFailures.length > 0 && { startupFailures }),
    cause: error,
  });
}

/**
 * Anything that is not a WorkerRequestError counts as refused, so a plain Error in a delivery ends
 * as 'channel_delivery_failed'.
 */
function toRequestError(error: unknown): WorkerRequestError {
  return error instanceof WorkerRequestError
    ? error
    : new WorkerRequestError('refused', getErrorMessage(error));
}

/**
 * For failures without a code of their own. An unavailable worker has the same code here as for
 * webhooks.
 */
const DELIVERY_CODES = {
  refused: 'channel_delivery_failed',
  timeout: 'channel_delivery_timeout',
  'queue-full': 'channel_delivery_queue_full',
  unavailable: 'channel_worker_unavailable',
} as const;

const WEBHOOK_CODES = {
  refused: 'channel_webhook_enqueue_failed',
  timeout: 'channel_webhook_enqueue_timeout',
  'queue-full': 'channel_webhook_queue_full',
  unavailable: 'channel_worker_unavailable',
} as const;
