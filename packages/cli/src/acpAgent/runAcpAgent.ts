import { Readable } from 'node:stream';
import { agent, MessageTooLargeError, ndJsonStream } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { expectRejections } from '../runtime/expectedRejections.ts';
import { AcpClient } from './acpClient.ts';
import { withoutSecondAnswer } from './earlyAnswer.ts';
import { SessionEndHooks } from './sessionEndHooks.ts';
import { TarnAgent } from './tarnAgent.ts';
import { observeMessages } from './updates/observeMessages.ts';
import { startEventLoopMonitor } from './upkeep/eventLoopMonitor.ts';
import { shutdownManagedAgent } from './upkeep/managedParent.ts';
import { waitForSessionDrain } from './upkeep/sessionWaits.ts';

/** Serves one client over the standard streams until it leaves. Gives the exit status. */
export async function runAcpAgent(
  start: { config: Config; settings: LoadedSettings; args: CliArgs },
  output: WritableStream<Uint8Array>,
): Promise<number> {
  const monitor = startEventLoopMonitor();
  const app = agent({ name: 'tarn' });
  // Handlers need the agent, which needs the connection that the handlers make.
  const served = createDeferred<TarnAgent>();
  let tarn: TarnAgent | undefined;
  app.onConnect(({ client }) => {
    tarn = new TarnAgent(new AcpClient(client), start);
    served.resolve(tarn);
  });
  TarnAgent.register(app, () => served.promise);
  const input = Readable.toWeb(process.stdin) as ReadableStream<Uint8Array>;
  const messages = observeMessages(
    ndJsonStream(output, input, { maxMessageBytes: MAX_MESSAGE_BYTES }),
  );
  const connection = app.connect(withoutSecondAnswer(messages));
  connection.signal.addEventListener('abort', () => {
    for (const session of tarn?.sessions.values() ?? []) session.leaveQuestionOpen();
    expectRejections(connection.signal.reason);
  });

  const stopped = createDeferred<void>();
  const unregister = registerSignalHandler(() => {
    logger.debug('[ACP] Shutdown signal received, closing streams');
    stopped.resolve();
    return true;
  });
  await Promise.race([connection.closed, stopped.promise]);
  const { reason } = connection.signal;
  if (reason instanceof MessageTooLargeError) writeStderrLine(`The agent ends: ${reason.message}`);
  try {
    return tarn ? await shutDown(tarn) : 0;
  } finally {
    await endTelemetry(start.config);
    monitor.dispose();
    unregister();
    process.stdin.destroy();
    connection.close();
  }
}

/**
 * A larger one ends the agent with all its sessions. A few photographs in a prompt must not do that:
 * they are measured one by one later, where the user can be told.
 */
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024;

/** All sessions share it, so none of them has ended it. */
async function endTelemetry(config: Config): Promise<void> {
  if (!config.getTelemetryEnabled()) return;
  const { shutdownTelemetry } = await import('@tarn-code/core/telemetry/sdk/initializeTelemetry');
  await shutdownTelemetry();
}

async function shutDown(tarn: TarnAgent): Promise<number> {
  if (tarn.parent.isTrusted) {
    try {
      await shutdownManagedAgent(tarn);
      return 0;
    } catch (error) {
      logger.error('[ACP] Managed shutdown error:', error);
      return 1;
    }
  }
  const sessions = [...tarn.sessions.values()];
  // Nobody is left to see what becomes of them, and hooks may take their time.
  for (const session of sessions) session.run(() => session.cancel());
  const hooks = new SessionEndHooks().fireOnce(sessions);
  await waitForSessionDrain(hooks, HOOKS_TIMEOUT_MS, 'close').catch(error =>
    logger.warn('SessionEnd hooks are left behind:', error),
  );
  try {
    await waitForSessionDrain(tarn.disposeSessions(), SESSIONS_TIMEOUT_MS, 'close');
    await tarn.mcpPools.shutDown();
  } catch (error) {
    logger.error('[ACP] Shutdown error:', error);
  }
  return 0;
}

/** The end of the process then ends those that are still at work. */
const HOOKS_TIMEOUT_MS = 3_000;
const SESSIONS_TIMEOUT_MS = 10_000;

const logger = createDebugLogger('ACP');
