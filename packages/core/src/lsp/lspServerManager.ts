/*
 * Runs the language servers of a session, with one handle per server name that carries its status,
 * process and connection. Starting all, reconciling, stopping all and restarting after a crash go
 * through one queue, so these steps run one after another. A start launches the server, marks the
 * handle READY and then attaches handlers for its end. An unexpected end queues a restart until
 * the allowed number is used up. Hashes of the configurations tell a reconcile which servers may
 * keep running. A failed launch doesn't reject: it leaves FAILED and an error on the handle.
 */
import type { ChildProcess } from 'node:child_process';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isExitCleanupRunning } from '../runtime/exitCleanup.ts';
import { delayWithAbort, raceStartupAbort } from './abortableWaits.ts';
import { lspServerConfigHash } from './lspConfigLoader.ts';
import { type LspServerHandle, launchServer } from './lspLaunch.ts';
import { type LspServerConfig, LspServerStatus } from './lspTypes.ts';
import { endProcess, explainFailure, hasExited } from './serverProcess.ts';

export interface LspServerManagerOptions {
  getWorkspaceRoot: () => string;
  requireTrustedWorkspace: boolean;
  isTrusted: () => boolean;
  /** Called at each start of a server, before it can say anything. */
  onReady?: (name: string) => void;
}

/** What became of a changed configuration, by the names of the servers. */
export interface LspReconcileResult {
  /**
   * A server whose configuration changed is stopped and started again, so its name stands in
   * `stopped` and also in `started` or `failed`.
   */
  started: string[];
  stopped: string[];
  failed: string[];
}

/** Owns the language servers of a session: their processes, their connections and their restarts. */
export class LspServerManager {
  private readonly options: LspServerManagerOptions;
  /** In the order of the configurations. */
  private serverHandles = new Map<string, LspServerHandle>();
  /**
   * Taken from the configuration each handle was made with. Where an entry is missing, the next
   * `reconcile` replaces the server even if its configuration is the same.
   */
  private readonly serverConfigHashes = new Map<string, string>();
  /** The end of the queue of changes. Never rejects. */
  private reconcileQueue: Promise<unknown> = Promise.resolve();
  /**
   * Set outside the queue, so that steps already waiting in it see the stop when their turn comes.
   */
  private stoppingAll = false;

  constructor(options: LspServerManagerOptions) {
    this.options = options;
  }

  getHandles(): ReadonlyMap<string, LspServerHandle> {
    // This is the live map, but `reconcile` puts a new one in its place. Ask again instead of
    // keeping it.
    return this.serverHandles;
  }

  isStopping(): boolean {
    return this.stoppingAll;
  }

  /** Only for a manager that runs nothing yet; afterwards `reconcile` takes changes over. */
  setServerConfigs(configs: readonly LspServerConfig[]): void {
    this.clearServerHandles();
    for (const config of configs) this.addHandle(config);
    const names = [...this.serverHandles.keys()];
    log.info(`Prepared ${names.length} LSP server config(s): ${names.join(', ')}`);
  }

  /** Touches no process. */
  clearServerHandles(): void {
    const names = [...this.serverHandles.keys()];
    if (names.length > 0) log.info(`Dropping ${names.length} LSP server(s): ${names.join(', ')}`);
    this.serverHandles.clear();
    this.serverConfigHashes.clear();
  }

  /** Starts all that have not been started. */
  async startAll(): Promise<void> {
    await this.enqueue(async () => {
      if (this.stoppingAll) return;
      // Servers that are FAILED stay so here; `reconcile` is what tries them again.
      const starts = [...this.serverHandles].map(([name, handle]) =>
        handle.status === LspServerStatus.NOT_STARTED ? this.startServer(name, handle) : undefined,
      );
      await Promise.all(starts);
    });
  }

