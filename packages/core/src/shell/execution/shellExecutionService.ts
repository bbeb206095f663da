/*
 * Starts a command in a terminal if the request allows it and the terminal module loads, and
 * otherwise in a plain child process. Problems at the start become a handle without a pid whose
 * result is already there. Commands in a terminal are found by pid in `activePtys`, which typing,
 * resizing and scrolling look up; for an unknown pid these calls do nothing.
 */
import { statSync } from 'node:fs';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { prepareEndWithOwner } from '../../runtime/endWithOwner.ts';
import { getErrorMessage, normalizeError } from '../../utils/errors/errors.ts';
import { getShellAbortReasonKind } from './abortReason.ts';
import { runInChildProcess } from './childProcessRun.ts';
import type { ShellExecutionHandle, ShellExecutionRequest } from './executionTypes.ts';
import { activePtys, endCommandsAtExit, killRunningProcesses } from './runningProcesses.ts';
import { loadTerminalModule, runInTerminal } from './terminalRun.ts';

/** Runs command lines in the user's shell. All sessions of the process share it. */
export const ShellExecutionService = {
  /** Never fails: what went wrong stands in the result. */
  async execute(request: ShellExecutionRequest): Promise<ShellExecutionHandle> {
    endCommandsAtExit();
    try {
      if (!isFolder(request.directory)) {
        throw new Error(`The folder ${request.directory} does not exist.`);
      }
      const terminalModule = request.mayUseTerminal ? await loadTerminalModule() : undefined;
      // Looked at after the module has loaded, since the user may have cancelled meanwhile. A
      // signal aborted for the background doesn't stop the start.
      if (isCancelled(request.signal)) return createFailedHandle(request);
      prepareEndWithOwner();
      if (terminalModule) {
        try {
          // The `await` is needed: without it a rejection would skip this `catch`, and the command
          // would not run in a child process instead.
          return await runInTerminal(request, terminalModule);
        } catch (error) {
          log.warn(`No terminal for a command, it runs without: ${getErrorMessage(error)}`);
        }
      }
      return runInChildProcess(request);
    } catch (error) {
      return createFailedHandle(request, normalizeError(error));
    }
  },

  /** Sends what the user types. */
  writeToPty(pid: number, text: string): void {
    const running = activePtys.get(pid);
    running?.keysCame();
    running?.ptyProcess.write(text);
  },

  resizePty(pid: number, columns: number, rows: number): void {
    const running = activePtys.get(pid);
    if (!running) return;
    unlessExited(() => {
      // The program's terminal and the screen kept here need the same size, or lines would wrap in
      // different places.
      running.ptyProcess.resize(columns, rows);
      running.headlessTerminal.resize(columns, rows);
      running.refresh();
    });
  },

  /** A negative number of lines scrolls up. */
  scrollPty(pid: number, lines: number): void {
    const running = activePtys.get(pid);
    if (!running) return;
    unlessExited(() => {
      const { headlessTerminal } = running;
      headlessTerminal.scrollLines(lines);
      if (headlessTerminal.buffer.active.viewportY < 0) headlessTerminal.scrollToTop();
      running.refresh();
    });
  },

  isPtyActive(pid: number): boolean {
    return activePtys.has(pid);
  },

  /** Kills whatever still runs, for the end of this process. */
  cleanup: killRunningProcesses,
};

function isFolder(path: string): boolean {
  // A missing path gives `undefined` and so `false`. Other errors are thrown and end up in the
  // result of `execute`.
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

function isCancelled({ aborted, reason }: AbortSignal): boolean {
  return aborted && getShellAbortReasonKind(reason) === 'cancel';
}

function createFailedHandle(
  { signal }: ShellExecutionRequest,
  error?: Error,
): ShellExecutionHandle {
  // A command cancelled before its start gets `aborted` without an `error`, a failed one gets the
  // error as well.
  return {
    pid: undefined,
    result: Promise.resolve({
      rawOutput: Buffer.alloc(0),
      output: '',
      aborted: signal.aborted,
      executionMethod: 'child_process',
      ...(error && { error }),
    }),
    // Nothing runs, so no listener is ever called, and the function for ending the listening has
    // nothing to do.
    listenAfterPromotion: () => () => {},
  };
}

/** The process may end while its terminal is being changed. */
function unlessExited(change: () => void): void {
  try {
    change();
  } catch (error) {
    // Only errors that fit a terminal just closed are swallowed. Others go on to the caller.
    if (!EXIT_RACE.test(getErrorMessage(error))) throw error;
  }
}

const EXIT_RACE = /already exited|EBADF|ENOTTY|ioctl/i;
const log = createDebugLogger('SHELL');
