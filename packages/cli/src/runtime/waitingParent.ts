/**
 * A small parent may wait for this process, and start it again when asked to. See `entry/relaunch.ts` for
 * its side.
 */
import { Socket } from 'node:net';
import { constants } from 'node:os';
import { openWordChannel, type WordChannel } from './wordChannel.ts';

/** The child asks to be started again. */
export const RELAUNCH_EXIT_CODE = 90;
/** The child asks to be started again after an update. */
export const UPDATE_RELAUNCH_EXIT_CODE = 91;

/** Set by users who want one process only, and for the child, so that it starts no further one. */
export const NO_RELAUNCH_VARIABLE = 'TARN_CODE_NO_RELAUNCH';
/** What it says in that child. Users write something shorter, such as `1`. */
export function nameParent(pid: number): string {
  return `parent ${pid}`;
}
/** Where the child finds the line to its parent. */
export const PARENT_DESCRIPTOR = 3;
/** A program around this one takes care of updates when it ends with their exit code. */
const HOST_UPDATE_RELAUNCH_VARIABLE = 'TARN_CODE_HOST_UPDATE_RELAUNCH';

/** How to go on after the update. Without one the program just ends. */
export interface RelaunchWish {
  /** Nothing was said yet in a session without one. */
  sessionId?: string;
}

/** What this process tells its parent. */
export interface WordToParent {
  relaunch?: RelaunchWish;
  /** Signals are dealt with here from now on. */
  isAtWork?: boolean;
  terminal?: TerminalUse;
  /** Where the number of the program stands that has got the terminal; empty when that has ended. */
  borrowerFile?: string;
  /** The answer to a question, with what only this process knows and its parent needs if it is lost. */
  isAwake?: boolean;
  farewell?: Farewell;
  hasKeyFlags?: boolean;
}

/** Who reads the keys: the interface, or a program for which it has made room. */
export type TerminalUse = 'held' | 'lent' | 'free';

/** How to go on with the session, which may have no transcript yet. */
export interface Farewell {
  text: string;
  transcript: string;
}

/**
 * What the parent tells. While this process does not react, the terminal makes a signal of Ctrl+C instead
 * of a key, so that the parent gets it.
 */
export type WordToChild = 'SIGINT' | 'are you awake?' | 'keys are signals' | 'keys are yours';

/** An interface that reads the keys of the terminal. */
interface KeyReader {
  hasKeyFlags: () => boolean;
  onKeysAreSignals: (areSignals: boolean) => void;
}

let parent: WordChannel<WordToParent> | undefined;
let keyReader: KeyReader | undefined;
let describeFarewell: (() => Farewell | undefined) | undefined;

/** Called once by every process that does the work itself: finds out whether a parent waits for it. */
export function followWaitingParent(): void {
  if (process.env[NO_RELAUNCH_VARIABLE] !== nameParent(process.ppid)) return;
  // A `tarn` that runs in a shell of this one decides for itself.
  delete process.env[NO_RELAUNCH_VARIABLE];
  const socket = new Socket({ fd: PARENT_DESCRIPTOR, readable: true, writable: true });
  parent = openWordChannel(socket, (word: WordToChild) => {
    if (word === 'keys are signals') return keyReader?.onKeysAreSignals(true);
    if (word === 'keys are yours') return keyReader?.onKeysAreSignals(false);
    tellParent({
      isAwake: true,
      farewell: describeFarewell?.(),
      hasKeyFlags: keyReader?.hasKeyFlags(),
    });
    if (word === 'SIGINT') void loadExitCleanup().then(it => it.receiveSignalFromParent(word));
  });
  void parent.closed.then(() => exitWith(128 + constants.signals.SIGHUP));
  socket.unref();
  tellParent({ isAtWork: true });
}

export function followKeys(reader: KeyReader): () => void {
  keyReader = reader;
  return () => {
    if (keyReader === reader) keyReader = undefined;
  };
}

export function tellTerminal(terminal: TerminalUse): void {
  tellParent({ terminal });
}

/** While this process waits for that program, only the parent hears signals. */
export function tellBorrower(pidFile: string | undefined): void {
  tellParent({ borrowerFile: pidFile ?? '' });
}

/**
 * What the user reads when this process is lost and can't say it. Gives a function that tells it at once: the
 * parent asks only now and then.
 */
export function keepFarewell(describe: () => Farewell | undefined): () => void {
  describeFarewell = describe;
  return () => tellParent({ farewell: describe() });
}

/** A parent that has just died needs no word. */
function tellParent(word: WordToParent): void {
  parent?.tell(word);
}

export function isUpdatedByHost(): boolean {
  return Boolean(process.env[HOST_UPDATE_RELAUNCH_VARIABLE]);
}

export function isAwaitedByParent(): boolean {
  return parent !== undefined;
}

export function canRelaunchAfterUpdate(): boolean {
  return isAwaitedByParent() || isUpdatedByHost();
}

/**
 * Ends the program so that it is started again. Gives false when neither a parent nor a host does
 * it: then the user has to be told.
 */
export async function exitForRelaunch(
  code: typeof RELAUNCH_EXIT_CODE | typeof UPDATE_RELAUNCH_EXIT_CODE,
  wish?: RelaunchWish,
): Promise<false> {
  const isExpected =
    code === UPDATE_RELAUNCH_EXIT_CODE ? canRelaunchAfterUpdate() : isAwaitedByParent();
  if (!isExpected) return false;
  const telling = parent;
  if (telling && wish) await new Promise<void>(told => telling.tell({ relaunch: wish }, told));
  // The interface ends by itself meanwhile, and would say that all is done.
  process.exitCode = code;
  return exitWith(code);
}

/** Has the parent update the program when the session has ended, whenever that is. */
export function updateAfterExit(): void {
  if (canRelaunchAfterUpdate()) process.exitCode = UPDATE_RELAUNCH_EXIT_CODE;
}

function loadExitCleanup(): Promise<typeof import('@tarn-code/core/runtime/exitCleanup')> {
  return import('@tarn-code/core/runtime/exitCleanup');
}

async function exitWith(code: number): Promise<never> {
  const { exitAfterCleanup } = await loadExitCleanup();
  return exitAfterCleanup(code);
}
