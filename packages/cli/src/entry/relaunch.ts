// The program runs twice: a small parent waits for a child with a larger heap, which does the work.
// The child can ask to be started again. The user waits for the parent first, so it loads nothing
// before the child is on its way.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { constants } from 'node:os';
import { getHeapStatistics } from 'node:v8';
import { getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import {
  writeStderrLine,
  writeStderrLineSafe,
} from '@tarn-code/core/utils/process/standardStreams';

/** The child asks to be started again. */
export const RELAUNCH_EXIT_CODE = 90;
/** The child asks to be started again after an update. */
export const UPDATE_RELAUNCH_EXIT_CODE = 91;

export interface RelaunchOptions {
  /** Updates the program and gives the exit code to end with. */
  onUpdateRelaunch?: (isRelaunch: true) => Promise<number>;
}

/** Runs the child until it no longer asks for another start, and ends as it has ended. */
export async function relaunchOnExitCode(
  runner: () => Promise<number>,
  { onUpdateRelaunch }: RelaunchOptions = {},
): Promise<never> {
  try {
    let code = await runner();
    while (code === RELAUNCH_EXIT_CODE) code = await runner();
    if (code === UPDATE_RELAUNCH_EXIT_CODE && onUpdateRelaunch) code = await onUpdateRelaunch(true);
    return await exitWith(code);
  } catch (error) {
    process.stdin.resume();
    writeStderrLineSafe('Fatal error: Failed to relaunch the CLI process.');
    writeStderrLineSafe(error instanceof Error ? error.message : String(error));
    return exitWith(1);
  }
}

function loadExitCleanup(): Promise<typeof import('@tarn-code/core/runtime/exitCleanup')> {
  return import('@tarn-code/core/runtime/exitCleanup');
}

async function exitWith(code: number): Promise<never> {
  const { exitAfterCleanup } = await loadExitCleanup();
  return exitAfterCleanup(code);
}

/** The memory option for a child, when this process has less heap than the machine allows. */
export function getHeapRelaunchArgs(
  isDebug: boolean,
  heapLimit: number = getHeapStatistics().heap_size_limit,
  targetMb: number = getHeapTargetMb(),
): string[] {
  // Another runtime that stands in for Node.js refuses the option.
  if (process.versions['bun']) return [];
  const currentMb = Math.floor(heapLimit / 1_048_576);
  if (isDebug) writeStderrLine(`Current heap size ${currentMb.toFixed(2)} MB`);
  if (process.env[NO_RELAUNCH_VARIABLE] || targetMb <= currentMb) return [];
  if (isDebug) writeStderrLine(`Need to relaunch with more memory: ${targetMb.toFixed(2)} MB`);
  return [`--max-old-space-size=${targetMb}`];
}

/** Set by users who want one process only, and for the child, so that it starts no further one. */
const NO_RELAUNCH_VARIABLE = 'TARN_CODE_NO_RELAUNCH';

/** Runs this very program again with more options for its runtime and gives its exit code. */
export async function runProgramAgain(runtimeArguments: readonly string[]): Promise<number> {
  const [entryScript = '', ...programArguments] = process.argv.slice(1);
  await releaseDebuggerPort();
  const child = spawn(
    process.execPath,
    [...process.execArgv, ...runtimeArguments, entryScript, ...programArguments],
    {
      // The channel closes when this process is killed. Beside that it only tells of Ctrl-C.
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
      env: { ...process.env, [NO_RELAUNCH_VARIABLE]: String(process.pid) },
    },
  );
  const ended = waitForEnd(child);
  const stopListening = await passSignalsOn(child);
  try {
    return await ended;
  } finally {
    stopListening();
  }
}

/** The debugger is meant for the child, which gets the same port. */
async function releaseDebuggerPort(): Promise<void> {
  if (!process.execArgv.some(argument => argument.startsWith('--inspect'))) return;
  const { close } = await import('node:inspector');
  close();
}

/** What a terminal sends, it sends to both processes; what a program sends reaches only this one. */
async function passSignalsOn(child: ChildProcess): Promise<() => void> {
  const ignore = () => {};
  const profile = () => child.kill('SIGUSR1');
  process.on('SIGQUIT', ignore);
  // Without a listener, Node.js opens a debugger port in this process, which is of no use.
  if (process.platform !== 'win32') process.on('SIGUSR1', profile);
  const { registerSignalHandler } = await loadExitCleanup();
  const unregister = registerSignalHandler(signal => {
    if (signal !== 'SIGINT') child.kill(signal);
    // The child knows whether it has got this one, too.
    else if (child.connected) child.send(signal);
    return true;
  });
  return () => {
    unregister();
    process.off('SIGQUIT', ignore).off('SIGUSR1', profile);
  };
}

function waitForEnd(child: ChildProcess): Promise<number> {
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) => {
      if (signal === null) return resolve(code ?? 1);
      // As a shell reports it. Without this, a crash would look like success.
      const status = 128 + constants.signals[signal];
      restoreTerminal().then(() => resolve(status), reject);
    });
  });
}

/** A child that was killed could not do it. */
async function restoreTerminal(): Promise<void> {
  if (!process.stdin.isTTY) return;
  const { resetTerminalModes } = await import('../runtime/terminalReset.ts');
  resetTerminalModes();
  if (process.platform !== 'win32') {
    spawnSync('stty', ['sane'], { stdio: ['inherit', 'ignore', 'ignore'] });
  }
}

let hasWaitingParent = false;

/** Called once by every process that does the work itself: finds out whether a parent waits for it. */
export function followWaitingParent(): void {
  hasWaitingParent =
    process.connected && process.env[NO_RELAUNCH_VARIABLE] === String(process.ppid);
  if (!hasWaitingParent) return;
  // A `tarn` that runs in a shell of this one decides for itself.
  delete process.env[NO_RELAUNCH_VARIABLE];
  process.once('disconnect', () => void exitWith(128 + constants.signals.SIGHUP));
  process.on('message', message => {
    if (message !== 'SIGINT') return;
    void loadExitCleanup().then(it => it.receiveSignalFromParent(message));
  });
  process.channel?.unref();
}

/**
 * Ends the program so that it is started again. Gives false when there is no parent to do it: then
 * the user has to be told.
 */
export async function exitForRelaunch(
  code: typeof RELAUNCH_EXIT_CODE | typeof UPDATE_RELAUNCH_EXIT_CODE,
): Promise<false> {
  return hasWaitingParent ? exitWith(code) : false;
}
