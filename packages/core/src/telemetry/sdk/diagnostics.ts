import type { DiagLogger } from '@opentelemetry/api';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';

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

/** A collector that is gone fails every few seconds, for each signal, and always for the same reason. */
export function createExportErrorHandler(): (error: unknown) => void {
  const logger = createDebugLogger('OTEL');
  const known = new Set<string>();
  return error => {
    // The reader of metrics wraps what its exporter has said.
    const reason = getErrorMessage(error).replace(
      /^.*export failed \(error (?:\w+: )?(.*)\)$/s,
      '$1',
    );
    if (known.has(reason)) return;
    // Some reasons hold a time or an id.
    if (known.size >= MAX_REASONS) known.clear();
    known.add(reason);
    logger.error('Telemetry could not be sent:', reason);
  };
}

const MAX_REASONS = 100;