  /** Ends, starts and restarts what differs from before. A server that has given up gets a new chance. */
  reconcile(configs: readonly LspServerConfig[], signal: AbortSignal): Promise<LspReconcileResult> {
    return this.enqueue(async () => {
      // The signal counts only until the step begins. After that, the change runs to its end.
      signal.throwIfAborted();
      // Of two configurations with the same name, the later one wins.
      const wanted = new Map(configs.map(config => [config.name, config]));
      const result: LspReconcileResult = { started: [], stopped: [], failed: [] };
      for (const [name, handle] of [...this.serverHandles]) {
        const config = wanted.get(name);
        // A server that is no longer wanted has no `config`, so it counts as different and is
        // stopped.
        const isSame = config && this.serverConfigHashes.get(name) === lspServerConfigHash(config);
        if (isSame && handle.status !== LspServerStatus.FAILED) continue;
        await this.stopServer(name, handle);
        this.serverHandles.delete(name);
        this.serverConfigHashes.delete(name);
        result.stopped.push(name);
      }
      // Rebuilding the map gives it the order of the new configurations. With a and b kept and b,
      // c, a wanted, it becomes b, c, a, and only c gets a new handle.
      const kept = this.serverHandles;
      this.serverHandles = new Map();
      for (const config of wanted.values()) {
        const handle = kept.get(config.name);
        if (handle) this.serverHandles.set(config.name, handle);
        else this.addHandle(config);
      }
      // This also catches kept servers that were never started, so an unchanged one can be
      // reported as started.
      const added = [...this.serverHandles].filter(
        ([, { status }]) => status === LspServerStatus.NOT_STARTED,
      );
      await Promise.all(added.map(([name, handle]) => this.startServer(name, handle)));
      // The status is read from the handle afresh, now that the starts have settled.
      for (const [name, { status }] of added) {
        if (status === LspServerStatus.FAILED) result.failed.push(name);
        else result.started.push(name);
      }
      return result;
    });
  }

  /** Whoever asks during a start waits for the same one. The outcome stands on the handle. */
  startServer(name: string, handle: LspServerHandle): Promise<void> {
    if (handle.startingPromise) return handle.startingPromise;
    const { IN_PROGRESS, READY } = LspServerStatus;
    // NOT_STARTED and FAILED both go on to a new start.
    if (handle.status === IN_PROGRESS || handle.status === READY) return Promise.resolve();
    handle.stopRequested = false;
    handle.processExitedUnexpectedly = false;
    // `runStart` sets IN_PROGRESS before its first wait, so the status has changed by the time
    // this call returns. The fields are cleared before anyone waiting on this promise goes on.
    handle.startingPromise = this.runStart(name, handle).finally(() => {
      handle.startingPromise = undefined;
      handle.startupAbortController = undefined;
    });
    return handle.startingPromise;
  }

  /** Waits for a start or restart that goes on, and for an end that the system has yet to report. */
  async waitForServer(handle: LspServerHandle, signal?: AbortSignal): Promise<void> {
    // Looks again after each wait, since a finished start may already have been followed by a
    // crash and a restart.
    for (;;) {
      const change = handle.startingPromise ?? handle.restart;
      const isEnding = handle.status === LspServerStatus.READY && handle.connection?.isClosed;
      if (change) await raceStartupAbort(change, signal);
      else if (isEnding && !handle.stopRequested) await delayWithAbort(LOOK_AGAIN_MS, signal);
      else return;
    }
  }

  async stopServer(name: string, handle: LspServerHandle): Promise<void> {
    log.info(`Stopping LSP server ${name}`);
    // Must come before anything is ended, or the exit would count as a crash and queue a restart.
    handle.stopRequested = true;
    handle.startupAbortController?.abort();
    // An aborted start cleans up after itself and leaves FAILED. One that got through regardless
    // is shut down below. Either way the status ends as NOT_STARTED.
    await handle.startingPromise;
    await this.releaseServerResources(name, handle, true);
    // With the process gone from the handle, a late exit event no longer matches it and is
    // ignored.
    forgetConnection(handle);
    handle.status = LspServerStatus.NOT_STARTED;
    handle.restartAttempts = 0;
    log.info(`LSP server ${name} stopped`);
  }

  /** Stops what is being started and takes no restart any more. */
  async stopAll(): Promise<void> {
    // Flag and aborts come before the queue: a step in it may be waiting for a slow start, and
    // this stop would have to wait behind it.
    this.stoppingAll = true;
    // The queue may be waiting for one of them.
    for (const handle of this.serverHandles.values()) {
      handle.stopRequested = true;
      handle.startupAbortController?.abort();
    }
    await this.enqueue(async () => {
      try {
        for (const [name, handle] of this.serverHandles) await this.stopServer(name, handle);
      } finally {
        this.serverHandles.clear();
        this.serverConfigHashes.clear();
        // Lets the manager be used again after the stop.
        this.stoppingAll = false;
      }
    });
  }

