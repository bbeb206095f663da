import { createDebugLogger } from '../log/debugLogger.ts';

/** For work that must not fail because it could not be reported. */
export function reportSafely(report: () => void): void {
  try {
    report();
  } catch (error) {
    logger.debug('An event could not be reported:', error);
  }
}

const logger = createDebugLogger('TELEMETRY');
