import type { DiagLogger } from '@opentelemetry/api';
import { createDebugLogger } from '../../log/debugLogger.ts';

/** What the telemetry library says about itself goes to the debug log, never to the screen. */
export function createTelemetryDiagLogger(): DiagLogger {
  const logger = createDebugLogger('OTEL');
  return {
    error: (message, ...values) => logger.error(message, ...values),
    warn: (message, ...values) => logger.warn(message, ...values),
    info: (message, ...values) => logger.info(message, ...values),
    debug: (message, ...values) => logger.debug(message, ...values),
    verbose: (message, ...values) => logger.debug(message, ...values),
  };
}
