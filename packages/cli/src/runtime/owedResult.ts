/**
 * Programs that ask for JSON get a `result` in any case, also when `tarn` is told to end before it has
 * begun to work. Loads next to nothing, since that may be in its first moments.
 */
import { registerCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';

/** Writes it if a signal ends the process before another one takes the result over. */
let write: (() => unknown) | undefined;
let isListening = false;

export function oweResult(writeCancelled: () => unknown): void {
  write = writeCancelled;
  if (isListening) return;
  isListening = true;
  registerSignalHandler(() => {
    // The newest routine runs first, and the others may take their time.
    if (write) registerCleanup(write);
    write = undefined;
    return false;
  });
}

/** True for the first who asks: it has to write the result, and nobody else may. */
export function takeOverResult(): boolean {
  const isOwed = write !== undefined;
  write = undefined;
  return isOwed;
}
