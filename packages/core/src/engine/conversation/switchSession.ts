import { randomUUID } from 'node:crypto';
import type { Config } from '../../config/config.ts';
import { uiTelemetryService } from '../../telemetry/usage/uiTelemetry.ts';
import { followBackgroundWork } from './backgroundWork.ts';
import { getInbox } from './inbox.ts';

/**
 * Leaves the session, which can be resumed, and begins a new one in the same window. Model and approval
 * mode stay. Whoever calls it has made sure that nothing is at work any more.
 */
export async function startNewSession(config: Config): Promise<void> {
  await config.getHookSystem()?.fireSessionEndEvent('clear');
  const inbox = getInbox(config);
  await config.changeSession(randomUUID(), 'new');
  // What the old session still had to say is nothing to the new one.
  inbox.takeForResults(true);
  uiTelemetryService.reset();
  followBackgroundWork(config, inbox);
  await config.getLlmClient()?.resetChat('clear');
}
