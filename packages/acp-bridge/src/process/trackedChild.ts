/** One child process, and the end of all that it has started, wherever that has gone. */
import { type ChildProcess, spawnSync } from 'node:child_process';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getTaskkillCommand, signalGroup } from '@tarn-code/core/utils/process/processGroups';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { ChildExit } from './agentChild.ts';
import { KnownGroups } from './knownGroups.ts';
import {
  MAX_OWNED_PROCESSES,
  MAX_OWNERSHIP_DEPTH,
  type ProcessTable,
  queryProcessTable,
  queryProcessTableSync,
} from './processTable.ts';

export interface TrackedChildOptions {
  /** Whether the child leads a group of its own, and ends with everything that it has started. */
  ownsProcessTree: boolean;
  /** Called once, when nothing of it is left. */
  onRelease?: () => void;
  termGraceMs?: number;
  leftoverGraceMs?: number;
  exitDeadlineMs?: number;
}

export class TrackedChild {
  readonly child: ChildProcess;
  /** Gives nothing for a child that could not be started. */
  readonly exited: Promise<ChildExit | undefined>;
  /** Settles when nothing is left of it and of all that it has started. */
  readonly released: Promise<void>;
  private readonly options: TrackedChildOptions;
  private groups: KnownGroups | undefined;
  private exitInfo: ChildExit | undefined;
  private hasExited = false;
  private hasFirstSnapshot = false;
  private isForced = false;
  private isReleased = false;
  private readonly whenReleased = createDeferred();
  private termination: Promise<void> | undefined;
  private readonly proofErrors = new Set<string>();

  constructor(child: ChildProcess, options: TrackedChildOptions) {
    this.child = child;
    this.options = options;
    const exited = createDeferred<ChildExit | undefined>();
    this.exited = exited.promise;
    this.released = this.whenReleased.promise;
    // The event may have been before.
    let hasStarted = child.pid !== undefined;
    const settle = (exit?: ChildExit) => {
      if (this.hasExited) return;
      this.hasExited = true;
      this.exitInfo = exit;
      exited.resolve(exit);
      if (this.ownsGroups) void this.endLeftovers();
      else this.release();
    };
    child.once('spawn', () => {
      hasStarted = true;
      this.rememberRoot();
    });
    child.once('exit', (exitCode, signalCode) => settle({ exitCode, signalCode }));
    child.on('error', () => {
      if (!hasStarted) settle();
    });
    this.rememberRoot();
  }

  /** Asks the child to end, and ends it by force when it takes too long. Fails unless it ends well. */
  terminate(): Promise<void> {
    this.termination ??= this.runTermination();
    return this.termination;
  }

  /**
   * Does all its work before it returns. Without a table it reads one; null means that there is none to
   * be had, and that the last look at the processes has to do.
   */
  killSync(table?: ProcessTable | null): void {
    const { pid } = this.child;
    if (this.isReleased) return;
    const isFirst = !this.isForced;
    this.isForced = true;
    if (!this.options.ownsProcessTree || pid === undefined) this.signalChild('SIGKILL');
    else if (process.platform === 'win32') {
      if (isFirst) this.killWindowsTreeSync(pid);
    } else {
      if (isFirst && table !== null) this.look(() => table ?? queryProcessTableSync());
      this.signalGroups('SIGKILL');
      if (this.hasExited && !this.hasSurvivors()) this.release();
    }
  }

  /** Learns what the child has started since the last look. */
  readTable(table: ProcessTable): void {
    if (!this.groups || this.isReleased) return;
    const isFirst = !this.hasFirstSnapshot;
    this.hasFirstSnapshot = true;
    const { rootSeen, rootIsGroupLeader, truncated } = this.groups.update(table, this.hasExited);
    if (truncated) {
      this.addProofError(
        `process-tree snapshot exceeded ${MAX_OWNED_PROCESSES} processes or depth ${MAX_OWNERSHIP_DEPTH}`,
      );
    }
    if (!isFirst) return;
    if (this.hasExited) {
      if (!this.isForced) {
        this.addProofError('exited before its initial process-tree snapshot completed');
      }
    } else if (!rootSeen) this.addProofError('was absent from the initial process-tree snapshot');
    else if (!rootIsGroupLeader) this.addProofError('was not an isolated process-group leader');
  }

  /** The end of the child is certain to be complete only without such an error. */
  addProofError(problem: string): void {
    const message = `ACP child pid=${this.pidText} ${problem}`;
    if (this.proofErrors.has(message) || this.proofErrors.size >= MAX_PROOF_ERRORS) return;
    this.proofErrors.add(message);
    writeStderrLineSafe(message);
  }

  private get ownsGroups(): boolean {
    return this.options.ownsProcessTree && process.platform !== 'win32' && Boolean(this.groups);
  }

  private get pidText(): string {
    return String(this.child.pid ?? 'unknown');
  }

  private rememberRoot(): void {
    const { pid } = this.child;
    if (pid !== undefined) this.groups ??= new KnownGroups(pid);
  }

  private release(): void {
    if (this.isReleased) return;
    this.isReleased = true;
    this.options.onRelease?.();
    this.whenReleased.resolve();
  }

  // The orderly end

  private async runTermination(): Promise<void> {
    if (this.hasExited) return;
    const { pid } = this.child;
    if (this.options.ownsProcessTree && process.platform === 'win32' && pid !== undefined) {
      return this.terminateWindowsTree(pid);
    }
    await this.signal('SIGTERM');
    const { termGraceMs = TERM_GRACE_MS, exitDeadlineMs = EXIT_DEADLINE_MS } = this.options;
    const force = setTimeout(() => void this.signal('SIGKILL'), termGraceMs).unref();
    try {
      await this.waitForExit(exitDeadlineMs);
    } finally {
      clearTimeout(force);
    }
    this.throwForUncleanExit();
  }

