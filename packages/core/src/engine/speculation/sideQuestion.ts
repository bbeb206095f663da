import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { repairOrphanedToolUseTurns } from '../chat/historyRepair.ts';
import type { CacheSafeParams } from '../conversation/cacheSafeParams.ts';

/**
 * With what a question beside the conversation begins, also while a turn runs. Nothing before the first
 * prompt.
 */
export function buildBtwCacheSafeParams(config: Config): CacheSafeParams | undefined {
  try {
    const client = config.getLlmClient();
    if (!client?.isInitialized() || client.getHistoryForForkWindow().length === 0) return undefined;
    const { abortSignal: _, ...settings } = client.getChat().getGenerationConfig();
    const history = [...client.getHistoryTail(Number.POSITIVE_INFINITY, true)];
    // Else the model would take the calls that still run for failed ones.
    repairOrphanedToolUseTurns(history, STILL_RUNNING);
    return {
      generationConfig: structuredClone(settings),
      history,
      model: config.getModel() ?? '',
      version: 0,
      sessionId: undefined,
    };
  } catch (error) {
    logger.debug(`buildBtwCacheSafeParams failed: ${getErrorMessage(error)}`);
    return undefined;
  }
}

const STILL_RUNNING = 'This call has no result yet: it is still running, or waits for the user.';

const logger = createDebugLogger('SIDE_QUESTION');
