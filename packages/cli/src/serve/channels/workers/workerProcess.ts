/*
 * Runs one forked worker and ties its prompt token, its open requests and its output to the life
 * of that process. The constructor registers the token, forks and connects the listeners; requests
 * go out over the IPC channel, and reports of type 'result' settle them while the others go to the
 * listener. When the process has closed, the token is revoked and open requests fail before onExit
 * is called.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { createInterface } from 'node:readline';
import {
  CHANNEL_WORKER_KILL_GRACE_MS,
  CHANNEL_WORKER_STOP_GRACE_MS,
} from '@tarn-code/acp-bridge/timeouts/channelControlTimeouts';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WorkerReport, WorkerRequest } from '../../../channels/worker/workerMessages.ts';
import { createWorkerEnv, type WorkerEnvOptions } from './channelWorkerEnv.ts';
import {
  registerChannelWorkerPromptAuthorization,
  revokeChannelWorkerPromptAuthorization,
} from './channelWorkerPromptAuthorization.ts';
import { WorkerRequests } from './workerRequests.ts';

export interface WorkerLaunch extends Omit<WorkerEnvOptions, 'promptAuthorization'> {
  /** The program that runs. */
  entryScript: string;
  /**
   * Given as arguments at the start, so other channels need a new process.
   */
  channels: readonly string[];
}

export interface WorkerListener {
  onReport: (report: Exclude<WorkerReport, { type: 'result' }>) => void;
  onLine: (line: string, stream: 'stdout' | 'stderr') => void;
  onExit: (exit: WorkerExit) => void;
}

/**
 * After a signal the code is null; when the start failed both are null and error is set.
 */
export interface WorkerExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Why it could not even be started. */
  error?: string;
}

/** One process that holds the chats of a workspace, from its start to its end. */
export class WorkerProcess {
  readonly child: ChildProcess;
  private readonly requests: WorkerRequests;
  /**
   * Resolves at the end, however it came, and never rejects.
   */
  private readonly exited: Promise<void>;

  constructor(launch: WorkerLaunch, { onReport, onLine, onExit }: WorkerListener) {
    const { entryScript, channels, workspaceCwd } = launch;
    const promptAuthorization = randomUUID();
    // Before the fork, so that the token is already valid when the worker sends its first prompt.
    registerChannelWorkerPromptAuthorization(promptAuthorization, workspaceCwd);
    this.child = fork(entryScript, ['channel', 'worker', '--', ...channels], {
      cwd: workspaceCwd,
      env: createWorkerEnv({ ...launch, promptAuthorization }),
      // Ctrl-C in the terminal of the daemon is for the daemon, which ends its workers in order.
      detached: process.platform !== 'win32',
      execArgv: [],
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    const { child } = this;
    // The process itself no longer keeps the event loop of the daemon alive; its IPC channel still
    // does while it is open.
    child.unref();
    // Both a closed channel and a failed send are reported as a failure of that request.
    this.requests = new WorkerRequests((order, onFailure) => {
      if (!child.connected) return onFailure();
      child.send(order, error => error && onFailure());
    });
    for (const stream of ['stdout', 'stderr'] as const) {
      const lines = child[stream];
      if (lines) createInterface({ input: lines }).on('line', line => onLine(line, stream));
    }
    child.on('message', (report: WorkerReport) => {
      if (report.type === 'result') this.requests.settle(report);
      else onReport(report);
    });
    this.exited = new Promise(resolve => {
      const end = (exit: WorkerExit) => {
        revokeChannelWorkerPromptAuthorization(promptAuthorization);
        this.requests.failAll('Channel worker exited.');
        resolve();
        onExit(exit);
      };
      // Its last words are there, too.
      child.once('close', (code, signal) => end({ code, signal }));
      // Node.js also raises this when a signal or a message could not be sent to a child that
      // runs. Only a child without a pid was never started, so only then is it the end. Without a
      // listener the event would be thrown in the daemon.
      child.on('error', error => {
        if (child.pid === undefined)
          end({ code: null, signal: null, error: getErrorMessage(error) });
      });
    });
  }

  ask(request: WorkerRequest): Promise<unknown> {
    return this.requests.ask(request);
  }

  tellLoopTools(sessionId: string): void {
    // Nobody waits for an answer. The empty callback takes a send error, which would otherwise be
    // raised as an 'error' event.
    if (this.child.connected) this.child.send({ type: 'loop_tools_settled', sessionId }, () => {});
  }

  /** Lets it tell the chats. False when even force has not ended it. */
  async end(graceMs = CHANNEL_WORKER_STOP_GRACE_MS): Promise<boolean> {
    // Open requests fail at once, so their callers don't sit through the grace time.
    this.requests.failAll('Channel worker stopped.');
    this.child.kill('SIGTERM');
    if (await this.isGoneWithin(graceMs)) return true;
    this.child.kill('SIGKILL');
    return this.isGoneWithin(CHANNEL_WORKER_KILL_GRACE_MS);
  }

  killSync(): void {
    this.child.kill('SIGKILL');
  }

  private async isGoneWithin(limitMs: number): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<false>(resolve => {
      timer = setTimeout(() => resolve(false), limitMs);
    });
    const isGone = await Promise.race([this.exited.then(() => true), late]);
    // Otherwise the timer would hold the event loop for the rest of the limit.
    clearTimeout(timer);
    return isGone;
  }
}
