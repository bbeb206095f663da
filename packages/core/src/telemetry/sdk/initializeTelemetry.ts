/** Starts and ends telemetry, once for the process. While it is off, nothing behind this file is loaded. */
import type { TelemetrySettings } from '../../config/valueTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { TelemetryConfig } from '../telemetryConfig.ts';
import type { StartedTelemetry } from './sdkImplementation.ts';

/** The session's `Config`. */
export type TelemetryHost = Omit<TelemetryConfig, 'getTelemetrySettings'> & {
  getTelemetrySettings(): TelemetrySettings;
  getTelemetryEnabled(): boolean;
  getOutboundCorrelationPropagateTraceContext(): boolean;
  /** For the user. */
  warnings: string[];
};

let running: StartedTelemetry | undefined;
let telemetryInitPromise: Promise<void> | undefined;

/** Never fails: a broken collector is no reason to have no session. */
export function initializeTelemetry(config: TelemetryHost): Promise<void> {
  if (running || !config.getTelemetryEnabled()) return Promise.resolve();
  telemetryInitPromise ??= start(config).finally(() => {
    telemetryInitPromise = undefined;
  });
  return telemetryInitPromise;
}

async function start(config: TelemetryHost): Promise<void> {
  const logger = createDebugLogger('OTEL');
  try {
    const { startTelemetrySdk } = await import('./sdkImplementation.ts');
    running = await startTelemetrySdk(config);
    if (running) logger.debug('OpenTelemetry SDK started successfully.');
  } catch (error) {
    logger.error('Error starting OpenTelemetry SDK:', error);
  }
}

/** Sends what there is, and waits for a collector that does not answer for a moment only. */
export async function shutdownTelemetry(): Promise<void> {
  await telemetryInitPromise;
  const ended = running;
  running = undefined;
  if (!ended) return;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>(resolve => {
    timer = setTimeout(() => {
      createDebugLogger('OTEL').error('Telemetry could not be sent: the collector did not answer.');
      resolve();
    }, SHUTDOWN_TIMEOUT_MS);
  });
  await Promise.race([ended.shutdown(), late]);
  clearTimeout(timer);
}

const SHUTDOWN_TIMEOUT_MS = 3_000;

/** The service of the session. The conversation waits for its start, or a short run would lose its trace. */
export class TelemetryExporter {
  readonly started: Promise<void>;

  constructor(config: TelemetryHost) {
    this.started = initializeTelemetry(config);
  }

  /** For a window that goes on with another session. */
  async changeSession(sessionId: string): Promise<void> {
    if (!running) return;
    const { refreshSessionContext } = await import('../tracing/sessionContext.ts');
    refreshSessionContext(sessionId);
  }

  shutdown(): Promise<void> {
    return shutdownTelemetry();
  }
}
