import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { endHostedServices } from '../services/hostedService.ts';

type Runtimes = Pick<ServeDaemon, 'registry' | 'log'>;

/** Lets all agents store their sessions. One failure stops no other end. */
export async function endRuntimes({ registry, log }: Runtimes): Promise<void> {
  const noteFailure = noteFailureIn(log);
  const runtimes = registry.listManaged();
  for (const { generationGuard } of runtimes) generationGuard.close();
  await Promise.all(
    runtimes.map(async runtime => {
      await runtime.bridge.shutdown().catch(error => noteFailure(runtime.workspaceCwd, error));
      await endHostedServices(runtime, noteFailure);
    }),
  );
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
