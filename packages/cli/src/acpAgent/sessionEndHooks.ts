import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Session } from './session/acpSession.ts';

/** Runs the hooks for the end of the process, once, and once for each session. */
export class SessionEndHooks {
  private hasFired = false;

  /** A parent that manages the agent hears of failures. */
  async fireOnce(
    sessions: Iterable<Pick<Session, 'config' | 'run'>>,
    isStrict = false,
  ): Promise<void> {
    if (this.hasFired) return;
    this.hasFired = true;
    const failures: unknown[] = [];
    for (const session of sessions) {
      const { config } = session;
      if (config.getDisableAllHooks() || !config.hasHooksForEvent('SessionEnd')) continue;
      // The end of the session itself would run them again.
      if (config.sessionEndReported) continue;
      config.sessionEndReported = true;
      try {
        const errors = await session.run(() =>
          config.getHookSystem()?.fireSessionEndEvent('other'),
        );
        failures.push(...(errors ?? []));
      } catch (error) {
        failures.push(error);
      }
    }
    for (const error of failures) logger.warn(`SessionEnd hook failed: ${getErrorMessage(error)}`);
    if (isStrict && failures.length > 0) {
      throw new AggregateError(failures, 'SessionEnd hook shutdown failed');
    }
  }
}

const logger = createDebugLogger('ACP');
