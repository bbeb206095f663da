// The program runs twice: a small parent waits for a child with a larger heap, which does the work.
// The child can ask to be started again. The user waits for the parent first, so it loads nothing
// before the child is on its way.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { Socket } from 'node:net';
import { constants } from 'node:os';
import { getHeapStatistics } from 'node:v8';
import { getHeapOptions, getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import {
  writeStderrLine,
  writeStderrLineSafe,
} from '@tarn-code/core/utils/process/standardStreams';
import {
  NO_RELAUNCH_VARIABLE,
  nameParent,
  PARENT_DESCRIPTOR,
  RELAUNCH_EXIT_CODE,
  type RelaunchWish,
  UPDATE_RELAUNCH_EXIT_CODE,
  type WordToChild,
  type WordToParent,
} from '../runtime/waitingParent.ts';
import { openWordChannel, type WordChannel } from '../runtime/wordChannel.ts';
import type { ChildWatch } from './childWatch.ts';

export interface RelaunchOptions {
  /** Updates the program and gives the exit code to end with. */
  onUpdateRelaunch?: (isRelaunch: true) => Promise<number>;
}

/** Runs the child until it no longer asks for another start, and ends as it has ended. */
export async function relaunchOnExitCode(
  runner: () => Promise<number>,
  options: RelaunchOptions = {},
): Promise<never> {
  try {
    return await exitWith(await runToEnd(runner, options));
  } catch (error) {
    process.stdin.resume();
    writeStderrLineSafe('Fatal error: Failed to relaunch the CLI process.');
    writeStderrLineSafe(error instanceof Error ? error.message : String(error));
    return exitWith(1);
  }
}

/** Gives the exit code of the last start. */
export async function runToEnd(
  runner: () => Promise<number>,
  { onUpdateRelaunch }: RelaunchOptions,
): Promise<number> {
  let code = await runner();
  while (code === RELAUNCH_EXIT_CODE) code = await runner();
  return code === UPDATE_RELAUNCH_EXIT_CODE && onUpdateRelaunch ? onUpdateRelaunch(true) : code;
}

function loadExitCleanup(): Promise<typeof import('@tarn-code/core/runtime/exitCleanup')> {
  return import('@tarn-code/core/runtime/exitCleanup');
}

async function exitWith(code: number): Promise<never> {
  const { exitAfterCleanup } = await loadExitCleanup();
  return exitAfterCleanup(code);
}

/** The memory options for a child, when this process has less heap than the machine allows. */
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
  return getHeapOptions(targetMb);
}

/**
 * For programs without a screen: a process that computes for long hears no signal, so another one hears them in
 * its place. Returns in the process that does the work.
 */
export async function letParentHearSignals(): Promise<void> {
  const isAlone = process.env[NO_RELAUNCH_VARIABLE] || process.versions['bun'];
  if (isAlone || process.platform === 'win32') return;
  await relaunchOnExitCode(() => runProgramAgain([], { mayEndSlowly: true }));
}

export interface ProgramStart {
  /** As long as it reacts, it is never ended by force. */
  mayEndSlowly?: boolean;
  /** Those of this process, unless they say otherwise. */
  programArguments?: readonly string[];
  /** Gets what the child tells about its next start. */
  onWish?: (wish: RelaunchWish) => void;
  /** Called when a signal has ended the child before it could act on one. */
  onLostStart?: () => Promise<void>;
}

/** Runs this very program again with more options for its runtime and gives its exit code. */
export async function runProgramAgain(
  runtimeArguments: readonly string[],
  {
    programArguments = process.argv.slice(2),
    onWish,
    onLostStart,
    mayEndSlowly = false,
  }: ProgramStart = {},
): Promise<number> {
  const entryScript = process.argv[1] ?? '';
  await releaseDebuggerPort();
  const takeSignals = holdSignals();
  const child = spawn(
    process.execPath,
    [...process.execArgv, ...runtimeArguments, entryScript, ...programArguments],
    {
      // The last one closes when this process is killed. Beside that it only tells of Ctrl-C. Where that makes
      // a difference, on Windows, the child has to be able to read and write at the same time.
      stdio: ['inherit', 'inherit', 'inherit', 'overlapped'],
      env: { ...process.env, [NO_RELAUNCH_VARIABLE]: nameParent(process.pid) },
    },
  );
  const ended = waitForEnd(child);
  const socket = child.stdio?.[PARENT_DESCRIPTOR];
  // It could not be started, which is told in a moment.
  if (!(socket instanceof Socket)) return ended;
  let isAtWork = false;
  const { watch, channel, dispose } = await guardChild(child, socket, mayEndSlowly, word => {
    if (word.relaunch) onWish?.(word.relaunch);
    if (word.isAtWork) isAtWork = true;
  });
  for (const signal of takeSignals()) child.kill(signal);
  // Node.js makes this stream when a line such as that to the child closes, and then the user would wait for it.
  void process.stderr;
  try {
    const status = await ended;
    // What it has said may come after its end.
    if (child.signalCode) await channel.closed;
    const needsTerminal = child.signalCode || (await watch.hasChangedTerminal());
    const takesOutput = !needsTerminal || (await restoreTerminal());
    if (takesOutput && child.signalCode && !ORDERLY_ENDS.has(child.signalCode)) watch.reportLoss();
    if (child.signalCode && !isAtWork) await onLostStart?.();
    return status;
  } finally {
    dispose();
  }
}

