import type { Config } from '@tarn-code/core/config/config';
import type { DebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** Tells hooks that a stored session is gone. Nobody waits for them, but the end of the program does. */
export function fireSessionDeleteHook(
  config: Pick<Config, 'getHookSystem' | 'getDebugLogger'>,
  sessionId: string,
  logger: Pick<DebugLogger, 'warn'> = config.getDebugLogger(),
): void {
  const firing = config.getHookSystem()?.fireSessionDeleteEvent(sessionId);
  firing?.catch(error =>
    logger.warn(`SessionDelete hook failed for ${sessionId}: ${getErrorMessage(error)}`),
  );
}
