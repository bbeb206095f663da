import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { shutdownTelemetry } from '@tarn-code/core/telemetry/sdk/initializeTelemetry';
import { formatError } from '../session/formatError.ts';
import { SessionEndHooks } from '../sessionEndHooks.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { finishShutdowns } from './sessionShutdown.ts';
import { waitForSessionDrain } from './sessionWaits.ts';

/**
 * Ends the agent at the wish of the parent that manages it. Every step is tried, whatever became of
 * those before, and the parent hears of all that has failed.
 */
export async function shutdownManagedAgent(agent: TarnAgent): Promise<void> {
  agent.beginShutdown();
  const sessions = [...agent.sessions.values()];
  const failures: unknown[] = [];
  const attempt = async (what: string, step: () => unknown) => {
    try {
      await step();
    } catch (error) {
      logger.error(`[ACP] Managed shutdown: ${what}: ${formatError(error)}`);
      failures.push(error);
    }
  };
  const starts = attempt('A session was still on its way', () =>
    waitForSessionDrain(agent.waitForStarts(), TURN_TIMEOUT_MS, 'close'),
  );
  await Promise.all(
    sessions.map(session =>
      attempt('A turn did not end', () => {
        session.run(() => session.dispose());
        const ended = session.gates.waitForActiveTurnsToSettle();
        return waitForSessionDrain(ended, TURN_TIMEOUT_MS, 'close');
      }),
    ),
  );
  await attempt('Hooks have failed', () => new SessionEndHooks().fireOnce(sessions, true));
  for (const session of sessions) {
    const { config } = session;
    await attempt('A transcript could not be closed', () =>
      session.run(async () => {
        config.getChatRecordingService()?.finalize();
        await config.getChatRecordingService()?.flush();
        await config.closeSessionWriter();
      }),
    );
  }
  agent.sessions.clear();
  await starts;
  const options = {
    shutdownTelemetry: false,
    skipSessionWriter: true,
    strictResourceCleanup: true,
  };
  await Promise.all(
    sessions.map(session =>
      attempt('A session has left something behind', () =>
        session.run(() => session.config.shutdown(options)),
      ),
    ),
  );
  await attempt('What was left behind before', () => finishShutdowns());
  await attempt('The servers of the workspace', () => agent.workspaceMcp.dispose());
  await attempt('The shared tool servers', () => agent.mcpPools.shutDown());
  // It belongs to the process, so no session has ended it.
  await attempt('Telemetry', shutdownTelemetry);
  if (failures.length > 0) throw new AggregateError(failures, 'Managed session cleanup failed');
}

/** A daemon gives its children little time before it kills them. */
const TURN_TIMEOUT_MS = 5_000;
const logger = createDebugLogger('ACP');
