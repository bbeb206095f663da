import { followReviews } from '../agents/background/followReviews.ts';
import { prepareGoalRuntime } from '../goals/sessionGoals.ts';
import { setDebugLogSession } from '../log/debugLogger.ts';
import { followAutoMode } from '../permissions/modes/setApprovalMode.ts';
import { addLegacyPlanLocationWarning } from '../sessions/plans/planFiles.ts';
import type { Config } from './config.ts';
import type { InitializeOptions } from './lifecycle.ts';
import type { ServiceFactories } from './parameters.ts';
import { type ServiceFactory, type ServiceRow, START_STEPS, type StartStep } from './serviceRow.ts';
import { getServiceRows, type ServiceName } from './sessionServices.ts';

type Action = (config: Config, options: InitializeOptions) => unknown;

/** What else a session needs as soon as the services of a step are there. */
const ACTIONS_AFTER: { [Step in StartStep]?: readonly Action[] } = {
  rules: [followAutoMode],
  transcript: [
    async config => {
      if (!config.getResumedSessionData()) return;
      const { restoreSessionModel } = await import('./sessionModel.ts');
      await restoreSessionModel(config);
    },
  ],
  rewinding: [config => void config.refreshCurrentRuntimeStatus()],
  goals: [prepareGoalRuntime],
  // They take their time to start, and so do the steps that follow.
  servers: [config => config.startMcpDiscoveryInBackground()],
  tools: [
    config => {
      const registry = config.getToolRegistry();
      return registry && config.registerImageGenerationTool(registry);
    },
  ],
  schedules: [loadAlwaysPresentTexts, addLegacyPlanLocationWarning],
  conversation: [
    config => (config.provisionalWorkspace ? undefined : startWorkspace(config)),
    config => config.getMemoryPressureMonitor()?.start(),
    followReviews,
  ],
};

/** Nothing here needs credentials or the network: signing in comes afterwards. */
export async function initializeOnce(config: Config, options: InitializeOptions): Promise<void> {
  setDebugLogSession(config);
  for (const step of START_STEPS) {
    const actions = ACTIONS_AFTER[step] ?? [];
    for (const action of [makeAll(getServiceNames(step)), ...actions]) {
      options.signal?.throwIfAborted();
      if (config.shutdownRequested) throw new Error('Config is shutting down');
      await action(config, options);
    }
    options.onStep?.(step);
  }
}

/** For a window that goes on with another session: makes anew what belonged to the old one. */
export async function makeSessionServices(config: Config): Promise<void> {
  for (const step of START_STEPS) await makeAll(getServiceNames(step, 'session'))(config, {});
  prepareGoalRuntime(config);
}

function getServiceNames(step: StartStep, owner?: ServiceRow<never>['belongsTo']): ServiceName[] {
  return getServiceRows().flatMap(([name, row]) =>
    row.start === step && (!owner || row.belongsTo === owner) ? [name] : [],
  );
}

/** What depends on the working folder. */
export async function startWorkspace(config: Config): Promise<void> {
  config.getFileService();
  await config.getLlmClient()?.initialize();
  await config.getToolRegistry()?.warmAll({ strict: true });
  await config.factories.reportSessionStart?.(config);
  config.provisionalWorkspaceActivated = true;
}

/** Makes a service now, and anew if there is one. */
export async function startService(config: Config, name: ServiceName): Promise<void> {
  const factory: ServiceFactory<unknown> | undefined = config.factories[name];
  Object.assign(config, { [name]: await factory?.(config, {}) });
}

/** Side by side. Waits for all: none may appear after a failed start was cleaned up. */
function makeAll(names: ReadonlyArray<keyof ServiceFactories & keyof Config>): Action {
  return async (config, options) => {
    const runs = names.map(async name => {
      const factory: ServiceFactory<unknown> | undefined = config.factories[name];
      const made = await factory?.(config, options);
      if (made !== undefined) Object.assign(config, { [name]: made });
    });
    for (const result of await Promise.allSettled(runs)) {
      if (result.status === 'rejected') throw result.reason;
    }
  };
}

async function loadAlwaysPresentTexts(config: Config, options: InitializeOptions): Promise<void> {
  await makeAll(['userMemory', 'autoMemoryPrompt', 'outputStyle'])(config, options);
  const alwaysOn = [config.getUserMemory(), config.getAutoMemoryPrompt()].filter(Boolean);
  const warning = config.buildMemoryContextWarning(alwaysOn.join('\n\n'));
  if (warning) config.warnings.push(warning);
}
