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

/** A collector in trouble makes the library say the same every few seconds, for each signal. */
export function createTerseDiagLogger(): DiagLogger {
  const logger = createTelemetryDiagLogger();
  const isNew = createRepetitionFilter();
  return {
    ...logger,
    error: (message, ...values) => isNew(message, ...values) && logger.error(message, ...values),
    warn: (message, ...values) => isNew(message, ...values) && logger.warn(message, ...values),
  };
}

/** For what could not be sent: the reason, without the place in the library where it was noticed. */
export function createExportErrorHandler(): (error: unknown) => void {
  const logger = createDebugLogger('OTEL');
  const isNew = createRepetitionFilter();
  return error => {
    // The reader of metrics wraps what its exporter has said.
    const reason = getErrorMessage(error).replace(
      /^.{0,100}export failed \(error (?:\w{1,50}: )?(.*)\)$/s,
      '$1',
    );
    if (isNew(reason)) logger.error('Telemetry could not be sent:', reason);
  };
}

function createRepetitionFilter(): (...values: unknown[]) => boolean {
  const known = new Set<string>();
  return (...values) => {
    // Some reasons hold a time or an id.
    const text = values.join(' ').replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, '');
    if (known.has(text)) return false;
    if (known.size >= MAX_REASONS) known.clear();
    known.add(text);
    return true;
  };
}

const MAX_REASONS = 100;
