import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

/** The last stop of an error: one report, and the end of the process with its status. */
export async function handleCriticalError(thrown: unknown): Promise<never> {
  const [{ AlreadyReportedError, FatalConfigError, FatalError }, { exitAfterCleanup }] =
    await Promise.all([
      import('@tarn-code/core/utils/errors/fatalErrors'),
      import('@tarn-code/core/runtime/exitCleanup'),
    ]);
  const error = isFolderGone(thrown)
    ? new FatalConfigError('The current folder does not exist any more. Change to another one.')
    : thrown;
  if (error instanceof FatalError) {
    const isColored = process.stderr.isTTY && !process.env['NO_COLOR'];
    writeStderrLineSafe(isColored ? `\x1b[31m${error.message}\x1b[0m` : error.message);
    return exitAfterCleanup(error.exitCode);
  }
  if (error instanceof AlreadyReportedError) return exitAfterCleanup(error.exitCode);
  writeStderrLineSafe(`An unexpected critical error occurred:\n${describeThrown(error)}`);
  return exitAfterCleanup(1);
}

/**
 * Everything that asks for the current folder then fails: the parser of the arguments, git, the
 * settings.
 */
function isFolderGone(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error && error.syscall === 'uv_cwd';
}

/** The stack, which begins with the message. */
export function describeThrown(value: unknown): string {
  return value instanceof Error ? (value.stack ?? value.message) : String(value);
}
