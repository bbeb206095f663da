import { registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import {
  writeStderrLineSafe,
  writeStdoutLine,
} from '@tarn-code/core/utils/process/standardStreams';
import { preResolveHomeEnvOverrides } from '../../config/environment/environment.ts';
import { createStderrLog, type DaemonLog } from '../log/daemonLog.ts';
import { runTarnServe, type ServeHandle } from './runTarnServe.ts';
import { describeServeOptions, parseServeOptions, ServeOptionError } from './serveOptions.ts';

/** `tarn serve`. Scripts wait for its first line, which tells the address. */
export async function runServeCommand(argv: readonly string[]): Promise<void> {
  if (argv.includes('--help') || argv.includes('-h'))
    return writeStdoutLine(describeServeOptions());
  guardBrokenPipes();
  // What the daemon's own files add to its environment is not for its agents: they read them, too.
  const env = { ...process.env };
  preResolveHomeEnvOverrides();
  const log = createStderrLog();
  let handle: ServeHandle;
  try {
    const options = parseServeOptions(argv, process.env);
    handle = await runTarnServe(options, { log, env, entryScript: process.argv[1] ?? '' });
  } catch (error) {
    if (!(error instanceof ServeOptionError)) throw error;
    writeStderrLineSafe(`tarn serve: ${error.message}`);
    process.exitCode = 1;
    return;
  }
  const { url, workspaceCwd, generatedToken } = handle;
  writeStdoutLine(`tarn serve: listening on ${url} (workspace ${workspaceCwd})`);
  if (generatedToken !== undefined) {
    writeStdoutLine(`tarn serve: clients need this token: ${url}/#token=${generatedToken}`);
  }
  endBySignal(handle, log);
}

/** The first signal lets everything come to its end, the second ends it. */
function endBySignal(handle: ServeHandle, log: DaemonLog): void {
  let isClosing = false;
  registerSignalHandler(signal => {
    if (isClosing) {
      log.warn(`received ${signal} during drain — forcing exit`);
      handle.killAllSync();
      process.exit(1);
    }
    isClosing = true;
    log.warn(`received ${signal}, draining`);
    handle.close().then(
      () => process.exit(0),
      error => {
        log.error(`shutdown error: ${getErrorMessage(error)}`, { error });
        process.exit(1);
      },
    );
    return true;
  });
}

/** `tarn serve | head -1` closes the output after the first line; the daemon goes on. */
function guardBrokenPipes(): void {
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EPIPE') throw error;
    });
  }
}
