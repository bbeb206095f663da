import type { AutoModeJudge } from '../permissions/toolCallGate.ts';
import type { DeclarativeTool } from '../tools/base/toolBase.ts';
import type { Config } from './config.ts';
import type { ConfigFields, ConfigValues, SessionToolRegistry } from './fields.ts';
import type { InitializeOptions } from './lifecycle.ts';
import type { Storage } from './storage/storage.ts';

/** What a host gives for a session. Whatever it leaves out has its initial value. */
export interface ConfigParameters extends Partial<ConfigValues> {
  /** Where the session's files lie, when not in the user's usual place. */
  storage?: Storage;
  /** Other makers of services than the usual ones; `undefined` leaves a service out. */
  factories?: ServiceFactories;
}

/** Makes one service of a session; nothing when this session has none. */
export type ServiceFactory<Service> = (
  config: Config,
  options: InitializeOptions,
) => Service | undefined | Promise<Service | undefined>;

/** The fields that are filled when the session starts. */
export type ServiceName =
  | 'telemetry'
  | 'fileSystemService'
  | 'promptRegistry'
  | 'resourceRegistry'
  | 'extensionManager'
  | 'skillManager'
  | 'subagentManager'
  | 'permissionManager'
  | 'trustedUserAnswers'
  | 'visionBridge'
  | 'toolSpans'
  | 'messageBus'
  | 'hookSystem'
  | 'sessionService'
  | 'chatRecordingService'
  | 'createFileHistoryService'
  | 'goalRuntime'
  | 'backgroundTaskRegistry'
  | 'backgroundAgentResumeService'
  | 'backgroundShellRegistry'
  | 'monitorRegistry'
  | 'workflowRunRegistry'
  | 'memoryManager'
  | 'cronScheduler'
  | 'userMemory'
  | 'autoMemoryPrompt'
  | 'outputStyle'
  | 'toolRegistry'
  | 'llmClient'
  | 'createBaseLlmClient';

/**
 * How a session gets its services. Whoever asks `Config` for one copes with its absence, so a host
 * may leave out what it doesn't want.
 */
export type ServiceFactories = {
  [Name in ServiceName]?: ServiceFactory<NonNullable<ConfigFields[Name]>>;
} & {
  imageGenerationTool?: (config: Config) => Promise<DeclarativeTool>;
  reportSessionStart?: (config: Config) => void | Promise<void>;
  /** Who decides in mode `auto`. Without a judge, that mode asks like the default one. */
  createAutoModeJudge?: (config: Config) => AutoModeJudge;
};

/** Each module is loaded when the session starts, not before. */
export const DEFAULT_FACTORIES: ServiceFactories = {
  fileSystemService: async () => {
    const { StandardFileSystemService } = await import('../files/fileSystemService.ts');
    return new StandardFileSystemService();
  },
  sessionService: async config => {
    const { SessionService } = await import('../sessions/store/sessionService.ts');
    const runtimeBaseDir = config.getStorage().getRuntimeBaseDir();
    return new SessionService(config.getProjectRoot(), { runtimeBaseDir });
  },
  chatRecordingService: config => config.activateChatRecording(),
  createFileHistoryService: async () => {
    const { createFileHistoryService } = await import('./operations/fileHistory.ts');
    return createFileHistoryService;
  },
  permissionManager: async config => {
    const { PermissionManager } = await import('../permissions/permissionManager.ts');
    return new PermissionManager(config);
  },
  trustedUserAnswers: async () => {
    const { TrustedUserAnswers } = await import('../permissions/trustedUserAnswers.ts');
    return new TrustedUserAnswers();
  },
  messageBus: async config => {
    const { MessageBus } = await import('../hooks/messageBus.ts');
    return new MessageBus(config);
  },
  hookSystem: async config => {
    const { HookSystem } = await import('../hooks/hookSystem.ts');
    return new HookSystem(config);
  },
  visionBridge: async () => (await import('../engine/visionBridge/runBridge.ts')).visionBridge,
  backgroundShellRegistry: async config => {
    const { BackgroundShellRegistry } = await import(
      '../shell/background/backgroundShellRegistry.ts'
    );
    const registry = new BackgroundShellRegistry();
    // Hosts may release a session's resources without the rest of its end.
    config.addOwnedResource({ name: 'background shells', release: () => registry.abortAll() });
    return registry;
  },
  toolRegistry: async config => {
    const { ToolRegistry } = await import('../tools/base/toolRegistry.ts');
    const { registerBuiltinTools } = await import('../tools/builtinTools.ts');
    const registry: SessionToolRegistry = new ToolRegistry(config);
    await registerBuiltinTools(config, registry);
    return registry;
  },
  userMemory: async config => {
    const { loadUserMemory } = await import('./operations/modelTexts.ts');
    return loadUserMemory(config);
  },
  outputStyle: async config => {
    const { loadOutputStyle } = await import('./operations/modelTexts.ts');
    return loadOutputStyle(config);
  },
  llmClient: async config => {
    const { LlmClient } = await import('../engine/client/llmClient.ts');
    return new LlmClient(config);
  },
  createBaseLlmClient: async () => {
    const { BaseLlmClient } = await import('../engine/sideRequests/baseLlmClient.ts');
    return config => new BaseLlmClient(config);
  },
  reportSessionStart: async config => {
    const { reportSessionStart } = await import('../telemetry/reportSessionStart.ts');
    await reportSessionStart(config);
  },
};
