/** Installs and changes extensions for clients, and has all running sessions follow. */
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import type {
  CommittedChange,
  ExtensionManager,
} from '@tarn-code/core/extensions/extensionManager';
import type { InstallRequest } from '@tarn-code/core/extensions/install/installExtension';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { hostedService } from '../hostedService.ts';
import {
  type CommitWarning,
  type ExtensionOperation,
  ExtensionOperations,
  type ExtensionQuestion,
  type InteractionAnswer,
  sanitizeOperationText,
} from './extensionOperations.ts';
import { OperationQueue } from './operationQueue.ts';

/** What the work of an operation can use. */
export interface OperationContext {
  manager: ExtensionManager;
  /** For what fetches and checks, before anything is changed. */
  prepare: <Result>(task: (signal: AbortSignal) => Promise<Result>) => Promise<Result>;
  /** One at a time, in the whole daemon. */
  commit: <Result extends CommittedChange>(task: () => Promise<Result>) => Promise<Result>;
  /**
   * Rejects when the question times out, is superseded or the daemon ends; a cancelled question is
   * an ordinary answer.
   */
  ask: (question: ExtensionQuestion) => Promise<InteractionAnswer>;
}

export interface OperationRequest {
  kind: string;
  name?: string | undefined;
  runtime: WorkspaceRuntime;
  /** Fails when the workspace was restarted or removed. */
  assertOpen: () => void;
  /** What happened, for clients that show it. Nothing when the sessions have nothing to follow. */
  change?: 'installed' | 'enabled' | 'disabled' | 'uninstalled' | 'refreshed';
  /** All of them, unless the change concerns one workspace. */
  refreshes?: 'all' | 'one';
  /**
   * Holds for each call of prepare by itself, not for the operation as a whole. Without it there
   * is no limit.
   */
  deadlineMs?: number;
  /**
   * What it returns becomes `result` in the record, where clients can read it, and a rejection
   * makes the operation fail.
   */
  run: (context: OperationContext) => Promise<unknown>;
}

/**
 * Carries an operation from its record to the sessions: start makes the record and lets run go on
 * in the background, run hands the request a context, and the request chooses when to prepare, ask
 * and commit. Afterwards the sessions are refreshed and the record gets its final status. Each
 * step reports through `operations`, which is all that clients see of it.
 */
