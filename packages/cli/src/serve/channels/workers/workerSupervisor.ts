/*
 * Starts a worker process, follows its reports and starts it again after it dies. launch() creates
 * the process; its "ready" report completes the start, heartbeats then keep it counted as alive,
 * and its exit leads through settleExit() to a delayed new launch or to a final failure. Callbacks
 * compare their process with the current one before they touch the state. Changes reach the
 * listener as copies through change(). stop() has to finish before start() may launch again.
 */
import {
  CHANNEL_WORKER_KILL_GRACE_MS,
  CHANNEL_WORKER_STARTUP_TIMEOUT_MS,
} from '@tarn-code/acp-bridge/timeouts/channelControlTimeouts';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ChannelStatus } from '../../../channels/host/channelStatus.ts';
import type { StartupFailure, WorkerRequest } from '../../../channels/worker/workerMessages.ts';
import { type WorkerExit, type WorkerLaunch, WorkerProcess } from './workerProcess.ts';
import { WorkerRequestError } from './workerRequests.ts';

export interface WorkerSnapshot {
  /** "exited": it will come back. "failed": it won't by itself. */
  state: 'starting' | 'running' | 'exited' | 'failed' | 'stopped';
  pid?: number;
  channels: string[];
  requestedChannels: string[];
  adapters: ChannelAdapterState[];
  startupFailures: StartupFailure[];
  error?: string;
  lastHeartbeatAt?: number;
  staleHeartbeatAt?: number;
  /**
   * Set only while a restart is scheduled; a new launch or a stop drops it.
   */
  nextRestartAt?: number;
  /**
   * Null when a signal ended the process; the signal is then given instead.
   */
  exitCode?: number | null;
  signal?: NodeJS.Signals | null;
}

export interface ChannelAdapterState {
  name: string;
  state: 'connected' | 'error';
  bot?: string;
  /** What is wrong, also while it is connected. */
  error?: string;
}

export interface SupervisorOptions extends WorkerLaunch {
  onLine: (line: string, stream: 'stdout' | 'stderr') => void;
  /** The state of the process or of one of its channels is another one. */
  onChange: (snapshot: WorkerSnapshot) => void;
  /** Gives the agent of a session the tools for loops. */
  offerLoopTools: (sessionId: string) => Promise<void>;
}

/** The launch did not come to the point where it serves its chats. */
export class ChannelWorkerStartupError extends Error {
  override readonly name = 'ChannelWorkerStartupError';
  readonly startupFailures: readonly StartupFailure[];

  constructor(message: string, startupFailures: readonly StartupFailure[]) {
    super(message);
    this.startupFailures = startupFailures;
  }
}

/**
 * Thrown by stop() when the process outlives SIGKILL, and by start() while a process being stopped
 * is still the current one.
 */
export class ChannelWorkerStopError extends Error {
  override readonly name = 'ChannelWorkerStopError';
}

/** Keeps one worker alive. A process that has been replaced has no say any more. */
export class WorkerSupervisor {
  private readonly options: SupervisorOptions;
  private current: WorkerProcess | undefined;
  /**
   * Kept after it has settled, so start() on a running worker returns a promise that is already
   * fulfilled.
   */
  private starting: Deferred<void> | undefined;
  /**
   * Tells settleExit() that an exit is wanted and must not lead to a restart.
   */
  private isStopping = false;
  private isDisposed = false;
  /** When it was started anew by itself. */
  private restarts: number[] = [];
  private restartTimer: NodeJS.Timeout | undefined;
  /**
   * Serves two deadlines in turn: first for becoming ready, then for the next heartbeat.
   */
  private watchTimer: NodeJS.Timeout | undefined;
  private lastLines: string[] = [];
  private state: WorkerSnapshot;

  constructor(options: SupervisorOptions) {
    this.options = options;
    this.state = {
      state: 'stopped',
      channels: [],
      requestedChannels: [...options.channels],
      adapters: [],
      startupFailures: [],
    };
  }

  /** Completes when the worker is ready, also when some of its channels are not connected. */
  async start(): Promise<void> {
    // After killAllSync() a start does nothing and reports no error.
    if (this.isDisposed) return;
    if (this.current && this.isStopping) {
      throw new ChannelWorkerStopError('Channel worker stop is not yet confirmed.');
    }
    if (this.current) return this.starting?.promise;
    this.isStopping = false;
    clearTimeout(this.restartTimer);
    // A start by hand gets the full number of restarts again. The empty list also marks this
    // launch as a first one, whose failure before ready is not retried.
    this.restarts = [];
    return this.launch();
  }