  /** The next one starts in any case, when this one has ended. */
  private enqueue<Result>(step: () => Promise<Result>): Promise<Result> {
    // The caller gets the rejection, the queue only the caught copy. A step must not await another
    // `enqueue`, because that one can't begin before the step has ended.
    const run = this.reconcileQueue.then(step);
    this.reconcileQueue = run.catch(() => {});
    return run;
  }

  private addHandle(config: LspServerConfig): void {
    // Setting a name that exists replaces its handle but keeps its place in the order.
    this.serverHandles.set(config.name, {
      config,
      status: LspServerStatus.NOT_STARTED,
      stopRequested: false,
      processExitedUnexpectedly: false,
      restartAttempts: 0,
      warmedUp: false,
    });
    this.serverConfigHashes.set(config.name, lspServerConfigHash(config));
  }

  private async runStart(name: string, handle: LspServerHandle): Promise<void> {
    const controller = new AbortController();
    handle.startupAbortController = controller;
    handle.status = LspServerStatus.IN_PROGRESS;
    handle.error = undefined;
    const { getWorkspaceRoot, requireTrustedWorkspace, isTrusted } = this.options;
    const workspaceRoot = getWorkspaceRoot();
    // Folder and trust are asked for at each start, so a change takes effect with the next one.
    const context = { workspaceRoot, requireTrustedWorkspace, isTrusted: isTrusted() };
    try {
      await launchServer(name, handle, context, controller.signal);
      // READY has to stand before the handlers are attached. They may find the server gone already
      // and set FAILED, which a later READY would overwrite.
      handle.status = LspServerStatus.READY;
      this.options.onReady?.(name);
      this.attachRestartHandler(name, handle);
      log.info(`LSP server ${name} is ready`);
    } catch (error) {
      // Releasing needs the process and explaining needs its diagnostics, so `forgetConnection`
      // comes after both.
      await this.releaseServerResources(name, handle, false);
      handle.error = explainFailure(error, handle.processDiagnostics);
      forgetConnection(handle);
      handle.status = LspServerStatus.FAILED;
      log.warn(`LSP server ${name} did not start:`, error);
    }
  }

  private async releaseServerResources(
    name: string,
    handle: LspServerHandle,
    graceful: boolean,
  ): Promise<void> {
    try {
      if (graceful) await this.shutdownConnection(handle);
      else handle.connection?.end();
    } catch (error) {
      log.warn(`Error closing LSP server ${name}:`, error);
    }
    const { process: child } = handle;
    // Without a pid the process never came up, and there is nothing to end.
    if (!child || child.pid === undefined || hasExited(child)) return;
    const graceMs = graceful ? getShutdownLimit(handle.config) : KILL_MS;
    endProcess(child, graceMs);
    // After a failed start this waits at most about 500 + 500 ms. A graceful stop with the default
    // limit waits up to 5500 ms, on top of up to 5000 ms for the shutdown answer.
    await waitForExit(child, graceMs + KILL_MS);
  }

  private async shutdownConnection({ connection, config }: LspServerHandle): Promise<void> {
    if (!connection) return;
    // A rejected shutdown counts as an answer, so the connection is still closed below.
    const answered = connection.shutdown().catch(() => {});
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<void>(resolve => {
      // Unreferenced, so this timer alone doesn't keep the program running.
      timer = setTimeout(resolve, getShutdownLimit(config)).unref();
    });
    await Promise.race([answered, late]);
    clearTimeout(timer);
    connection.end();
  }

  private attachRestartHandler(name: string, handle: LspServerHandle): void {
    const { process: child, connection } = handle;
    // The end of a process that was replaced on purpose is none of this one's.
    const isCurrent = () => handle.process === child && handle.connection === connection;
    const onExit = () => {
      if (isCurrent()) this.handleExit(name, handle);
    };
    // Without a process of its own, the closed connection is the only sign that a server is gone.
    // With one, the process is ended and its exit event leads to the restart.
    const onClose = () => {
      if (!child) onExit();
      // It lives on, but nobody can talk to it any more.
      else if (isCurrent() && !handle.stopRequested && !hasExited(child))
        endProcess(child, KILL_MS);
    };
    connection?.onClose(onClose);
    child?.once('exit', onExit);
    // Between the handshake and here it may have gone already.
    if (child && hasExited(child)) onExit();
    else if (connection?.isClosed) onClose();
  }

