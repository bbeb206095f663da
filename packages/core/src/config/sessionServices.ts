/**
 * The services of a session. A new one needs its own folder, its type in the first table and a row in
 * the second. `Config` then has the field `name` and the getter `getName`, the session starts and ends
 * the service, and hosts and tests can give another maker by `factories`. Whoever asks `Config` for a
 * service copes with its absence, because a host may leave it out.
 */

import type { ArenaManager } from '../agents/arena/arenaManager.ts';
import type { BackgroundTaskRegistry } from '../agents/background/backgroundTaskRegistry.ts';
import type { BackgroundAgentResumeService } from '../agents/background/resumeService.ts';
import type { SubagentManager } from '../agents/definitions/subagentManager.ts';
import type { TeamManager } from '../agents/team/teamManager.ts';
import type { LlmClient } from '../engine/client/llmClient.ts';
import type { VisionBridge } from '../engine/scheduler/toolResultImages.ts';
import type { ToolSpans } from '../engine/scheduler/toolSpans.ts';
import type { BaseLlmClient } from '../engine/sideRequests/baseLlmClient.ts';
import type { ExtensionManager } from '../extensions/extensionManager.ts';
import type { FileSystemService } from '../files/fileSystemService.ts';
import type { GoalRuntime } from '../goals/goalRuntime.ts';
import { needsGoalRuntime } from '../goals/sessionGoals.ts';
import type { HookSystem } from '../hooks/hookSystem.ts';
import type { MessageBus } from '../hooks/messageBus.ts';
import type { NativeLspClient } from '../lsp/nativeLspClient.ts';
import type { McpClientManager } from '../mcp/mcpClientManager.ts';
import type { McpPromptRegistry, McpResourceRegistry } from '../mcp/mcpRegistries.ts';
import type { SessionMcpManager } from '../mcp/toolServers.ts';
import type { MemoryManager } from '../memory/memoryManager.ts';
import type { PermissionManager } from '../permissions/permissionManager.ts';
import type { TrustedUserAnswers } from '../permissions/trustedUserAnswers.ts';
import type { SessionSchedules } from '../scheduling/sessionSchedules.ts';
import type { FileHistoryService } from '../sessions/fileHistory/fileHistoryService.ts';
import type { ChatRecordingService } from '../sessions/recording/chatRecordingService.ts';
import type { SessionService } from '../sessions/store/sessionService.ts';
import type { BackgroundShellRegistry } from '../shell/background/backgroundShellRegistry.ts';
import type { MonitorRegistry } from '../shell/background/monitorRegistry.ts';
import type { SkillManager } from '../skills/skillManager.ts';
import type { TelemetryExporter } from '../telemetry/sdk/initializeTelemetry.ts';
import type { ToolRegistry } from '../tools/base/toolRegistry.ts';
import type { WorkflowRunRegistry } from '../workflows/runRegistry.ts';
import type { Config } from './config.ts';
import { isDerivedConfig } from './derivedConfig.ts';
import type { ServiceRow } from './serviceRow.ts';

/**
 * The keys of this table decide the rest: `ServiceName`, the fields, the getters and the rows of
 * `SESSION_SERVICES` all follow from them. A key added here without a row below does not pass the
 * type check. The names of two keys begin with `create`, because what the session holds there is a
 * function that makes the thing and not the thing itself.
 */
export interface SessionServices {
  telemetry: TelemetryExporter;
  fileSystemService: FileSystemService;
  promptRegistry: McpPromptRegistry;
  resourceRegistry: McpResourceRegistry;
  extensionManager: ExtensionManager;
  skillManager: SkillManager;
  subagentManager: SubagentManager;
  permissionManager: PermissionManager;
  trustedUserAnswers: TrustedUserAnswers;
  visionBridge: VisionBridge;
  toolSpans: ToolSpans;
  messageBus: MessageBus;
  hookSystem: HookSystem;
  sessionService: SessionService;
  chatRecordingService: ChatRecordingService;
  createFileHistoryService: (config: Config) => FileHistoryService;
  goalRuntime: GoalRuntime;
  backgroundTaskRegistry: BackgroundTaskRegistry;
  backgroundShellRegistry: BackgroundShellRegistry;
  workflowRunRegistry: WorkflowRunRegistry;
  monitorRegistry: MonitorRegistry;
  memoryManager: MemoryManager;
  backgroundAgentResumeService: BackgroundAgentResumeService;
  cronScheduler: SessionSchedules;
  activeTeam: TeamManager;
  arenaManager: ArenaManager;
  lspClient: NativeLspClient;
  mcpClientManager: McpClientManager;
  toolRegistry: SessionToolRegistry;
  llmClient: LlmClient;
  createBaseLlmClient: (config: Config) => BaseLlmClient;
}