  async stop(): Promise<void> {
    clearTimeout(this.restartTimer);
    clearTimeout(this.watchTimer);
    const worker = this.current;
    // Set before the process is ended, because its exit is handled while this method still waits.
    this.isStopping = true;
    // On failure the process stays current, so that start() refuses to put a second one beside it.
    if (worker && !(await worker.end())) {
      this.change({ state: 'failed', error: 'Channel worker did not exit after SIGKILL.' });
      throw new ChannelWorkerStopError('Channel worker did not exit after SIGKILL.');
    }
    this.current = undefined;
    this.isStopping = false;
    // change() merges and can't remove a key, so this one is left out by hand. The last exit code
    // and error stay readable.
    const { nextRestartAt: _none, ...state } = this.state;
    this.state = state;
    this.change({ state: 'stopped', channels: [], adapters: [] });
  }

  /**
   * Final: the disposed mark is never taken back. It waits for nothing, so it can be used where no
   * promise would be awaited any more.
   */
  killAllSync(): void {
    this.isDisposed = true;
    this.isStopping = true;
    clearTimeout(this.restartTimer);
    clearTimeout(this.watchTimer);
    this.current?.killSync();
  }

  snapshot(): WorkerSnapshot {
    return structuredClone(this.state);
  }

  /** A worker that is just starting gets it when it is ready. */
  async ask(request: WorkerRequest): Promise<unknown> {
    // A failed start is swallowed here. The check below then answers with "unavailable", so
    // callers see a request error and not a startup error.
    if (this.state.state === 'starting') await this.starting?.promise.catch(() => {});
    if (this.current && this.state.state === 'running') return this.current.ask(request);
    throw new WorkerRequestError('unavailable', 'Channel worker is not running.');
  }

  private launch(): Promise<void> {
    const starting = createDeferred<void>();
    // Marks a rejection as handled, since a launch may fail while nobody awaits this promise.
    starting.promise.catch(() => {});
    this.starting = starting;
    this.lastLines = [];
    const { requestedChannels } = this.state;
    this.state = { ...EMPTY, state: 'starting', requestedChannels };
    // Reads a constant that is assigned below, so the reports and the exit must not arrive while
    // the constructor is still running.
    const isCurrent = () => this.current === worker;
    const worker: WorkerProcess = new WorkerProcess(this.options, {
      onLine: (line, stream) => {
        this.lastLines = [...this.lastLines, line].slice(-KEPT_LINES);
        this.options.onLine(line, stream);
      },
      onReport: report => {
        if (!isCurrent()) return;
        const isStarting = this.state.state === 'starting';
        if (report.type === 'heartbeat') this.noteHeartbeat(report.channels);
        else if (report.type === 'loop_tools') {
          const { sessionId } = report;
          void this.options.offerLoopTools(sessionId).then(() => worker.tellLoopTools(sessionId));
        } else if (report.type === 'startup_failures' && isStarting) {
          // Must come before "ready", since completeStart() reads these failures to explain the
          // channels that are missing.
          this.state.startupFailures = report.failures.map(({ channel, message }) => ({
            channel,
            message: toSafeProblem(message),
          }));
        } else if (report.type === 'ready' && isStarting) {
          this.completeStart(report.channels, report.requestedChannels);
        }
      },
      onExit: exit => isCurrent() && this.settleExit(exit),
    });
    this.current = worker;
    const { pid } = worker.child;
    this.change({ ...(pid !== undefined && { pid }) });
    // Replaced by the heartbeat deadline once the worker is ready.
    this.watchTimer = setTimeout(() => {
      if (isCurrent()) void this.abandon(worker, 'Channel worker was not ready in time.');
    }, CHANNEL_WORKER_STARTUP_TIMEOUT_MS).unref();
    return starting.promise;
  }

  private completeStart(channels: string[], requestedChannels: string[]): void {
    const { startupFailures } = this.state;
    // With "a" and "b" requested and only "a" connected, "a" becomes connected and "b" an error,
    // with the message of its startup failure if there was one.
    const adapters = requestedChannels.map((name): ChannelAdapterState => {
      if (channels.includes(name)) return { name, state: 'connected' };
      const failure = startupFailures.find(({ channel }) => channel === name);
      return { name, state: 'error', ...(failure && { error: failure.message }) };
    });
    // Also cancels the startup deadline, as both share one timer.
    this.watchHeartbeat();
    this.change({ state: 'running', channels, requestedChannels, adapters });
    this.starting?.resolve();
  }

  private noteHeartbeat(statuses: Record<string, ChannelStatus>): void {
    if (this.state.state !== 'running') return;
    this.watchHeartbeat();
    const adapters = this.state.adapters.map((adapter): ChannelAdapterState => {
      const status = statuses[adapter.name];
      // A channel the heartbeat doesn't mention keeps its last state.
      if (!status) return adapter;
      const { bot, problem } = status;
      return {
        name: adapter.name,
        state: bot === undefined ? 'error' : 'connected',
        ...(bot !== undefined && { bot }),
        ...(problem && { error: toSafeProblem(problem) }),
      };
    });
    this.change({ lastHeartbeatAt: Date.now(), adapters });
  }