  private handleExit(name: string, handle: LspServerHandle): void {
    if (handle.stopRequested) return;
    handle.processExitedUnexpectedly = true;
    // Nobody may ask a server that is gone.
    handle.connection?.end();
    const { restartOnCrash = true, maxRestarts = DEFAULT_LSP_MAX_RESTARTS } = handle.config;
    const { exitCode, signal } = handle.processDiagnostics ?? {};
    const code = exitCode ?? 'unknown';
    // Dropping the hash makes the next `reconcile` see this server as changed.
    const giveUp = (warning: string) => {
      log.warn(warning);
      handle.status = LspServerStatus.FAILED;
      const end = signal ? `signal ${signal}` : `code ${code}`;
      handle.error = explainFailure(`${warning} (last end: ${end})`, handle.processDiagnostics);
      this.serverConfigHashes.delete(name);
    };
    if (!restartOnCrash) {
      giveUp(`LSP server ${name} exited but restartOnCrash is disabled`);
    } else if (maxRestarts <= 0) {
      giveUp(`LSP server ${name} exited but maxRestarts is ${maxRestarts}`);
    } else if (handle.restartAttempts >= maxRestarts) {
      giveUp(`LSP server ${name} reached max restart attempts (${maxRestarts}), stopping restarts`);
    } else {
      handle.restartAttempts += 1;
      const attempt = `${handle.restartAttempts}/${maxRestarts}`;
      log.warn(`LSP server ${name} exited (code ${code}), restarting (${attempt})`);
      this.enqueueCrashRestart(name, handle);
    }
  }

  private enqueueCrashRestart(name: string, handle: LspServerHandle): void {
    const restart = this.enqueue(async () => {
      // The exit may be noticed while `runStart` is still finishing. `startServer` would then hand
      // back the old promise and start nothing.
      await handle.startingPromise;
      const isReplaced = this.serverHandles.get(name) !== handle;
      // While this step was queued, a `reconcile` may have replaced or stopped the server.
      if (this.stoppingAll || isReplaced || handle.stopRequested) return;
      this.resetHandle(handle);
      await this.startServer(name, handle);
      // A restart that fails to launch has no exit handler attached, so no further attempt
      // follows, even if some are left.
      if (handle.status === LspServerStatus.FAILED) this.serverConfigHashes.delete(name);
    }).catch(error => log.warn(`LSP server ${name} crash restart failed:`, error));
    // Requests see at once that they have to wait.
    handle.restart = restart;
    void restart.then(() => {
      // It may have crashed again meanwhile.
      if (handle.restart === restart) handle.restart = undefined;
    });
  }

  /** Keeps the count of restarts. */
  private resetHandle(handle: LspServerHandle): void {
    handle.connection?.end();
    if (handle.process && !hasExited(handle.process)) endProcess(handle.process, KILL_MS);
    forgetConnection(handle);
    handle.error = undefined;
    // Needed for the restart: `startServer` returns at once while the status is still READY.
    handle.status = LspServerStatus.NOT_STARTED;
    handle.stopRequested = false;
    handle.processExitedUnexpectedly = false;
  }
}

function forgetConnection(handle: LspServerHandle): void {
  handle.connection = undefined;
  handle.process = undefined;
  handle.processDiagnostics = undefined;
  handle.capabilities = undefined;
  handle.warmedUp = false;
  handle.isSlow = undefined;
}

/**
 * Resolves in either case, whether the process has ended or the limit has passed.
 */
async function waitForExit(child: ChildProcess, limitMs: number): Promise<void> {
  const end = Date.now() + limitMs;
  while (!hasExited(child) && Date.now() < end) await delayWithAbort(LOOK_AGAIN_MS);
}

/** The end of the whole program waits for no server long. */
function getShutdownLimit({ shutdownTimeout }: LspServerConfig): number {
  const limit = shutdownTimeout ?? DEFAULT_LSP_SHUTDOWN_TIMEOUT_MS;
  // While the program exits, 5000 ms become 500, but a configured 200 stays 200.
  return isExitCleanupRunning() ? Math.min(limit, EXIT_LIMIT_MS) : limit;
}

/**
 * These constants may stand below the class because its methods read them only when called, after
 * the module has loaded.
 */
const DEFAULT_LSP_SHUTDOWN_TIMEOUT_MS = 5_000;
const DEFAULT_LSP_MAX_RESTARTS = 3;
const EXIT_LIMIT_MS = 500;
const KILL_MS = 500;
const LOOK_AGAIN_MS = 20;
const log = createDebugLogger('LSP');
