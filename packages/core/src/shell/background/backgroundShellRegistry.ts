import { forgetOldest, listEnded } from '../../agents/background/endedWork.ts';
import { buildTaskNotification } from '../../agents/background/taskNotification.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { todoWorkChainContext } from '../../runtime/asyncContexts.ts';
import { Listeners } from '../../utils/async/listeners.ts';
import { getRealPath, isResolvedPathWithinDirectory } from '../../utils/paths/paths.ts';
import { readOutputTail, truncateCommandForModel } from '../execution/outputText.ts';
import { type BackgroundShellStatus, writeShellStatusFile } from './shellStatusFile.ts';

export interface BackgroundShellRegistration {
  /** Unique in the session. */
  shellId: string;
  command: string;
  cwd: string;
  status: 'running';
  startTime: number;
  pid?: number;
  outputPath: string;
  todoWorkChainId?: string;
  /** Ends the run with all that it started. Gives a message when that can't be done. */
  stop: () => string | undefined;
}

export interface BackgroundShellEntry
  extends Omit<BackgroundShellRegistration, 'status' | 'outputPath'> {
  id: string;
  kind: 'shell';
  description: string;
  status: BackgroundShellStatus;
  endTime?: number;
  exitCode?: number;
  /** Why the run failed or, while it is running, why it could not be stopped. */
  error?: string;
  outputFile: string;
  outputOffset: number;
  /** The end was delivered, or is not to be. */
  notified: boolean;
}

export interface ShellNotificationMeta {
  shellId: string;
  status: BackgroundShellStatus;
  exitCode?: number;
  todoWorkChainId?: string;
}

export type ShellNotificationCallback = (
  displayText: string,
  modelText: string,
  meta: ShellNotificationMeta,
) => void;

export const MAX_RETAINED_TERMINAL_SHELLS = 50;

/** The commands of one session that run in the background, and the last ones that did. */
export class BackgroundShellRegistry {
  private readonly entries = new Map<string, BackgroundShellEntry>();
  private notificationCallback: ShellNotificationCallback | undefined;
  private readonly listeners = new Listeners<[BackgroundShellEntry]>(error =>
    log.error('A listener for background shells failed:', error),
  );

  register({ outputPath, ...registration }: BackgroundShellRegistration): BackgroundShellEntry {
    const entry: BackgroundShellEntry = {
      ...registration,
      id: registration.shellId,
      kind: 'shell',
      description: registration.command,
      outputFile: outputPath,
      outputOffset: 0,
      notified: false,
      todoWorkChainId: registration.todoWorkChainId ?? todoWorkChainContext.getStore(),
    };
    this.entries.set(entry.shellId, entry);
    writeShellStatusFile(entry.outputFile, entry);
    this.listeners.tell(entry);
    return entry;
  }

  complete(shellId: string, exitCode: number, endTime: number): void {
    this.settle(shellId, { status: 'completed', exitCode, endTime });
  }

  fail(shellId: string, error: string, endTime: number): void {
    this.settle(shellId, { status: 'failed', error, endTime });
  }

  /** A run that can't be stopped stays `running` and says why. */
  cancel(shellId: string, endTime: number, { notify = true }: { notify?: boolean } = {}): void {
    const entry = this.getRunning(shellId);
    if (!entry) return;
    if (this.stop(entry)) {
      entry.notified = !notify;
      this.settle(shellId, { status: 'cancelled', endTime });
    } else this.listeners.tell(entry);
  }

  /** For the end of the session. The model is not told about what is stopped here. */
  abortAll(): void {
    const endTime = Date.now();
    let last: BackgroundShellEntry | undefined;
    for (const entry of this.entries.values()) {
      if (entry.status !== 'running') continue;
      last = entry;
      if (!this.stop(entry)) continue;
      Object.assign(entry, { status: 'cancelled', endTime, notified: true });
      writeShellStatusFile(entry.outputFile, entry);
    }
    if (!last) return;
    this.pruneTerminalEntries();
    this.listeners.tell(last);
  }

