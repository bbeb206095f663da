import { exitAfterCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { ServeHandle } from './serveHandle.ts';

/** The first signal lets everything come to its end, the second ends it. */
export function endBySignal(handle: ServeHandle, log: DaemonLog): void {
  let shuttingDown = false;
  let startupFailed = false;
  handle.runtimeReady.catch(() => {
    startupFailed = !shuttingDown;
  });
  registerSignalHandler(signal => {
    if (shuttingDown) {
      log.warn(`received ${signal} during drain — forcing exit`);
      handle.killAllSync();
      process.exit(1);
    }
    shuttingDown = true;
    log.warn(`received ${signal}, draining`);
    handle.close().then(
      () => exitAfterCleanup(startupFailed ? 1 : 0),
      error => {
        log.error('shutdown error', { error });
        return exitAfterCleanup(1);
      },
    );
    return true;
  });
}
