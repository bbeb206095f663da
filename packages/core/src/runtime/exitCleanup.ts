// The one place that ends the process. A listener for a signal switches off the ending that Node.js
// does by itself, so one anywhere else can leave a program that the user can't stop.
import { fstatSync, readSync, statSync } from 'node:fs';
import { constants, devNull } from 'node:os';
import { isatty } from 'node:tty';
import { createDebugLogger, flushDebugLog } from '../log/debugLogger.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { hasLostOutput } from '../utils/process/standardStreams.ts';

export type EndingSignal = 'SIGINT' | 'SIGTERM' | 'SIGHUP';

interface Routine {
  run: () => unknown;
  isSync: boolean;
}

const ROUTINE_LIMIT_MS = 5_000;
const TOTAL_LIMIT_MS = 10_000;
const ENDING_SIGNALS: readonly EndingSignal[] = ['SIGINT', 'SIGTERM', 'SIGHUP'];

const logger = createDebugLogger('EXIT');

/** Oldest first. A routine leaves the list when it starts. */
const routines: Routine[] = [];
const lastWords: Array<() => void> = [];
const signalHandlers: Array<(signal: EndingSignal) => boolean> = [];

/** Adds work for the end of the process and gives a function that takes it back. */
export function registerCleanup(routine: () => unknown): () => void {
  return addTo(routines, { run: routine, isSync: false });
}

/** For lock files and terminal modes: also runs on a plain `process.exit`. */
export function registerSyncCleanup(routine: () => void): () => void {
  return addTo(routines, { run: routine, isSync: true });
}

/**
 * For what a reader waits for and the clean-up has not come to: it was too slow, or the user in a hurry. Who
 * says it in time takes it back.
 */
export function registerLastWords(say: () => void): () => void {
  return addTo(lastWords, say);
}

/**
 * For a front end that treats a signal differently: an interface for which Ctrl-C is a key, a
 * daemon that drains first. The newest handler is asked first; `true` keeps the process alive.
 */
export function registerSignalHandler(handler: (signal: EndingSignal) => boolean): () => void {
  return addTo(signalHandlers, handler);
}

/**
 * Runs every routine once, newest first. One that fails or hangs does not stop the others. A
 * caller during a run joins it.
 */
export function runExitCleanup(): Promise<void> {
  currentRun ??= Promise.resolve()
    .then(runRoutines)
    .finally(() => {
      currentRun = undefined;
    });
  return currentRun;
}

let currentRun: Promise<void> | undefined;

/** Work that could take long has to hurry then. */
export function isExitCleanupRunning(): boolean {
  return currentRun !== undefined;
}

async function runRoutines(): Promise<void> {
  const deadline = Date.now() + TOTAL_LIMIT_MS;
  for (let routine = routines.pop(); routine; routine = routines.pop()) {
    await runWithin(routine.run, Math.min(ROUTINE_LIMIT_MS, deadline - Date.now()));
  }
  await runWithin(flushDebugLog, Math.min(ROUTINE_LIMIT_MS, deadline - Date.now()));
}

/** Past the deadline a routine is still started, but the exit doesn't wait for it. */
async function runWithin(run: () => unknown, limit: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>(resolve => {
    timer = setTimeout(
      () => {
        logger.warn('An exit routine was too slow and is left behind.');
        resolve();
      },
      Math.max(limit, 0),
    );
  });
  try {
    await Promise.race([run(), late]);
  } catch (error) {
    logger.warn('An exit routine failed:', error);
  } finally {
    clearTimeout(timer);
  }
}

/** Cleans up, lets a slow reader of our output take the last of it, and ends the process. */
export async function exitAfterCleanup(code: number): Promise<never> {
  await runExitCleanup();
  await Promise.all([drain(process.stdout), drain(process.stderr)]);
  // At its exit Node.js sets back the terminal, and crashes when that is gone.
  if (terminals.some(stream => !isatty(stream))) dieBy('SIGHUP');
  // What was written last may have failed meanwhile, as on a full disk.
  process.exit(code || Number(hasLostOutput()));
}

/** Of the standard streams, those that were a terminal at the start. */
const terminals = [0, 1, 2].filter(stream => isatty(stream));

/** Writes to pipes are asynchronous: an exit would cut off what has not gone out yet. */
function drain(stream: NodeJS.WriteStream): Promise<void> {
  return new Promise(resolve => {
    if (stream.destroyed || !stream.writable) return resolve();
    stream.once('error', () => resolve());
    stream.write('', () => resolve());
  });
}

function addTo<T>(list: T[], entry: T): () => void {
  listenOnce();
  list.push(entry);
  return () => {
    const index = list.indexOf(entry);
    if (index >= 0) list.splice(index, 1);
  };
}

let isListening = false;

function listenOnce(): void {
  if (isListening) return;
  isListening = true;
  process.on('exit', runSyncRoutines);
  for (const signal of ENDING_SIGNALS) process.on(signal, onOwnSignal);
}

