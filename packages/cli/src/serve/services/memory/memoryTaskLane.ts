/** Work on the memories of a workspace that needs no conversation: one task after the other. */
import { randomUUID } from 'node:crypto';
import type { AcpSessionBridge } from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import type {
  DreamResult,
  ForgetResult,
  RememberResult,
} from '@tarn-code/acp-bridge/bridge/workspace/workspaceMemory';
import { ServeError, WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { hostedService } from '../hostedService.ts';
import {
  getMemoryFailureCode,
  publicErrorMessage,
  workspaceMemoryFailureDiagnostics,
} from './memoryFailureText.ts';

export type MemoryTaskKind = 'remember' | 'forget' | 'dream';
export type MemoryScope = 'project' | 'user';

/**
 * The record is changed in place while the task goes from queued to running to completed or
 * failed. Its `updatedAt` also decides when an ended task is forgotten.
 */
interface MemoryTask {
  taskId: string;
  kind: MemoryTaskKind;
  status: 'queued' | 'running' | 'completed' | 'failed';
  createdAt: string;
  updatedAt: string;
  error?: { code: string; message: string; details?: string };
  originatorClientId?: string | undefined;
  contextMode?: string;
  scope?: MemoryScope | undefined;
  result?: RememberResult | ForgetResult | DreamResult;
}

/** What clients see of it. */
export type PublicMemoryTask = Omit<MemoryTask, 'kind' | 'originatorClientId'>;

export interface MemoryTaskRequest {
  originatorClientId?: string | undefined;
  /** Asked before the agent is. Throws when the workspace was restarted or removed. */
  assertOpen: () => void;
}

/**
 * Each `enqueue…` method returns a snapshot at once and leaves the work to a chain of promises.
 * `enqueue` checks the capacity and records the outcome, `queue` stores the task and appends it to
 * the chain, and clients ask `get` how it went.
 */
export class WorkspaceRememberTaskLane {
  private readonly bridge: AcpSessionBridge;
  private readonly workspaceCwd: string;
  /**
   * Kept in the order of arrival, which `evictTerminalTasks` relies on to drop the oldest first.
   */
  private readonly tasks = new Map<string, MemoryTask>();
  /**
   * Ends when the last queued task has ended. It never rejects, or all later tasks would be
   * skipped.
   */
  private tail: Promise<void> = Promise.resolve();
  /**
   * Can be taken back by `cancelDrain`, whereas `isDisposed` is final.
   */
  private isDraining = false;
  private isDisposed = false;

  constructor({ bridge, workspaceCwd }: Pick<WorkspaceRuntime, 'bridge' | 'workspaceCwd'>) {
    this.bridge = bridge;
    this.workspaceCwd = workspaceCwd;
  }

  enqueueRemember(
    request: MemoryTaskRequest & {
      content: string;
      contextMode: string;
      scope?: MemoryScope | undefined;
    },
  ): PublicMemoryTask {
    const { content, contextMode, scope } = request;
    return this.enqueue('remember', request, { contextMode, scope }, async () => {
      const wish = { content, contextMode, ...(scope && { scope }) };
      const result = await this.bridge.runWorkspaceMemoryRemember(wish);
      return { result, touchedScopes: result.touchedScopes };
    });
  }

  enqueueForget(
    request: MemoryTaskRequest & { query: string; scope?: MemoryScope | undefined },
  ): PublicMemoryTask {
    const { query, scope } = request;
    return this.enqueue('forget', request, { scope }, async () => {
      const result = await this.bridge.runWorkspaceMemoryForget({ query, ...(scope && { scope }) });
      return { result, touchedScopes: result.touchedScopes };
    });
  }

  enqueueDream(request: MemoryTaskRequest): PublicMemoryTask {
    return this.enqueue('dream', request, {}, async () => {
      const result = await this.bridge.runWorkspaceMemoryDream();
      // A dream names no scopes, so any change counts for both. With no topics but 2 deduped
      // entries, `project` and `user` are reported; with neither, no event is sent.
      const hasChanged = result.touchedTopics.length > 0 || result.dedupedEntries > 0;
      return { result, touchedScopes: hasChanged ? (['project', 'user'] as const) : [] };
    });
  }

  private enqueue(
    kind: MemoryTaskKind,
    { originatorClientId, assertOpen }: MemoryTaskRequest,
    fields: Pick<MemoryTask, 'contextMode' | 'scope'>,
    run: () => Promise<{
      result: NonNullable<MemoryTask['result']>;
      touchedScopes: readonly MemoryScope[];
    }>,
  ): PublicMemoryTask {
    // Comes before the task is made, so a refused request leaves nothing behind. There is no await
    // between this and `queue`, so no other request can take the place meanwhile.
    this.assertCapacity(kind);
    const createdAt = new Date().toISOString();
    const task: MemoryTask = {
      taskId: randomUUID(),
      kind,
      status: 'queued',
      createdAt,
      updatedAt: createdAt,
      originatorClientId,
      ...fields,
    };
    return this.queue(task, async () => {
      try {
        // Asked when the turn of the task comes, not when it is queued, because the wait may be
        // long. If it throws, the task fails and the bridge isn't called.
        assertOpen();
        const { result, touchedScopes } = await run();
        // `dispose` has already failed the task by then. A late result must neither overwrite that
        // nor be announced.
        if (this.isDisposed) return;
        // Done before the event goes out, so a client that asks on hearing it finds the result.
        change(task, { status: 'completed', result });
        this.publishManagedMemoryChanged(touchedScopes, kind, task.taskId, originatorClientId);
      } catch (error) {
        if (!this.isDisposed) failTask(task, error);
      } finally {
        this.failRunningTaskAfterRemoval(task);
      }
    });
  }

  /**
   * The new task is stored as queued, so the eviction that follows can't hit it. The snapshot
   * returned still says queued, as the chain goes on only after this call.
   */
  queue(task: MemoryTask, run: () => Promise<void>): PublicMemoryTask {
    this.tasks.set(task.taskId, task);
    this.evictTerminalTasks(Date.now());
    this.tail = this.tail
      .then(async () => {
        // `dispose` may have failed the task while it waited. It is then passed over.
        if (task.status !== 'queued') return;
        change(task, { status: 'running' });
        await run();
      })
      .catch(error => debugLogger.error('Unhandled task lane error:', error));
    return toPublicTask(task);
  }

  /**
   * The running task counts too. With 4 dreams pending, a fifth or a `forget` is refused while a
   * `remember` still gets in, until there are 16 in all.
   */
  assertCapacity(kind: MemoryTaskKind): void {
    if (this.isDraining || this.isDisposed) throw new WorkspaceDrainingError(this.workspaceCwd);
    const { pending, nonRemember } = this.pendingCounts();
    if (pending < MAX_PENDING && (kind === 'remember' || nonRemember < MAX_NON_REMEMBER_PENDING)) {
      return;
    }
    throw new MemoryTaskQueueFullError(kind);
  }

  pendingCounts(): { pending: number; nonRemember: number } {
    const pending = [...this.tasks.values()].filter(task => !isTerminal(task));
    const nonRemember = pending.filter(({ kind }) => kind !== 'remember').length;
    return { pending: pending.length, nonRemember };
  }

  /** Only for the client that has asked for the task. */
  get(taskId: string, clientId: string | undefined): PublicMemoryTask | undefined {
    const task = this.tasks.get(taskId);
    return task && task.originatorClientId === clientId ? toPublicTask(task) : undefined;
  }

  private publishManagedMemoryChanged(
    touchedScopes: readonly MemoryScope[],
    source: string,
    taskId: string,
    originatorClientId: string | undefined,
  ): void {
    if (touchedScopes.length === 0) return;
    this.bridge.publishWorkspaceEvent({
      type: WORKSPACE_EVENTS.memoryChanged,
      data: { scope: 'managed', source, taskId, touchedScopes: [...touchedScopes] },
      originatorClientId,
    });
  }

  /**
   * Drops ended tasks whose last change is 30 minutes old, then the earliest ended ones until 100
   * tasks are left. Pending tasks stay in any case. It runs only when a task is queued, so without
   * new ones old results remain readable.
   */
  private evictTerminalTasks(now: number): void {
    for (const task of [...this.tasks.values()].filter(isTerminal)) {
      if (Date.parse(task.updatedAt) <= now - TERMINAL_TASK_TTL_MS) this.tasks.delete(task.taskId);
    }
    for (const task of [...this.tasks.values()].filter(isTerminal)) {
      if (this.tasks.size <= MAX_TASKS) return;
      this.tasks.delete(task.taskId);
    }
  }

  /** The workspace may be removed: no new tasks, until it is decided that it stays. */
  beginDrain(): void {
    this.isDraining = true;
  }

  cancelDrain(): void {
    // After `dispose` this stays true, so a late cancel can't open the lane again.
    this.isDraining = this.isDisposed;
  }

  dispose(): void {
    if (this.isDisposed) return;
    // Must be set before the loop, because `failRunningTaskAfterRemoval` does nothing without it.
    // The call of a running agent isn't stopped here; its outcome is just ignored.
    this.isDisposed = true;
    this.isDraining = true;
    const details = 'Workspace runtime was removed before the task started.';
    for (const task of this.tasks.values()) {
      // This makes the task terminal, so the next line leaves it alone and its details keep saying
      // that it never started.
      if (task.status === 'queued') failAsRemoved(task, details);
      this.failRunningTaskAfterRemoval(task);
    }
  }

  private failRunningTaskAfterRemoval(task: MemoryTask): void {
    if (!this.isDisposed || isTerminal(task)) return;
    failAsRemoved(task, 'Workspace runtime was removed while the task was running.');
  }
}

/**
 * All kinds share one code, and only the message tells a full `remember` queue from a full task
 * queue.
 */
export class MemoryTaskQueueFullError extends ServeError {
  override readonly name = 'MemoryTaskQueueFullError';

  constructor(kind: MemoryTaskKind) {
    super(publicErrorMessage('remember_queue_full', kind), {
      status: 429,
      code: 'remember_queue_full',
      retryAfterSeconds: 5,
    });
  }
}

export const memoryLane = hostedService(
  'memory tasks',
  (runtime: WorkspaceRuntime) => new WorkspaceRememberTaskLane(runtime),
  lane => lane.dispose(),
);

/**
 * Changes of status go through here, which keeps `updatedAt` right for the eviction.
 */
function change(task: MemoryTask, fields: Partial<MemoryTask>): void {
  Object.assign(task, fields, { updatedAt: new Date().toISOString() });
}

/**
 * An `agent_timeout` in a dream becomes `dream_timeout` and the message "Workspace memory dream
 * timed out." The stack goes to the log only, the cleaned details also to the client.
 */
function failTask(task: MemoryTask, error: unknown): void {
  const code = getMemoryFailureCode(error, task.kind);
  const { details, debugDetails, stack } = workspaceMemoryFailureDiagnostics(error);
  debugLogger.error(`Memory task ${task.taskId} failed (${code}): ${debugDetails}`, stack ?? '');
  const message = publicErrorMessage(code, task.kind);
  change(task, { status: 'failed', error: { code, message, ...(details && { details }) } });
}

/**
 * This code has no text of its own, so the message is the general "Workspace memory forget
 * failed." for a `forget`, and `details` gives the reason.
 */
function failAsRemoved(task: MemoryTask, details: string): void {
  const code = 'workspace_removed';
  const message = publicErrorMessage(code, task.kind);
  change(task, { status: 'failed', error: { code, message, details } });
}

function isTerminal({ status }: MemoryTask): boolean {
  return status === 'completed' || status === 'failed';
}

/**
 * A deep copy, so later changes of the task don't reach what a caller holds. The two underscored
 * names serve only to leave those fields out.
 */
function toPublicTask({ kind: _kind, originatorClientId: _client, ...task }: MemoryTask) {
  return structuredClone(task);
}

const MAX_PENDING = 16;
/**
 * Leaves at least 12 of the 16 places to `remember` tasks.
 */
const MAX_NON_REMEMBER_PENDING = 4;
const MAX_TASKS = 100;
const TERMINAL_TASK_TTL_MS = 30 * 60_000;
const debugLogger = createDebugLogger('SERVE');
