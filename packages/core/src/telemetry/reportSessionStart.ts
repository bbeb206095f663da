import type { Config } from '../config/config.ts';
import { StartSessionEvent } from './events/startSessionEvent.ts';
import { logStartSession } from './loggers.ts';
import { TarnLogger } from './usageLogger/tarnLogger.ts';

/** Tells the usage log, if there is one, how the session is set up. */
export async function reportSessionStart(config: Config): Promise<void> {
  if (!TarnLogger.getInstance(config)) return;
  const listed = config.getSubagentManager()?.listSubagents();
  // Whoever needs the list tells the user what is wrong with it.
  const subagents = await listed?.catch(() => undefined);
  logStartSession(config, new StartSessionEvent(config, subagents?.length));
}
