import type { SubagentManager } from '../agents/definitions/subagentManager.ts';
import { type StartedSession, StartSessionEvent } from './events/startSessionEvent.ts';
import { logStartSession } from './loggers.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import { TarnLogger } from './usageLogger/tarnLogger.ts';

interface SubagentHost {
  getSubagentManager(): Pick<SubagentManager, 'listSubagents'> | undefined;
}

/** Tells the usage log, if there is one, how the session is set up. */
export async function reportSessionStart(
  config: StartedSession & TelemetryConfig & SubagentHost,
): Promise<void> {
  if (!TarnLogger.getInstance(config)) return;
  const listed = config.getSubagentManager()?.listSubagents();
  // The tool that needs the list tells the user what is wrong with it.
  const subagents = await listed?.catch(() => undefined);
  logStartSession(config, new StartSessionEvent(config, subagents?.length));
}
