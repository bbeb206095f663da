import { exitAfterCleanup, registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import {
  writeStderrLineSafe,
  writeStdoutLine,
} from '@tarn-code/core/utils/process/standardStreams';
import { preResolveHomeEnvOverrides } from '../../config/environment/environment.ts';
import { isMissingProgramFile, noteProgramUpdate } from '../http/programUpdate.ts';
import { createDaemonLog, type DaemonLog } from '../log/daemonLog.ts';
import { runTarnServe } from './runTarnServe.ts';
import { RUNTIME_STARTUP_CANCELLED_MESSAGE } from './runtimeStartup.ts';
import type { ServeHandle } from './serveHandle.ts';
import {
  describeServeOptions,
  parseServeOptions,
  ServeOptionError,
  type ServeOptions,
} from './serveOptions.ts';
import { endBySignal } from './serveSignals.ts';

/** `tarn serve`. Scripts wait for its first line, which tells the address. */
export async function runServeCommand(argv: readonly string[]): Promise<void> {
  if (argv.includes('--help') || argv.includes('-h'))
    return writeStdoutLine(describeServeOptions());
  installServeBrokenPipeGuard();
  // What the daemon's own files add to its environment is not for its agents: they read them, too.
  const env = { ...process.env };
  preResolveHomeEnvOverrides();
  const log = createDaemonLog();
  // The first routine runs last, when all others have told of their end.
  registerCleanup(() => log.close());
  let options: ServeOptions;
  let handle: ServeHandle;
  try {
    options = parseServeOptions(argv, process.env);
    handle = await runTarnServe(options, { log, env, entryScript: process.argv[1] ?? '' });
  } catch (error) {
    if (!(error instanceof ServeOptionError)) throw error;
    writeStderrLineSafe(`tarn serve: ${error.message}`);
    process.exitCode = 1;
    return;
  }
  endBySignal(handle, log);
  surviveProgramUpdate(log);
  const { url, workspaceCwd, generatedToken } = handle;
  writeStdoutLine(`tarn serve: listening on ${url} (workspace ${workspaceCwd})`);
  if (generatedToken !== undefined) {
    writeStdoutLine(`tarn serve: clients need this token: ${url}/#token=${generatedToken}`);
  }
  await waitForServeRuntimeOrExit(handle);
  const { startDaemonLogFile } = await import('../log/startDaemonLogFile.ts');
  await startDaemonLogFile(log, options, handle);
  const { emitHeadlessYoloWarning, writeServeWarnings } = await import('./serveWarnings.ts');
  writeServeWarnings(argv, options);
  await emitHeadlessYoloWarning();
}

async function waitForServeRuntimeOrExit({ runtimeReady, close }: ServeHandle): Promise<void> {
  try {
    await runtimeReady;
  } catch (error) {
    const message = getErrorMessage(error);
    // The daemon was ended while it started.
    if (message === RUNTIME_STARTUP_CANCELLED_MESSAGE) return;
    writeStderrLineSafe(`tarn serve: runtime startup failed after listener was ready: ${message}`);
    await close().catch(() => {});
    await exitAfterCleanup(1);
  }
}

/**
 * The package may be replaced under a daemon that runs. What needs a file of it that is gone fails, and all else
 * goes on: the sessions are worth more than a clean end. A promise without a listener ends no daemon either.
 */
function surviveProgramUpdate(log: DaemonLog): void {
  process.on('unhandledRejection', reason => {
    if (isMissingProgramFile(reason)) return noteProgramUpdate();
    log.error('unexpected error', { error: reason });
  });
  const endProcess = process.listeners('uncaughtException');
  process.removeAllListeners('uncaughtException');
  process.on('uncaughtException', (error, origin) => {
    if (isMissingProgramFile(error)) return noteProgramUpdate();
    log.error('unexpected error, the daemon ends', { error });
    for (const end of endProcess) end(error, origin);
  });
}

/** `tarn serve | head -1` closes the output after the first line; the daemon goes on. */
function installServeBrokenPipeGuard(): void {
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EPIPE') throw error;
    });
  }
}
