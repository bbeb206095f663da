import { resolve } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

type EndingConfig = Pick<
  Config,
  'shutdown' | 'getSessionId' | 'getSessionRuntimeBaseDir' | 'getChatRecordingService'
>;

/** They may still hold the lock of their session, which keeps everybody else out. */
const unfinished = new Set<EndingConfig>();

/** Never fails. What could not be ended is tried again when its session is wanted. */
export async function shutDownSession(config: EndingConfig): Promise<void> {
  await tryShutdown(config).catch(error =>
    logger.warn(`A session has left something behind: ${getErrorMessage(error)}`),
  );
}

/**
 * All of them at the end of the agent. Before a session is opened anew those that lie in the same
 * place, and then it fails when that session itself still can't be ended.
 */
export async function finishShutdowns(
  wanted?: Pick<EndingConfig, 'getSessionId' | 'getSessionRuntimeBaseDir'>,
): Promise<void> {
  const place = wanted && resolve(wanted.getSessionRuntimeBaseDir());
  for (const config of [...unfinished]) {
    if (place !== undefined && resolve(config.getSessionRuntimeBaseDir()) !== place) continue;
    try {
      await tryShutdown(config);
    } catch (error) {
      const id = config.getSessionId();
      // Records that found a full disk are lost, and the session is free for other processes.
      if (config.getChatRecordingService()?.state === 'closed') unfinished.delete(config);
      else if (id === wanted?.getSessionId()) throw error;
      logger.warn(
        `Deferred Config cleanup retry failed for session ${id}: ${getErrorMessage(error)}`,
      );
    }
  }
}

async function tryShutdown(config: EndingConfig): Promise<void> {
  try {
    await config.shutdown({ shutdownTelemetry: false, strictResourceCleanup: true });
    unfinished.delete(config);
  } catch (error) {
    unfinished.add(config);
    throw error;
  }
}

const logger = createDebugLogger('ACP');