/** The registry with the manager of the session's tool servers. */
export type SessionToolRegistry = ToolRegistry<SessionMcpManager>;

/** Services end in the opposite order. */
export const SESSION_SERVICES: {
  /**
   * A mapped type, so that each row's `make`, `stop` and `release` are checked against the type of
   * their own service. The order of the rows counts only for the end: `getServiceSteps` walks them
   * backwards, whatever their `start` says. With `stop`, the client of the model comes first, then
   * arena, team and schedules, and the background agents come last.
   */
  readonly [Name in ServiceName]: ServiceRow<SessionServices[Name]>;
} = {
  telemetry: {
    start: 'telemetry',
    belongsTo: 'window',
    // The session does not wait for its start.
    async make(config) {
      // Without telemetry the field stays undefined, which `shutdown` allows for with `?.`. The
      // row has no `stop` or `release`, because `shutdown` ends telemetry in a last step of its
      // own, which a host can turn off when other sessions go on.
      if (!config.getTelemetryEnabled()) return undefined;
      const { TelemetryExporter } = await import('../telemetry/sdk/initializeTelemetry.ts');
      return new TelemetryExporter(config);
    },
  },
  fileSystemService: {
    start: 'files',
    belongsTo: 'window',
    async make() {
      const { StandardFileSystemService } = await import('../files/fileSystemService.ts');
      return new StandardFileSystemService();
    },
  },
  promptRegistry: {
    start: 'files',
    belongsTo: 'window',
    async make() {
      const { McpPromptRegistry } = await import('../mcp/mcpRegistries.ts');
      return new McpPromptRegistry();
    },
  },
  resourceRegistry: {
    start: 'files',
    belongsTo: 'window',
    async make(config) {
      const { McpResourceRegistry } = await import('../mcp/mcpRegistries.ts');
      // The registry of tools is made at the step `tools`, long after this one at `files`. So the
      // function asks `config` for it when it is called, and not when it is handed over. If there
      // is no registry by then, nothing is registered.
      return new McpResourceRegistry(async () => {
        const { registerBuiltinTools, RESOURCE_TOOLS } = await import('../tools/builtinTools.ts');
        const registry = config.getToolRegistry();
        if (registry) await registerBuiltinTools(config, registry, RESOURCE_TOOLS);
      });
    },
  },
  extensionManager: {
    start: 'extensions',
    belongsTo: 'window',
    async make(config) {
      // In either mode the session has no extension manager at all, so `getExtensionManager` gives
      // undefined and callers have to cope with that.
      if (config.isSafeMode() || config.getBareMode()) return undefined;
      const { startExtensions } = await import('../extensions/startExtensions.ts');
      return startExtensions(config);
    },
  },
  skillManager: {
    start: 'skills',
    belongsTo: 'window',
    async make(config) {
      const { SkillManager } = await import('../skills/skillManager.ts');
      return new SkillManager(config);
    },
    // Under `release` and not `stop`, so that watching also ends for a host that only asks for the
    // resources to be let go.
    release: skills => skills.stopWatching(),
  },
  subagentManager: {
    start: 'skills',
    belongsTo: 'window',
    async make(config) {
      const { SubagentManager } = await import('../agents/definitions/subagentManager.ts');
      const agents = new SubagentManager(config);
      // Done before the manager is handed over, so whoever gets it from `config` finds the
      // subagents given for this session already loaded.
      agents.loadSessionSubagents(config.getSessionSubagents());
      return agents;
    },
  },
  permissionManager: {
    start: 'rules',
    belongsTo: 'window',
    async make(config) {
      const { PermissionManager } = await import('../permissions/permissionManager.ts');
      return new PermissionManager(config);
    },
  },
  trustedUserAnswers: {
    start: 'rules',
    belongsTo: 'window',
    async make() {
      const { TrustedUserAnswers } = await import('../permissions/trustedUserAnswers.ts');
      return new TrustedUserAnswers();
    },
  },
  visionBridge: {
    start: 'rules',
    belongsTo: 'window',
    // Hands out the object that the module exports, not a new one. Sessions in the same process
    // that use this maker therefore share it.
    make: async () => (await import('../engine/visionBridge/runBridge.ts')).visionBridge,
  },
  toolSpans: {
    start: 'rules',
    belongsTo: 'window',
    async make(config) {
      // The same condition as for `telemetry`: with it off, the module of the spans is not even
      // loaded.
      if (!config.getTelemetryEnabled()) return undefined;
      return (await import('../telemetry/tracing/spans.ts')).toolSpans;
    },
  },
  messageBus: {
    start: 'messages',
    belongsTo: 'window',
    async make(config) {
      const { MessageBus } = await import('../hooks/messageBus.ts');
      return new MessageBus(config);
    },
  },
  hookSystem: {
    start: 'hooks',
    belongsTo: 'window',
    async make(config) {
      const { HookSystem } = await import('../hooks/hookSystem.ts');
      // The message bus belongs to the step before, so it can already be asked of `config` here.
      // The system has no `stop`, since `shutdown` fires the event of the session's end through it
      // before any service is stopped.
      return new HookSystem(config);
    },
  },
  sessionService: {
    start: 'store',
    belongsTo: 'window',
    async make(config) {
      const { SessionService } = await import('../sessions/store/sessionService.ts');
      // In a worktree the session still belongs to the project.
      const storage = config.getStorage();
      // Taken from the same storage as the project's root, which may be one that the host gave.
      // Both are read once, when the service is made, and the service stays when the window goes
      // on with another session.
      const runtimeBaseDir = storage.getRuntimeBaseDir();
      return new SessionService(storage.getProjectRoot(), { runtimeBaseDir });
    },
  },
  chatRecordingService: {
    start: 'transcript',
    belongsTo: 'session',
    // Takes the writer's lease. What it loads replaces the resumed data given by the host.
    make: config => config.activateChatRecording(),
  },
  // Kept ready, because the file history is made when it is first asked for, at once.
  createFileHistoryService: {
    start: 'rewinding',
    belongsTo: 'window',
    async make() {
      const { createFileHistoryService } = await import(
        '../sessions/fileHistory/createFileHistory.ts'
      );
      // The function itself is the service and is not called here. The import is over by now, so a
      // later caller need not wait for a module.
      return createFileHistoryService;
    },
  },
  goalRuntime: {
    start: 'goals',
    belongsTo: 'session',
    async make(config) {
      // The `await` has to stand inside the negation. A promise counts as true, so without it the
      // test would never hold and each session would get a runtime.
      if (!(await needsGoalRuntime(config))) return undefined;
      const { createGoalRuntime } = await import('../goals/createGoalRuntime.ts');
      return createGoalRuntime(config);
    },
    // As a `release`, this runs in the step `resources` of `shutdown`, after the step that closes
    // the transcript. Work that must still be recorded would need a `stop`.
    release: goals => goals.dispose(),
  },
  backgroundTaskRegistry: {
    start: 'background',
    belongsTo: 'session',
    async make(config) {
      const { BackgroundTaskRegistry } = await import(
        '../agents/background/backgroundTaskRegistry.ts'
      );
      // The row belongs to the session, so the limits are read again whenever a new session gets
      // its registry.
      return new BackgroundTaskRegistry(config.getAgentsSettings().maxParallelAgentsByModel);
    },
    // `shutdown` waits for this before it closes the transcript, so agents that are ended can
    // still write down how they ended.
    stop: agents => agents.abortAll(),
  },
  backgroundShellRegistry: {
    start: 'background',
    belongsTo: 'session',
    async make() {
      const { BackgroundShellRegistry } = await import(
        '../shell/background/backgroundShellRegistry.ts'
      );
      return new BackgroundShellRegistry();
    },
    stop: shells => shells.abortAll(),
    // The same as `stop`, because a host may release without stopping, and the shells would then
    // be left running. A full `shutdown` does both, so `abortAll` is called twice and has to bear
    // that.
    release: shells => shells.abortAll(),
  },
  workflowRunRegistry: {
    // With the first workflow.
    start: 'on demand',
    belongsTo: 'session',
    async make(config) {
      const { openRunRegistry } = await import('../workflows/openRunRegistry.ts');
      return openRunRegistry(config);
    },
    // Runs only if a workflow was started: `getServiceSteps` leaves out a service whose field is
    // still empty. The same holds for the other rows made on demand.
    stop: runs => runs.abortAll(),
  },
  monitorRegistry: {
    start: 'background',
    belongsTo: 'session',
    async make() {
      const { MonitorRegistry } = await import('../shell/background/monitorRegistry.ts');
      return new MonitorRegistry();
    },
    stop: monitors => monitors.abortAll(),
  },
  memoryManager: {
    start: 'background',
    belongsTo: 'window',
    async make(config) {
      const { startMemory } = await import('../memory/startMemory.ts');
      return startMemory(config);
    },
    // Comes before the monitors, workflows, shells and agents are aborted, because their rows
    // stand above this one.
    stop: memory => memory.close(),
  },
  backgroundAgentResumeService: {
    start: 'schedules',
    belongsTo: 'window',
    // The step `schedules` comes after `servers` and `tools`, although those rows stand further
    // down. The step alone decides when a service is made. As this one has neither `stop` nor
    // `release`, its place in the table has no effect on the end either.
    async make(config) {
      const { BackgroundAgentResumeService } = await import(
        '../agents/background/resumeService.ts'
      );
      return new BackgroundAgentResumeService(config);
    },
  },
  cronScheduler: {
    // With the first need: a tool that schedules something, or tasks that the project has already.
    start: 'on demand',
    belongsTo: 'session',
    async make(config) {
      const { SessionSchedules } = await import('../scheduling/sessionSchedules.ts');
      return new SessionSchedules(config);
    },
    stop: schedules => schedules.stop(),
  },
  activeTeam: {
    start: 'on demand',
    belongsTo: 'session',
    // Its leader gives it a name, and sets it.
    make: () => undefined,
    // Gets the team that was set on `config`. Without one this is not called, and the module is
    // not loaded just to end the session.
    async stop(team) {
      const { dissolveTeam } = await import('../agents/team/leadTeam.ts');
      await dissolveTeam(team);
    },
  },
  arenaManager: {
    start: 'on demand',
    belongsTo: 'session',
    async make(config) {
      const { ArenaManager } = await import('../agents/arena/arenaManager.ts');
      return new ArenaManager(config);
    },
    stop: arena => arena.endWithSession(),
  },
  lspClient: {
    start: 'servers',
    belongsTo: 'window',
    async make(config) {
      if (!config.isLspEnabled()) return undefined;
      const { NativeLspClient } = await import('../lsp/nativeLspClient.ts');
      const client = new NativeLspClient(config);
      // The client is handed over before its servers run. Starting them is put off until after the
      // session's start, and `void` drops the promise, so nothing there waits for them.
      config.afterStart(() => void client.start());
      return client;
    },
    release: servers => servers.stop(),
  },
  mcpClientManager: {
    start: 'servers',
    belongsTo: 'window',
    // The one maker in this table that reads the options of the start: the way to send messages to
    // the host's own servers comes from there and not from `config`.
    async make(config, { sendSdkMcpMessage }) {
      const { McpClientManager } = await import('../mcp/mcpClientManager.ts');
      return new McpClientManager(config, { sendSdkMcpMessage });
    },
    // The registry of tools holds this manager too but has no `release` in its row, so the
    // connections are ended here, once.
    release: manager => manager.stop(),
  },
  toolRegistry: {
    start: 'tools',
    belongsTo: 'window',
    async make(config) {
      const { ToolRegistry } = await import('../tools/base/toolRegistry.ts');
      const { registerBuiltinTools } = await import('../tools/builtinTools.ts');
      // Subagents get the tools of their session's servers, and must not end those.
      const manager = isDerivedConfig(config) ? undefined : config.getMcpClientManager();
      // For the session itself the manager is there by now, as `servers` comes before `tools`. A
      // derived config passes undefined, and its registry has no manager to end.
      const registry: SessionToolRegistry = new ToolRegistry(config, manager);
      // The registry is passed along because `config` can't have it before this maker returns it.
      // Waiting here means that nobody gets a registry from this maker before the builtin tools
      // have been registered.
      await registerBuiltinTools(config, registry);
      return registry;
    },
  },
  llmClient: {
    start: 'conversation',
    belongsTo: 'window',
    async make(config) {
      const { LlmClient } = await import('../engine/client/llmClient.ts');
      return new LlmClient(config);
    },
    // The last row with a `stop`, so this is the first service to be stopped, while the others are
    // still at work.
    stop: client => client.reportEnd(),
  },
  // Kept ready, because the client is made at once, and anew after each change of the model.
  createBaseLlmClient: {
    start: 'conversation',
    belongsTo: 'window',
    async make() {
      const { BaseLlmClient } = await import('../engine/sideRequests/baseLlmClient.ts');
      // This `config` is the caller's and not the one the service was made for, so a subagent can
      // pass its own and get a client for it.
      return config => new BaseLlmClient(config);
    },
  },
};

export type ServiceName = keyof SessionServices;

/** The fields of `Config` that hold the services; each is absent until the session has one. */
export type ServiceFields = { [Name in ServiceName]: SessionServices[Name] | undefined };

/** `getSkillManager` for `skillManager`. */
export type ServiceGetters = {
  /**
   * Only the types of the getters. `plainGetters.ts` builds the methods at run time by the same
   * rule, and the two must agree: `lspClient` gives `getLspClient`, and `createBaseLlmClient`
   * gives `getCreateBaseLlmClient`.
   */
  [Name in ServiceName as `get${Capitalize<Name>}`]: () => SessionServices[Name] | undefined;
};

/** For code that treats all services alike. */
export function getServiceRows(): Array<[name: ServiceName, row: ServiceRow<never>]> {
  // `Object.entries` keeps the order in which the rows are written, and the end of the session
  // relies on that. It types the keys as plain strings, hence the cast. With `never` as the
  // service, rows of different services fit into one list, but a caller has to cast what it passes
  // to `stop` or `release`, as `getServiceSteps` does. The array is new at each call, while the
  // rows in it are shared.
  return Object.entries(SESSION_SERVICES) as Array<[ServiceName, ServiceRow<never>]>;
}
