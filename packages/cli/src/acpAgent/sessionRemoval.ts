import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Session } from './session/acpSession.ts';
import { formatError } from './session/formatError.ts';

/** Ends a session and all that it has started. When this completes, others may open it. */
export async function endSession(session: Session): Promise<void> {
  await session.run(async () => {
    session.dispose();
    await session.gates.waitForActiveTurnsToSettle();
    await session.config
      .shutdown({ shutdownTelemetry: false, strictResourceCleanup: true })
      .catch(error => logger.warn(`A session has left something behind: ${formatError(error)}`));
  });
}

const logger = createDebugLogger('ACP');
