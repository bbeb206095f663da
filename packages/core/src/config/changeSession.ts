import { unregisterSessionModel } from '../runtime/sessionModels.ts';
import type { Config } from './config.ts';
import { isDerivedConfig } from './derivedConfig.ts';
import { getServiceRows } from './sessionServices.ts';
import { forgetSessionState } from './sessionState.ts';
import { endRecording, getServiceSteps, runSteps } from './shutdown.ts';
import { makeSessionServices } from './startSteps.ts';

/**
 * Goes on with another session in the same window: a new one, or one whose transcript is there. The
 * table of the services says which of them are made anew. Hooks, the conversation and the screen are
 * the caller's business.
 */
export async function changeSession(
  config: Config,
  sessionId: string,
  origin: 'new' | 'resumed',
): Promise<void> {
  if (isDerivedConfig(config)) throw new Error('Derived Configs cannot change the session');
  const rows = getServiceRows().filter(([, row]) => row.belongsTo === 'session');
  await runSteps([
    ...getServiceSteps(config, 'stop', rows),
    ['session writer', () => endRecording(config)],
    ...getServiceSteps(config, 'release', rows),
  ]);
  unregisterSessionModel(config.getSessionId());
  forgetSessionState(config);
  config.getPermissionManager()?.forgetSessionRules();
  Object.assign(config, Object.fromEntries(rows.map(([name]) => [name, undefined])));
  config.fileHistoryService = undefined;
  config.resumedSessionData = undefined;
  config.sessionEndReported = false;
  config.sessionId = sessionId;
  config.sessionOrigin = origin;

  config.publishModelEnv();
  await makeSessionServices(config);
  await config.telemetry?.changeSession(sessionId);
  await config.refreshCurrentRuntimeStatus();
  await config.reassertSessionRegistryRecord();
}