/** After these the child has cleaned up. */
const ORDERLY_ENDS: ReadonlySet<NodeJS.Signals> = new Set(['SIGINT', 'SIGTERM', 'SIGHUP']);

/** Those that come while this process can't pass them on yet. */
function holdSignals(): () => NodeJS.Signals[] {
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
  const held: NodeJS.Signals[] = [];
  const hold = (signal: NodeJS.Signals) => void held.push(signal);
  for (const signal of signals) process.on(signal, hold);
  return () => {
    for (const signal of signals) process.off(signal, hold);
    return held;
  };
}

/** The debugger is meant for the child, which gets the same port. */
async function releaseDebuggerPort(): Promise<void> {
  if (!process.execArgv.some(argument => argument.startsWith('--inspect'))) return;
  const { close } = await import('node:inspector');
  close();
}

interface ChildGuard {
  watch: ChildWatch;
  channel: WordChannel<WordToChild>;
  dispose: () => void;
}

/** What a terminal sends, it sends to both processes; what a program sends reaches only this one. */
async function guardChild(
  child: ChildProcess,
  socket: Socket,
  mayEndSlowly: boolean,
  hear: (word: WordToParent) => void,
): Promise<ChildGuard> {
  const ignore = () => {};
  const profile = () => child.kill('SIGUSR1');
  process.on('SIGQUIT', ignore);
  // Without a listener, Node.js opens a debugger port in this process, which is of no use.
  if (process.platform !== 'win32') process.on('SIGUSR1', profile);
  const [{ followAbruptSignals, registerSignalHandler }, { ChildWatch }] = await Promise.all([
    loadExitCleanup(),
    import('./childWatch.ts'),
  ]);
  // What the child has said meanwhile has waited in the socket.
  const channel = openWordChannel<WordToChild, WordToParent>(socket, word => {
    hear(word);
    watch.hear(word);
  });
  const watch = new ChildWatch(child, channel, mayEndSlowly);
  const passOn = (signal: NodeJS.Signals) => {
    watch.passOn(signal);
    return true;
  };
  const stopListening = [registerSignalHandler(passOn), followAbruptSignals(passOn)];
  const endTogether = bindToThisProcess(child);
  return {
    watch,
    channel,
    dispose: () => {
      endTogether();
      watch.dispose();
      for (const stop of stopListening) stop();
      process.off('SIGQUIT', ignore).off('SIGUSR1', profile);
    },
  };
}

/** When this process is killed, the child hears of it only as long as it reacts. */
function bindToThisProcess({ pid }: ChildProcess): () => void {
  let release: (() => void) | undefined;
  let isOver = false;
  const timer = setTimeout(async () => {
    const { endWithOwner, mayOutliveOwner, prepareEndWithOwner } = await import(
      '@tarn-code/core/runtime/endWithOwner'
    );
    if (isOver || pid === undefined) return;
    // It hears of the end, too, and has last steps of its own to take.
    prepareEndWithOwner(LONGEST_END_SECONDS);
    endWithOwner(pid);
    release = () => mayOutliveOwner(pid);
  }, START_MS);
  return () => {
    isOver = true;
    clearTimeout(timer);
    release?.();
  };
}

/** The user waits for the child meanwhile, and short runs end before. */
const START_MS = 3_000;
const LONGEST_END_SECONDS = 15;

function waitForEnd(child: ChildProcess): Promise<number> {
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) =>
      // As a shell reports it. Without this, a crash would look like success.
      resolve(signal === null ? (code ?? 1) : 128 + constants.signals[signal]),
    );
  });
}

/** A child that was killed could not do it. Gives false when the terminal takes no output. */
async function restoreTerminal(): Promise<boolean> {
  if (!process.stdin.isTTY) return true;
  const { RESET_SEQUENCES, resetTerminalModes } = await import('../runtime/terminalReset.ts');
  if (process.platform === 'win32') {
    resetTerminalModes();
    return true;
  }
  // Another process does it: a line that hangs would hold this one for ever.
  const program = `test ! -t 1 || printf %s "$1"; exec stty sane`;
  const { signal } = spawnSync('sh', ['-c', program, 'sh', RESET_SEQUENCES], {
    stdio: ['inherit', 'inherit', 'ignore'],
    timeout: LONGEST_RESTORE_MS,
    killSignal: 'SIGKILL',
  });
  return signal !== 'SIGKILL';
}

const LONGEST_RESTORE_MS = 2_000;
