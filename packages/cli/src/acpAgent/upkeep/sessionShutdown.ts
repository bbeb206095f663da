import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

type EndingConfig = Pick<Config, 'shutdown' | 'getSessionId'>;

/** They may still hold the lock of their session, which keeps everybody else out. */
const unfinished = new Set<EndingConfig>();

/** Never fails. What could not be ended is tried again when its session is wanted. */
export async function shutDownSession(config: EndingConfig): Promise<void> {
  await tryShutdown(config).catch(error =>
    logger.warn(`A session has left something behind: ${getErrorMessage(error)}`),
  );
}

/** Before the session is opened anew. Fails when the old one still can't be ended. */
export async function finishShutdowns(sessionId: string): Promise<void> {
  for (const config of [...unfinished]) {
    try {
      await tryShutdown(config);
    } catch (error) {
      const id = config.getSessionId();
      if (id === sessionId) throw error;
      logger.warn(
        `Deferred Config cleanup retry failed for session ${id}: ${getErrorMessage(error)}`,
      );
    }
  }
}

async function tryShutdown(config: EndingConfig): Promise<void> {
  unfinished.add(config);
  await config.shutdown({ shutdownTelemetry: false, strictResourceCleanup: true });
  unfinished.delete(config);
}

const logger = createDebugLogger('ACP');
