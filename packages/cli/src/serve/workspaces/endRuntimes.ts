import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { disposeRuntime } from './disposeRuntime.ts';

type Runtimes = Pick<ServeDaemon, 'registry' | 'log'>;

/** Lets all agents store their sessions. One failure stops no other end. */
export async function endRuntimes({ registry, log }: Runtimes): Promise<void> {
  const runtimes = registry.listManaged();
  for (const { generationGuard } of runtimes) generationGuard.close();
  await Promise.all(runtimes.map(runtime => disposeRuntime({ log }, runtime, 'daemon_shutdown')));
}

/** One agent that can't be ended must not save the others. */
export function killRuntimes({ registry, log }: Runtimes): void {
  for (const { bridge } of registry.listManaged()) {
    try {
      bridge.killAllSync();
    } catch (error) {
      log.error('force-kill error', { error });
    }
  }
}

export function noteFailureIn(log: DaemonLog) {
  return (name: string, error: unknown) =>
    log.error(`${name} did not end: ${getErrorMessage(error)}`);
}