  private async waitForExit(deadlineMs: number, cause = ''): Promise<void> {
    let deadline: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      const total = this.options.exitDeadlineMs ?? EXIT_DEADLINE_MS;
      const message = `ACP child pid=${this.pidText} did not exit within ${total}ms${cause}`;
      deadline = setTimeout(() => reject(new Error(message)), deadlineMs).unref();
    });
    try {
      await Promise.race([this.exited, late]);
    } finally {
      clearTimeout(deadline);
    }
  }

  private throwForUncleanExit(): void {
    if (!this.exitInfo) return;
    const { exitCode, signalCode } = this.exitInfo;
    if (exitCode === 0 && !signalCode) return;
    throw new Error(
      `ACP child pid=${this.pidText} exited uncleanly during shutdown (code=${exitCode ?? 'none'}, signal=${signalCode ?? 'none'})`,
    );
  }

  private async terminateWindowsTree(pid: number): Promise<void> {
    const { exitDeadlineMs = EXIT_DEADLINE_MS } = this.options;
    const end = Date.now() + exitDeadlineMs;
    const { program, args } = getTaskkillCommand(pid);
    const failure = await execCommand(program, args, { timeout: exitDeadlineMs }).then(
      () => undefined,
      getErrorMessage,
    );
    if (failure !== undefined) this.signalChild('SIGKILL');
    await this.waitForExit(Math.max(1, end - Date.now()), failure && `; ${failure}`);
    this.release();
    if (failure === undefined) return this.throwForUncleanExit();
    throw new Error(`ACP child pid=${pid} process-tree cleanup failed: ${failure}`);
  }

  private killWindowsTreeSync(pid: number): void {
    const { program, args } = getTaskkillCommand(pid);
    const { status } = spawnSync(program, args, { stdio: 'ignore', windowsHide: true });
    if (status !== 0) this.signalChild('SIGKILL');
  }

  // Whatever the child has left

  /**
   * With the child goes all that it has started. An agent that was killed leaves a watcher behind, which
   * ends its commands, also those that no look at the processes has seen yet. It gets its time first.
   */
  private async endLeftovers(): Promise<void> {
    this.isForced = true;
    await this.lookLater();
    const { leftoverGraceMs = LEFTOVER_GRACE_MS } = this.options;
    const graceEnd = this.exitInfo?.exitCode === 0 ? 0 : Date.now() + leftoverGraceMs;
    if (graceEnd === 0) this.signalGroups('SIGKILL');
    for (
      let pause = FIRST_PAUSE_MS;
      this.hasSurvivors();
      pause = Math.min(pause * 2, MAX_PAUSE_MS)
    ) {
      await new Promise(resolve => setTimeout(resolve, pause).unref());
      if (this.isReleased) return;
      await this.lookLater();
      if (Date.now() >= graceEnd) this.signalGroups('SIGKILL');
    }
    this.release();
  }

  private hasSurvivors(): boolean {
    return this.groups?.inOrderOfEnd().some(group => this.signalOneGroup(group, 0)) ?? false;
  }

  // Signals

  private async signal(signal: NodeJS.Signals): Promise<void> {
    if (!this.ownsGroups) return this.signalChild(signal);
    await this.lookLater();
    this.signalGroups(signal);
  }

  /** Programs that the child has started come first: it would start others in their place. */
  private signalGroups(signal: NodeJS.Signals): void {
    let hasReachedChild = this.hasExited;
    for (const group of this.groups?.inOrderOfEnd() ?? []) {
      const isReached = this.signalOneGroup(group, signal);
      if (isReached && group === this.child.pid) hasReachedChild = true;
    }
    if (!hasReachedChild) this.signalChild(signal);
  }

  /** False for a group that is gone. */
  private signalOneGroup(group: number, signal: NodeJS.Signals | 0): boolean {
    try {
      const isAlive = signalGroup(group, signal);
      if (!isAlive) this.groups?.delete(group);
      return isAlive;
    } catch (error) {
      const isOfStranger = signal === 0 && Object(error).code === 'EPERM';
      const action = signal === 0 ? 'inspect' : `send ${signal} to`;
      if (!isOfStranger) {
        this.addProofError(`could not ${action} pgid=${group}: ${getErrorMessage(error)}`);
      }
      return signal === 0;
    }
  }

  private signalChild(signal: NodeJS.Signals): void {
    try {
      this.child.kill(signal);
    } catch (error) {
      if (!this.hasExited) this.addProofError(`could not be ended: ${getErrorMessage(error)}`);
    }
  }

  private look(query: () => ProcessTable): void {
    try {
      this.readTable(query());
    } catch (error) {
      this.addProofError(`process-tree snapshot failed: ${getErrorMessage(error)}`);
    }
  }

  private async lookLater(): Promise<void> {
    try {
      this.readTable(await queryProcessTable());
    } catch (error) {
      this.addProofError(`process-tree snapshot failed: ${getErrorMessage(error)}`);
    }
  }
}

/** The agent gives its turns five seconds, and then runs hooks. */
export const TERM_GRACE_MS = 10_000;
export const EXIT_DEADLINE_MS = 15_000;
/** Longer than the watcher of an agent needs: core `runtime/endWithOwner`. */
const LEFTOVER_GRACE_MS = 3_000;
const FIRST_PAUSE_MS = 100;
/** For what can't be ended, such as a program of another user. */
const MAX_PAUSE_MS = 60_000;
const MAX_PROOF_ERRORS = 20;