  get(shellId: string): BackgroundShellEntry | undefined {
    return this.entries.get(shellId);
  }

  getAll(): BackgroundShellEntry[] {
    return [...this.entries.values()];
  }

  hasRunningEntries(): boolean {
    return this.getAll().some(({ status }) => status === 'running');
  }

  /** One that runs in the folder or below it, which must not be removed meanwhile. */
  findRunningIn(folder: string): BackgroundShellEntry | undefined {
    const root = getRealPath(folder);
    return this.getAll().find(
      ({ status, cwd }) =>
        status === 'running' && isResolvedPathWithinDirectory(getRealPath(cwd), root),
    );
  }

  /** Forgets all entries and stops nothing: callers make sure that none is running. */
  reset(): void {
    this.entries.clear();
  }

  /** Ends that were not told yet are delivered at once, in their order. */
  setNotificationCallback(callback: ShellNotificationCallback | undefined): void {
    this.notificationCallback = callback;
    if (!callback) return;
    for (const entry of listEnded(this.entries.values())) {
      if (entry.notified) continue;
      log.debug(`Redelivering retained terminal notification for shell ${entry.shellId}`);
      this.notify(entry);
    }
  }

  /** Told of each start, each end and each attempt that failed. Gives a function that unsubscribes. */
  subscribe(listener: (entry: BackgroundShellEntry) => void): () => void {
    return this.listeners.add(listener);
  }

  pruneTerminalEntries(): void {
    forgetOldest(this.entries, MAX_RETAINED_TERMINAL_SHELLS);
  }

  private getRunning(shellId: string): BackgroundShellEntry | undefined {
    const entry = this.entries.get(shellId);
    return entry?.status === 'running' ? entry : undefined;
  }

  private stop(entry: BackgroundShellEntry): boolean {
    const problem = entry.stop();
    if (problem === undefined) {
      delete entry.error;
      return true;
    }
    log.warn(`Background shell ${entry.shellId} could not be stopped: ${problem}`);
    entry.error = `Could not be stopped: ${problem}`;
    writeShellStatusFile(entry.outputFile, entry);
    return false;
  }

  private settle(
    shellId: string,
    end: Pick<BackgroundShellEntry, 'status' | 'endTime' | 'exitCode' | 'error'>,
  ): void {
    const entry = this.getRunning(shellId);
    if (!entry) return;
    // An earlier attempt to stop it may have left a message.
    delete entry.error;
    Object.assign(entry, end);
    writeShellStatusFile(entry.outputFile, entry);
    this.notify(entry);
    this.pruneTerminalEntries();
    this.listeners.tell(entry);
  }

  private notify(entry: BackgroundShellEntry): void {
    const { notificationCallback } = this;
    if (!notificationCallback || entry.notified) return;
    entry.notified = true;
    const { shellId, status, exitCode, todoWorkChainId } = entry;
    const { display, model } = describeEnd(entry);
    try {
      notificationCallback(display, model, { shellId, status, exitCode, todoWorkChainId });
    } catch (error) {
      log.error(`The end of background shell ${shellId} was not delivered:`, error);
    }
  }
}

function describeEnd(entry: BackgroundShellEntry): { display: string; model: string } {
  const { shellId, status, exitCode, error, outputFile } = entry;
  const command = truncateCommandForModel(entry.command).text;
  const detail = error ?? (exitCode === undefined ? undefined : `exit code ${exitCode}`);
  const display = `Background command ${status}${detail ? ` (${detail})` : ''}: ${command}`;
  const tail = readOutputTail(outputFile);
  const model = buildTaskNotification({
    taskId: shellId,
    kind: 'shell',
    status,
    // The summary has command and exit code already.
    details: { 'output-file': outputFile },
    summary: display,
    result: tail && readTail(tail),
  });
  return { display, model };
}

function readTail(tail: NonNullable<ReturnType<typeof readOutputTail>>): string {
  if ('error' in tail) return `The output could not be read: ${tail.error}`;
  return tail.truncated ? `[Only the end of the output:]\n${tail.text}` : tail.text;
}

const log = createDebugLogger('SHELL');
