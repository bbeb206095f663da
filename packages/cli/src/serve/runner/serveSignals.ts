import { exitAfterCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import type { ConnectableLog } from '../log/daemonLog.ts';
import type { ServeHandle } from './serveHandle.ts';

/** The first signal lets everything come to its end, the second ends it. */
export function endBySignal(handle: ServeHandle, log: ConnectableLog): void {
  let shuttingDown = false;
  let startupFailed = false;
  handle.runtimeReady.catch(() => {
    startupFailed = !shuttingDown;
  });
  registerSignalHandler(signal => {
    if (shuttingDown) {
      log.warn(`received ${signal} during drain — forcing exit`);
      handle.killAllSync();
      void endAfterLog(log);
      return true;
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

/** The log says why everything was ended, but holds the exit only for a moment. */
async function endAfterLog(log: ConnectableLog): Promise<void> {
  const written = Promise.resolve(log.close());
  await withTimeLimit(written, LOG_LIMIT_MS, () => new Error('late')).catch(() => {});
  process.exit(1);
}

const LOG_LIMIT_MS = 500;
