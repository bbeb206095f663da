import { unregisterSessionModel } from '../runtime/sessionModels.ts';
import { finalizeRecording } from '../sessions/recording/settleChatRecording.ts';
import { debugLogger } from './computedValues.ts';
import type { Config } from './config.ts';
import { getServiceRows } from './sessionServices.ts';

export interface ShutdownOptions {
  /** On unless said otherwise. A host that ends one session of several keeps it running. */
  shutdownTelemetry?: boolean;
  /** The host closes the transcript itself. */
  skipSessionWriter?: boolean;
  /** Fail when something could not be released. */
  strictResourceCleanup?: boolean;
}

/** Ends the session. Each step runs whatever became of the others; a second call does no harm. */
export async function shutdown(config: Config, options: ShutdownOptions = {}): Promise<void> {
  config.shutdownRequested = true;
  // A start that is under way stops at its next step. Before that its services are still to come.
  await settled(config.initializationPromise);

  const failures = await runSteps([
    ['session end hooks', () => fireSessionEnd(config)],
    ...getServiceSteps(config, 'stop'),
    ['session writer', () => (options.skipSessionWriter ? undefined : endRecording(config))],
    ['session restore', () => config.clearSessionRestoreProjection()],
    ['session registry', () => config.unregisterSessionRegistry()],
    ['resources', () => config.shutdownResources(true)],
    [
      'telemetry',
      () => (options.shutdownTelemetry === false ? undefined : config.telemetry?.shutdown()),
    ],
  ]);
  unregisterSessionModel(config.getSessionId());
  config.unregisterExitCleanup?.();
  if (options.strictResourceCleanup) throwTogether(failures);
}

export async function shutdownResources(
  config: Config,
  waitForInitialization: boolean,
): Promise<void> {
  if (waitForInitialization) {
    await settled(config.initializationPromise);
  } else if (config.initializationPromise && !config.initializationSettled) {
    return config.scheduleResourceShutdownAfterInitialization();
  }
  await config.runResourceShutdown();
}

/** What a start is still making can only be released when it has ended. */
export function scheduleResourceShutdownAfterInitialization(config: Config): void {
  if (config.resourceShutdownAfterInitializationScheduled || !config.initializationPromise) return;
  config.resourceShutdownAfterInitializationScheduled = true;
  settled(config.initializationPromise)
    .then(() => config.runResourceShutdown())
    .catch(error => debugLogger.error('Deferred Config resource cleanup failed:', error));
}

export function runResourceShutdown(config: Config): Promise<void> {
  if (config.resourceShutdownPromise) return config.resourceShutdownPromise;
  const run = shutdownResourcesOnce(config).finally(() => {
    if (config.resourceShutdownPromise === run) config.resourceShutdownPromise = undefined;
  });
  config.resourceShutdownPromise = run;
  return run;
}

async function shutdownResourcesOnce(config: Config): Promise<void> {
  const owned = config.ownedResources.splice(0).reverse();
  throwTogether(
    await runSteps([
      ['memory checks', () => config.getMemoryPressureMonitor()?.stop()],
      ...getServiceSteps(config, 'release'),
      ...owned.map(it => [it.name, () => it.release()] satisfies Step),
    ]),
  );
}

/** The last service first: it may still need the others. */
export function getServiceSteps(
  config: Config,
  how: 'stop' | 'release',
  rows: ReturnType<typeof getServiceRows> = getServiceRows(),
): Step[] {
  return rows.toReversed().flatMap(([name, row]) => {
    const service = config[name];
    const end: ((service: never) => unknown) | undefined = row[how];
    return service && end ? [[name, () => end(service as never)] satisfies Step] : [];
  });
}

async function fireSessionEnd(config: Config): Promise<void> {
  if (config.sessionEndReported) return;
  config.sessionEndReported = true;
  await config.getHookSystem()?.fireSessionEndEvent('exit');
}

export async function endRecording(config: Config): Promise<void> {
  finalizeRecording(config);
  await config.closeSessionWriter();
}

type Step = [name: string, run: () => unknown];

export async function runSteps(steps: readonly Step[]): Promise<unknown[]> {
  const failures: unknown[] = [];
  for (const [name, run] of steps) {
    try {
      await run();
    } catch (error) {
      debugLogger.error(`Ending the session: ${name} failed:`, error);
      failures.push(error);
    }
  }
  return failures;
}

function throwTogether(failures: readonly unknown[]): void {
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, 'Config resource cleanup failed');
}

async function settled(run: Promise<void> | undefined): Promise<void> {
  try {
    await run;
  } catch {
    // The caller that started the session has been told.
  }
}
