/** Work in the background of the start, whose outcome no caller waits for. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { recordStartupEvent } from '../../runtime/startupEvents.ts';

export function runDeferredTask(name: string, task: () => Promise<unknown>): void {
  recordStartupEvent('startup_prefetch_started', { name });
  setImmediate(async () => {
    try {
      await task();
      recordStartupEvent('startup_prefetch_completed', { name });
    } catch (error) {
      recordStartupEvent('startup_prefetch_failed', { name });
      logger.warn(`${name} failed:`, error);
    }
  });
}

/**
 * Fails when the operation takes too long. The clean-up runs then, and once more when the operation
 * succeeds after all, so that a late result is disposed of too.
 */
export async function withTimeout<T>(
  operation: Promise<T>,
  name: string,
  timeoutMs: number,
  cleanUp?: () => unknown,
): Promise<T> {
  let isTimedOut = false;
  const startCleanUp = async () => {
    try {
      await cleanUp?.();
    } catch (error) {
      logger.debug(`${name} timeout cleanup failed:`, error);
    }
  };
  operation.then(
    () => {
      if (isTimedOut) void startCleanUp();
    },
    error => {
      if (isTimedOut) logger.debug(`${name} underlying error after timeout:`, error);
    },
  );

  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      isTimedOut = true;
      void startCleanUp();
      reject(new Error(`${name} timed out after ${timeoutMs}ms`));
    }, timeoutMs).unref();
  });
  try {
    return await Promise.race([operation, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

const logger = createDebugLogger('STARTUP');