export class ExtensionsController {
  readonly operations = new ExtensionOperations();
  private readonly daemon: ServeDaemon;
  /**
   * Two queues, so that a slow download does not hold back a commit that is ready.
   */
  private readonly preparations = new OperationQueue(MAX_PREPARATIONS);
  private readonly commits = new OperationQueue(1);
  private readonly end = new AbortController();
  /** Operations whose install can be replaced by a newer one, by source. */
  private readonly installs = new Map<string, string>();

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
  }

  /** The answer comes before the work: clients ask for the record until it is done. */
  start(request: OperationRequest): ExtensionOperation {
    const operation = this.operations.create(request.kind, request.name);
    // run puts failures of the work into the record itself; this catches what is thrown while it
    // does so.
    void this.run(operation, request).catch(error =>
      debugLogger.error('An extension operation failed outside of its work:', error),
    );
    // A copy, since the record changes with the work. It may already say 'failed': run goes as far
    // as its first await before start returns, and assertOpen can throw there.
    return structuredClone(operation);
  }

  /** A new install from the same source takes the place of one that waits for an answer. */
  startInstall(source: string, request: OperationRequest): ExtensionOperation {
    const earlier = this.installs.get(source);
    // Has no effect on an earlier install that is finished. One that is still preparing fails when
    // it comes to ask its question.
    if (earlier) this.operations.supersede(earlier);
    const operation = this.start(request);
    this.installs.set(source, operation.operationId);
    return operation;
  }

  async createExtensionManager(
    { workspaceCwd, trusted }: Pick<WorkspaceRuntime, 'workspaceCwd' | 'trusted'>,
    onCommitted?: () => void,
  ): Promise<ExtensionManager> {
    // Imported at the first use, so the daemon starts without loading the extension code.
    const { ExtensionManager: Manager } = await import(
      '@tarn-code/core/extensions/extensionManager'
    );
    const manager = new Manager({
      getWorkspaceDir: () => workspaceCwd,
      isWorkspaceTrusted: trusted,
      onCommitted,
    });
    // Awaited before the manager is handed out, so that no caller works with an unfilled cache.
    await manager.refreshCache();
    return manager;
  }

  private async run({ operationId }: ExtensionOperation, request: OperationRequest): Promise<void> {
    const { runtime, assertOpen } = request;
    const warnings: CommitWarning[] = [];
    // Does nothing until a commit has its turn. The manager is made earlier and calls through an
    // arrow function, so it finds whatever value stands here when the store has committed.
    let leaveCommits = () => {};
    try {
      assertOpen();
      const manager = await this.createExtensionManager(runtime, () => leaveCommits());
      const result = await request.run({
        manager,
        prepare: task => this.prepare(operationId, request, task),
        commit: task =>
          this.commits.run(async leave => {
            // The next one may begin as soon as the store has this one.
            leaveCommits = leave;
            // Checked again, because the workspace may have been closed while the commit waited
            // for its turn.
            assertOpen();
            this.operations.update(operationId, { status: 'running', phase: 'committing' });
            const change = await task();
            // Collected over all commits of the operation: one warning is enough for
            // 'succeeded_with_warnings' at the end.
            warnings.push(...change.warnings.map(it => toCommitWarning(runtime, it)));
            return change;
          }),
        ask: question => this.operations.ask(operationId, question),
      });
      this.operations.update(operationId, { phase: 'refreshing' });
      // Comes after the whole run, so several commits in one operation lead to a single refresh.
      if (request.change) warnings.push(...(await this.refreshSessions(request)));
      this.operations.update(operationId, {
        status: warnings.length > 0 ? 'succeeded_with_warnings' : 'succeeded',
        phase: undefined,
        result,
        ...(warnings.length > 0 && { warnings }),
      });
    } catch (error) {
      debugLogger.warn(`Extension operation ${operationId} failed:`, error);
      // If a timeout or a newer install has already ended the record, this leaves that reason in
      // place.
      this.operations.fail(operationId, error);
    } finally {
      // Removes a mark that no question has used up, as when a superseded install ended without
      // asking.
      this.operations.forget(operationId);
    }
  }

  private async prepare<Result>(
    operationId: string,
    { assertOpen, deadlineMs }: OperationRequest,
    task: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    return await this.preparations.run(async leave => {
      // Time has passed in the queue, so the workspace is checked again before any work begins.
      assertOpen();
      this.operations.update(operationId, { status: 'running', phase: 'preparing' });
      // Somebody who thinks about an answer holds up nobody else.
      const patience = setInterval(() => {
        // Looks twice a second and gives up the place in the queue once a question is open, so the
        // place comes free up to half a second after it.
        if (this.operations.get(operationId).status === 'waiting_for_input') leave();
      }, 500).unref();
      // It runs from here on. Whoever waits for his turn is not late.
      const late = new AbortController();
      // Runs only from the timer, so deadlineMs is set by then: 120,000 reads as 120 seconds.
      const end = () =>
        late.abort(new Error(`It took longer than ${Number(deadlineMs) / 1000} seconds.`));
      const timer = deadlineMs === undefined ? undefined : setTimeout(end, deadlineMs).unref();
      const signal = AbortSignal.any([this.end.signal, late.signal]);
      try {
        // The task gets both signals, the wait around it only the one for lateness. On shutdown it
        // is therefore up to the task to heed its signal, while cancelAll has already closed the
        // record.
        return await waitForAbortable(task(signal), late.signal);
      } finally {
        // Needed after success and failure alike, or the interval would go on asking for the
        // record.
        clearInterval(patience);
        clearTimeout(timer);
      }
    });
  }

  private async refreshSessions(request: OperationRequest): Promise<CommitWarning[]> {
    const { runtime, name, change, refreshes = 'all' } = request;
    const runtimes = refreshes === 'all' ? this.daemon.registry.listAll() : [runtime];
    const warnings: CommitWarning[] = [];
    for (const each of runtimes) {
      const { refreshed, failed } = await each.bridge.refreshExtensionsForAllSessions();
      // The change itself is already committed, so sessions that stay behind are a warning and not
      // a failure.
      if (failed > 0) {
        const error = `${failed} sessions could not follow. They do when they are loaded again.`;
        warnings.push({ workspaceCwd: each.workspaceCwd, error });
      }
      // Sent even when no session was refreshed, so that clients of the workspace learn of the
      // change. A plain refresh carries no status.
      each.bridge.publishWorkspaceEvent({
        type: WORKSPACE_EVENTS.extensionsChanged,
        data: {
          refreshed,
          failed,
          ...(change !== 'refreshed' && { status: change }),
          ...(name !== undefined && { name }),
        },
      });
    }
    return warnings;
  }

  /**
   * Aborts first, so that running preparations hear of it, then rejects open questions and fails
   * each unfinished record. Work that still ends afterwards cannot alter those records.
   */
  dispose(): void {
    this.end.abort(new Error('The daemon is shutting down.'));
    this.operations.cancelAll('The daemon is shutting down.');
  }
}

/** Questions of an install, asked of the client. */
export function createQuestions({
  ask,
}: Pick<OperationContext, 'ask'>): Pick<InstallRequest, 'requestSetting' | 'choosePlugin'> {
  return {
    async requestSetting({ name, description, sensitive }) {
      const answer = await ask({ type: 'setting', name, description, isSensitive: sensitive });
      // A cancelled question gives undefined, and what that means is left to the install.
      return 'value' in answer ? answer.value : undefined;
    },
    async choosePlugin({ plugins }) {
      const choices = plugins.map(({ name, description }) => ({
        name,
        ...(typeof description === 'string' && { description }),
      }));
      const answer = await ask({ type: 'plugin', choices });
      // Only a name that was offered counts. A cancelled question or a foreign name throws, and so
      // ends the install.
      if ('choice' in answer && choices.some(({ name }) => name === answer.choice)) {
        return answer.choice;
      }
      throw new Error('No plug-in of the marketplace was chosen.');
    },
  };
}

export const extensionsController = hostedService(
  'extensions',
  (daemon: ServeDaemon) => new ExtensionsController(daemon),
  controller => controller.dispose(),
);

function toCommitWarning(
  { workspaceCwd }: WorkspaceRuntime,
  { code, error }: CommittedChange['warnings'][number],
): CommitWarning {
  // The text reaches clients, so it is treated like the error of a failed operation: keys hidden,
  // then cut to 500 characters.
  return { workspaceCwd, code, error: sanitizeOperationText(error) };
}

const MAX_PREPARATIONS = 2;
const debugLogger = createDebugLogger('SERVE');
