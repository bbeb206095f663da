import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { normalizeError } from '@tarn-code/core/utils/errors/errors';
import {
  StandardOutputError,
  writeStderrLineSafe,
} from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { resetTerminalModes } from '../runtime/terminalReset.ts';

/**
 * Reports an exception that no code caught and ends the process. `log` says whether it could write
 * the error down.
 */
export function reportCrash(thrown: unknown, log: (error: Error) => boolean = () => false): void {
  if (isExpectedPtyRaceError(thrown)) return;
  if (isCrashing) process.exit(1);
  isCrashing = true;
  const error = normalizeError(thrown);
  const logged = log(error) ? ' (logged to debug file)' : '';
  // The program that started this one must not take the end of the interface for a good end.
  process.exitCode = 1;
  resetTerminalModes();
  const details = sanitizeTerminalText(hideUsedKeys(error.stack ?? error.message));
  writeStderrLineSafe(
    // A full disk is no fault of the program.
    error instanceof StandardOutputError
      ? error.message
      : `\nFatal: uncaught exception${logged}\n${details}`,
  );
  import('@tarn-code/core/runtime/exitCleanup').then(
    ({ exitAfterCleanup }) => exitAfterCleanup(1),
    () => process.exit(1),
  );
}

/** A second exception, perhaps out of the clean-up, ends the process at once. */
let isCrashing = false;

/**
 * A pseudo-terminal whose child has just ended can neither be read nor resized any more. Both fail
 * where no caller can catch it.
 */
export function isExpectedPtyRaceError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code, syscall }: NodeJS.ErrnoException = error;
  if (code === undefined) return /^ioctl\(2\) failed, (?:EIO|EBADF)$/.test(error.message);
  return (code === 'EIO' || code === 'EBADF') && (syscall === 'read' || syscall === 'ioctl');
}