/**
 * For a signal that another process has got in our place. A terminal sends one to both: then it has been
 * acted on already, however late the other process tells of it.
 */
export async function receiveSignalFromParent(signal: EndingSignal): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, OWN_SIGNAL_MS));
  const own = ownSignals.findIndex(
    it => it.signal === signal && it.at > Date.now() - LATEST_WORD_MS,
  );
  if (own < 0) onSignal(signal);
  else ownSignals.splice(0, own + 1);
}

const OWN_SIGNAL_MS = 100;
const LATEST_WORD_MS = 10_000;

/** Those that this process got itself and of which its parent has not told yet. */
const ownSignals: Array<{ signal: EndingSignal; at: number }> = [];

function onOwnSignal(signal: EndingSignal): void {
  ownSignals.push({ signal, at: Date.now() });
  onSignal(signal);
}

/** On a busy machine a parent passes a signal on that much later. */
const SAME_SIGNAL_MS = 1_000;
let lastSignalAt = 0;
let signalsSeen = 0;

function onSignal(signal: EndingSignal): void {
  if (signal === 'SIGHUP' && isStartedByNohup()) return;
  const now = Date.now();
  const sinceLast = now - lastSignalAt;
  lastSignalAt = now;
  // Who ends a group of processes reaches this one directly and through its parent. That a terminal
  // goes away is told by the system, by the shell and by the parent.
  const isRepeated = signal === 'SIGHUP' || (signal === 'SIGTERM' && sinceLast < SAME_SIGNAL_MS);
  if (currentRun && isRepeated) return;
  signalsSeen += 1;
  // A user who asks a second time does not want to wait for the clean-up.
  if (currentRun && signalsSeen > 1) {
    runSyncRoutines();
    dieBy(signal);
  } else if (!signalHandlers.toReversed().some(handler => handler(signal))) {
    void runExitCleanup().then(() => dieBy(signal));
  }
}

/**
 * Node.js forgets at its start which signals it was told to ignore. What stays is the input: in a terminal,
 * `nohup` puts a null device there that can only be written to.
 */
function isStartedByNohup(): boolean {
  if (process.platform === 'win32' || !isNullDevice(0)) return false;
  try {
    readSync(0, Buffer.alloc(1));
    return false;
  } catch (error) {
    return hasErrorCode(error, 'EBADF');
  }
}

function isNullDevice(descriptor: number): boolean {
  try {
    return fstatSync(descriptor).rdev === statSync(devNull).rdev;
  } catch {
    // The input has been closed.
    return false;
  }
}

/**
 * For a program that has the terminal, or waits for one that has it. Other signals end a process at once
 * unless it listens: here only what can't wait is done before. A handler that gives `true` keeps it alive.
 */
export function followAbruptSignals(handler: (signal: NodeJS.Signals) => boolean): () => void {
  const onAbruptSignal = (signal: NodeJS.Signals) => {
    if (handler(signal)) return;
    runSyncRoutines();
    dieBy(signal);
  };
  // Who lets Node.js write a report or a snapshot on this signal does not want the end.
  const isTaken = process.listenerCount('SIGUSR2') > 0;
  const signals = ABRUPT_SIGNALS.filter(signal => signal !== 'SIGUSR2' || !isTaken);
  for (const signal of signals) process.on(signal, onAbruptSignal);
  return () => {
    for (const signal of signals) process.off(signal, onAbruptSignal);
  };
}

/** Faults of the program raise the rest: it could not go on to the listener. */
const ABRUPT_SIGNALS = [
  'SIGQUIT',
  'SIGABRT',
  'SIGALRM',
  'SIGVTALRM',
  'SIGUSR2',
  'SIGXCPU',
  'SIGXFSZ',
  'SIGIO',
  'SIGPWR',
] as const satisfies readonly NodeJS.Signals[];

/** The parent must see a death by signal: a shell stops its loop then. */
function dieBy(signal: NodeJS.Signals): void {
  sayLastWords();
  // Some have two names, such as SIGABRT and SIGIOT, and a library may listen to the other one.
  const { signals } = constants;
  for (const name of Object.keys(signals) as NodeJS.Signals[]) {
    if (signals[name] === signals[signal]) process.removeAllListeners(name);
  }
  try {
    process.kill(process.pid, signal);
  } catch {
    // Windows delivers signals that it can't send.
    process.exit(1);
  }
}

function runSyncRoutines(): void {
  sayLastWords();
  for (const { run, isSync } of routines.splice(0).reverse()) if (isSync) runAtOnce(run);
}

function sayLastWords(): void {
  for (const say of lastWords.splice(0)) runAtOnce(say);
}

function runAtOnce(run: () => unknown): void {
  try {
    run();
  } catch (error) {
    logger.warn('An exit routine failed:', error);
  }
}