  private watchHeartbeat(): void {
    clearTimeout(this.watchTimer);
    const worker = this.current;
    this.watchTimer = setTimeout(() => {
      if (this.current !== worker) return;
      // The error is stored before the process is ended, because settleExit() takes it as the
      // reason. The state stays "running", so the exit counts as one after ready and brings a
      // restart.
      this.change({ staleHeartbeatAt: Date.now(), error: 'Channel worker does not answer.' });
      void worker?.end();
    }, STALE_HEARTBEAT_MS).unref();
  }

  /** What then happens is decided by its exit. */
  private async abandon(worker: WorkerProcess, error: string): Promise<void> {
    this.change({ error });
    if (await worker.end(CHANNEL_WORKER_KILL_GRACE_MS)) return;
    // The process is still there, so start() must refuse, and a late exit must not bring a
    // restart.
    this.isStopping = true;
    const text = 'Channel worker did not exit after SIGKILL; automatic restart is disabled.';
    this.options.onLine(text, 'stderr');
    this.change({ state: 'failed' });
    this.starting?.reject(new ChannelWorkerStartupError(error, this.state.startupFailures));
  }

  private settleExit({ code, signal, error }: WorkerExit): void {
    clearTimeout(this.watchTimer);
    this.current = undefined;
    const wasReady = this.state.state === 'running';
    const isRestart = this.restarts.length > 0;
    const early = `Channel worker exited before ready (code=${code}, signal=${signal}).`;
    // An error noted earlier says more than the exit it caused, so it goes first. A worker that
    // was ready and ends without any error gets no reason, and its last lines are then left out
    // too.
    const reason = this.state.error ?? error ?? (wasReady ? undefined : early);
    const { pid: _gone, ...state } = this.state;
    this.state = { ...state, channels: [], adapters: [] };
    this.change({
      state: wasReady ? 'exited' : 'failed',
      exitCode: code,
      signal,
      ...(reason && { error: toSafeProblem([reason, ...this.lastLines].join(' ')) }),
    });
    if (this.isStopping) {
      this.starting?.reject(new ChannelWorkerStartupError('Channel worker stopped.', []));
      return;
    }
    // Has no effect on a worker that was ready, since its promise is already fulfilled.
    this.starting?.reject(
      new ChannelWorkerStartupError(this.state.error ?? early, this.state.startupFailures),
    );
    if (wasReady || isRestart) this.scheduleRestart();
  }

  private scheduleRestart(): void {
    const now = Date.now();
    // Restarts older than ten minutes no longer count, so a worker that ran well for long begins
    // again with the shortest delay.
    this.restarts = this.restarts.filter(time => now - time < RESTART_WINDOW_MS);
    if (this.restarts.length >= MAX_RESTARTS) {
      const error = toSafeProblem(
        ['Channel worker has ended too often and is not started again.', ...this.lastLines].join(
          ' ',
        ),
      );
      this.change({ state: 'failed', error });
      return;
    }
    // Doubles with each restart in the window: 1, 2, 4, 8 and 16 seconds. The next death within
    // the window ends in "failed".
    const delayMs = Math.min(1_000 * 2 ** this.restarts.length, MAX_RESTART_DELAY_MS);
    this.restarts.push(now);
    this.change({ nextRestartAt: now + delayMs });
    this.restartTimer = setTimeout(() => {
      // Its failure leads to the next attempt.
      if (!this.isStopping && !this.current) this.launch().catch(() => {});
    }, delayMs).unref();
  }

  private change(changes: Partial<WorkerSnapshot>): void {
    Object.assign(this.state, changes);
    // The listener gets a copy, so it can't alter the state.
    this.options.onChange(this.snapshot());
  }
}

function toSafeProblem(text: string): string {
  // Secrets are replaced in the whole text before the length limit is applied; a key cut in half
  // might no longer be recognised.
  return sanitizeLogText(hideUsedKeys(redactLogCredentials(text)), MAX_ERROR_CHARS);
}

/**
 * These arrays are shared by all launches, so lists in the state must be replaced and never
 * changed in place.
 */
const EMPTY = { channels: [], adapters: [], startupFailures: [] };
const KEPT_LINES = 5;
const MAX_ERROR_CHARS = 1_000;
const STALE_HEARTBEAT_MS = 45_000;
const MAX_RESTARTS = 5;
const RESTART_WINDOW_MS = 10 * 60_000;
const MAX_RESTART_DELAY_MS = 60_000;
