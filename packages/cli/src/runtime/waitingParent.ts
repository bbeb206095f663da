/**
 * A small parent may wait for this process, and start it again when asked to. See `entry/relaunch.ts` for
 * its side.
 */
import { constants } from 'node:os';

/** The child asks to be started again. */
export const RELAUNCH_EXIT_CODE = 90;
/** The child asks to be started again after an update. */
export const UPDATE_RELAUNCH_EXIT_CODE = 91;

/** Set by users who want one process only, and for the child, so that it starts no further one. */
export const NO_RELAUNCH_VARIABLE = 'TARN_CODE_NO_RELAUNCH';
/** A program around this one takes care of updates when it ends with their exit code. */
const HOST_UPDATE_RELAUNCH_VARIABLE = 'TARN_CODE_HOST_UPDATE_RELAUNCH';

/** How to go on after the update. Without one the program just ends. */
export interface RelaunchWish {
  /** Nothing was said yet in a session without one. */
  sessionId?: string;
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
    process.send?.({ isAwake: true }, () => {});
    void loadExitCleanup().then(it => it.receiveSignalFromParent(message));
  });
  process.channel?.unref();
  // Signals are dealt with here from now on. A parent that has just died needs no word.
  process.send?.({ isAtWork: true }, () => {});
}

export function isUpdatedByHost(): boolean {
  return Boolean(process.env[HOST_UPDATE_RELAUNCH_VARIABLE]);
}

export function canRelaunchAfterUpdate(): boolean {
  return hasWaitingParent || isUpdatedByHost();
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
    code === UPDATE_RELAUNCH_EXIT_CODE ? canRelaunchAfterUpdate() : hasWaitingParent;
  if (!isExpected) return false;
  if (hasWaitingParent && wish) {
    await new Promise(sent => process.send?.({ relaunch: wish }, sent));
  }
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
