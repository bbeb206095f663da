import { setDebugLogSession } from '../log/debugLogger.ts';
import type { Config } from './config.ts';
import type { InitializeOptions } from './lifecycle.ts';
import { prepareGoalRuntime } from './operations/goalRuntime.ts';
import { addLegacyPlanLocationWarning } from './operations/planFiles.ts';
import { followAutoMode } from './operations/setApprovalMode.ts';
import type { ServiceFactory, ServiceName } from './parameters.ts';

type Step = (config: Config, options: InitializeOptions) => unknown;

/** Each service may ask `Config` for those of the steps before it. */
const START_STEPS: readonly Step[] = [
  config => setDebugLogSession(config),
  start('telemetry'),
  start('fileSystemService', 'promptRegistry', 'resourceRegistry'),
  start('extensionManager'),
  start('skillManager', 'subagentManager'),
  start('permissionManager', 'trustedUserAnswers', 'visionBridge', 'toolSpans'),
  followAutoMode,
  start('messageBus'),
  start('hookSystem'),
  start('sessionService'),
  // Takes the writer's lease. What it loads replaces the resumed data given by the host.
  start('chatRecordingService'),
  async config => {
    if (!config.getResumedSessionData()) return;
    const { restoreSessionModel } = await import('./operations/sessionModel.ts');
    await restoreSessionModel(config);
  },
  start('createFileHistoryService'),
  config => void config.refreshCurrentRuntimeStatus(),
  start('goalRuntime'),
  prepareGoalRuntime,
  start(
    'backgroundTaskRegistry',
    'backgroundShellRegistry',
    'monitorRegistry',
    'workflowRunRegistry',
    'memoryManager',
  ),
  start('backgroundAgentResumeService', 'cronScheduler'),
  loadAlwaysPresentTexts,
  addLegacyPlanLocationWarning,
  async (config, options) => {
    config.toolRegistry = await config.createToolRegistry(options);
  },
  start('llmClient', 'createBaseLlmClient'),
  config => (config.provisionalWorkspace ? undefined : startWorkspace(config)),
  config => config.startMcpDiscoveryInBackground(),
  config => config.getMemoryPressureMonitor()?.start(),
];

/** Nothing here needs credentials or the network: signing in comes afterwards. */
export async function initializeOnce(config: Config, options: InitializeOptions): Promise<void> {
  for (const step of START_STEPS) {
    options.signal?.throwIfAborted();
    if (config.shutdownRequested) throw new Error('Config is shutting down');
    await step(config, options);
  }
}

/** What depends on the working folder. */
export async function startWorkspace(config: Config): Promise<void> {
  config.getFileService();
  await config.getLlmClient()?.initialize();
  await config.getToolRegistry()?.warmAll({ strict: true });
  await config.factories.reportSessionStart?.(config);
  config.provisionalWorkspaceActivated = true;
}

/** Makes services side by side. Waits for all: none may appear after a failed start was cleaned up. */
function start(...names: ServiceName[]): Step {
  return async (config, options) => {
    await allOrFirstFailure(names.map(name => makeService(config, name, options)));
  };
}

async function makeService(
  config: Config,
  name: ServiceName,
  options: InitializeOptions,
): Promise<void> {
  const factory: ServiceFactory<unknown> | undefined = config.factories[name];
  const service = await factory?.(config, options);
  if (service !== undefined) Object.assign(config, { [name]: service });
}

async function loadAlwaysPresentTexts(config: Config, options: InitializeOptions): Promise<void> {
  await start('userMemory', 'autoMemoryPrompt', 'outputStyle')(config, options);
  const alwaysOn = [config.getUserMemory(), config.getAutoMemoryPrompt()].filter(Boolean);
  const warning = config.buildMemoryContextWarning(alwaysOn.join('\n\n'));
  if (warning) config.warnings.push(warning);
}

async function allOrFirstFailure(runs: Array<Promise<void>>): Promise<void> {
  for (const result of await Promise.allSettled(runs)) {
    if (result.status === 'rejected') throw result.reason;
  }
}
