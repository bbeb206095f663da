import type { LlmClient } from '../core/client/llmClient.ts';
import type {
  ContentGenerator,
  SystemInstruction,
} from '../core/contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../core/contentGenerator/contentGeneratorConfig.ts';
import type { OutputStyle } from '../core/outputStyles/outputStyle.ts';
import type { VisionBridge } from '../core/scheduler/toolResultImages.ts';
import type { ToolSpans } from '../core/scheduler/toolSpans.ts';
import type { BaseLlmClient } from '../core/sideRequests/baseLlmClient.ts';
import type { ExtensionRefreshState } from '../extensions/extensionRefreshState.ts';
import type { FileDiscoveryService, FileFilteringOptions } from '../files/fileDiscoveryService.ts';
import type { FileReadCache } from '../files/fileReadCache.ts';
import type { FileSystemService } from '../files/fileSystemService.ts';
import { WorkspaceContext } from '../files/workspaceContext.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import type { ConditionalRules } from '../memory/contextFiles/conditionalRules.ts';
import type { FieldSources, GenerationConfig } from '../models/generationConfig.ts';
import { ModelsConfig } from '../models/modelsConfig.ts';
import type { MemoryPressureConfig } from '../runtime/memoryPressure/memoryPressureConfig.ts';
import type { MemoryPressureMonitor } from '../runtime/memoryPressure/memoryPressureMonitor.ts';
import type { FileHistoryService } from '../sessions/fileHistory/fileHistoryService.ts';
import type { FileHistorySnapshot } from '../sessions/fileHistory/snapshots.ts';
import type { SessionWriterLease } from '../sessions/lock/sessionWriterLease.ts';
import type { RecordingFailure } from '../sessions/recording/chatRecordingService.ts';
import type { BackgroundShellRegistry } from '../shell/background/backgroundShellRegistry.ts';
import type { ToolRegistry } from '../tools/base/toolRegistry.ts';
import { ApprovalMode } from './approvalMode.ts';
import type { Config } from './config.ts';
import type { GitCoAuthor } from './normalisers.ts';
import type { TodoReminderState } from './operations/todoReminders.ts';
import { type ConfigParameters, DEFAULT_FACTORIES, type ServiceFactories } from './parameters.ts';
import type * as services from './services.ts';
import { Storage } from './storage/storage.ts';
import type * as values from './valueTypes.ts';

/**
 * The plain values of a session: the host gives them, the initial value counts when it doesn't.
 * All stay writable, because a derived config covers one by assigning it to itself.
 */
export class ConfigValues {
  // Identity and front end
  sessionId = '';
  cliVersion: string | undefined = undefined;
  interactive = false;
  /** An editor drives the session over the Agent Client Protocol. */
  experimentalZedIntegration = false;
  /** A program drives the session over stream-JSON. */
  sdkMode = false;
  inputFormat: values.InputFormat = 'text';
  outputFormat: values.OutputFormat = 'text';
  includePartialMessages = false;
  jsonSchema: Record<string, unknown> | undefined = undefined;
  screenReader = false;
  channel: string | undefined = undefined;
  sessionSourceType: string | undefined = undefined;
  sessionSourceId: string | undefined = undefined;
  /** Where the id comes from. A chosen one must not have been used, a resumed one must. */
  sessionOrigin: 'new' | 'chosen' | 'resumed' = 'new';
  /** Given by a host that has read it, or loaded when the session starts. */
  resumedSessionData: services.ResumedSessionData | undefined = undefined;
  /** "certified": the transcript can be handed over to a successor without a gap. */
  sessionWriterTakeoverPolicy: 'certified' | undefined = undefined;
  restoreAskUserQuestion = false;
  /** Whether a small file beside the transcript says which process runs the session, and where. */
  runtimeStatusEnabled = false;
  bugCommand: values.BugCommandSettings | undefined = undefined;
  /** Texts for the user. Front ends print the entries they have not printed yet. */
  warnings: string[] = [];

  // Modes
  debugMode = false;
  bareMode = false;
  safeMode = false;
  approvalMode: ApprovalMode = ApprovalMode.DEFAULT;
  sandbox: values.SandboxConfig | undefined = undefined;

  // Folders and trust
  /** The process's own folder unless given, and so is `cwd`. */
  targetDir = '';
  cwd = '';
  /** The folder isn't final yet: `activateProvisionalWorkspace` completes the start. */
  provisionalWorkspace = false;
  /** Whether folders are asked for trust at all; for this folder's verdict see `readFolderTrust`. */
  folderTrustFeature = false;
  /** Asked anew each time: the user may decide, or change the verdict, while the session runs. */
  readFolderTrust: (folder: string) => boolean | undefined = () => undefined;
  /** Why a key must not go to its model's server; nothing when it may. */
  explainRefusedDestination: (config: GenerationConfig) => string | undefined = () => undefined;
  fileFilteringOptions: FileFilteringOptions | undefined = undefined;
  /** Inside the project. Without it plans lie in the user's own folder. */
  plansDirectory: string | undefined = undefined;
  sessionWorkflowEnabled = false;

  // Models
  modelsConfig = new ModelsConfig();
  fastModel: string | undefined = undefined;
  compactionModel: string | undefined = undefined;
  visionModel: string | undefined = undefined;
  voiceModel: string | undefined = undefined;
  advisorModel: string | undefined = undefined;
  imageGenerationModel: string | undefined = undefined;
  embeddingModel = 'text-embedding-3-small';
  modelFallbacks: readonly string[] = [];
  proxy: string | undefined = undefined;
  /** One process may hold several sessions; one of them owns the process-wide model variables. */
  ownsModelEnvSlot = true;
  outboundAllowDynamicHeaderValues = false;
  outboundCorrelationPropagateTraceContext = false;

  // What the model reads
  systemPrompt: SystemInstruction | undefined = undefined;
  appendSystemPrompt: string | undefined = undefined;
  contextFileNames: readonly string[] = ['TARN.md'];
  memoryImportFormat: 'tree' | 'flat' = 'tree';
  contextRuleExcludes: readonly string[] = [];
  /** The text of the context files and rules. */
  userMemory = '';
  autoMemoryPrompt = '';
  outputStyleName = 'default';
  outputStyle: OutputStyle | undefined = undefined;
  skipStartupContext = false;
  autoCompactThreshold: number | undefined = undefined;
  compactionSettings: values.CompactionSettings | undefined = undefined;
  toolResultsThresholdMinutes = 60;
  toolResultsKeepRecent = 5;

  // Limits; -1 means none
  maxSessionTurns = -1;
  maxWallTimeSeconds = -1;
  maxToolCalls = -1;
  /** Calls of one turn, as set by the user: 0 means no limit. */
  maxToolCallsPerTurn: number | undefined = undefined;
  maxSubagentDepth: number | undefined = undefined;
  goalTokenBudget = -1;
  goalCheckpointTimeoutSeconds: number | undefined = undefined;
  /** Characters of one tool's output. */
  truncateToolOutputThreshold = 25_000;
  truncateToolOutputLines = 1_000;
  /** Characters of all outputs of one batch of calls. */
  toolOutputBatchBudget = 200_000;
  skipLoopDetection = false;

  // Tools
  coreTools: readonly string[] | undefined = undefined;
  /** Like the two lists of rules, but from a program that embeds the engine. */
  allowedTools: readonly string[] = [];
  excludeTools: readonly string[] = [];
  disabledTools: ReadonlySet<string> = new Set();
  /** Tools that are always sent instead of being listed for later. */
  visibleTools: ReadonlySet<string> = new Set();
  webSearchSettings: values.WebSearchSettings | undefined = undefined;
  useBuiltinRipgrep = true;
  todoWriteEnabled = true;
  fileReadCacheDisabled = false;
  /** Files are kept as they were before each prompt, so that it can be undone. */
  fileCheckpointingEnabled = true;
  cronEnabled = false;
  workflowsEnabled = false;
  recordArtifactEnabled = false;
  shellExecutionConfig: values.ShellExecutionConfig = {};
  shellDefaultTimeoutMs: number | undefined = undefined;
  toolInvocationGuard: values.ToolInvocationGuard | undefined = undefined;
  subSessionSpawner: services.SubSessionSpawner | undefined = undefined;
  modelInvocableCommandsExecutor: values.ModelInvocableCommandsExecutor | undefined = undefined;
  gitCoAuthor: GitCoAuthor = { commit: true, pr: true };
  cronRecurringMaxAgeDays: number | undefined = undefined;

  // Permissions
  permissionsAllow: readonly string[] = [];
  permissionsAsk: readonly string[] = [];
  permissionsDeny: readonly string[] = [];
  persistPermissionRule: values.PersistPermissionRule | undefined = undefined;
  shouldAvoidPermissionPrompts: boolean | undefined = undefined;
  autoModeSettings: values.AutoModeSettings = {};
  autoModeDenialState: values.AutoModeDenialState = {
    consecutiveBlock: 0,
    consecutiveUnavailable: 0,
    totalBlock: 0,
    totalUnavailable: 0,
  };

  // Hooks
  userHooks: Record<string, unknown> | undefined = undefined;
  /** Read only through `getProjectHooks`, which asks whether the folder is trusted. */
  projectHooks: Record<string, unknown> | undefined = undefined;
  disableAllHooks = false;
  allowedHttpHookUrls: readonly string[] = [];
  allowPrivateNetworkHooks = false;

  // Tool servers and extensions
  mcpServers: Record<string, MCPServerConfig> = {};
  /** In safe mode these replace all others. */
  topTierMcpServers: Record<string, MCPServerConfig> = {};
  runtimeMcpServers: ReadonlyMap<string, MCPServerConfig> = new Map();
  allowedMcpServers: readonly string[] | undefined = undefined;
  excludedMcpServers: readonly string[] | undefined = undefined;
  mcpServersPendingApproval: ReadonlySet<string> = new Set();
  overrideExtensions: readonly string[] | undefined = undefined;
  disabledSkillNames: readonly string[] = [];
  /** Names of skills that count as enabled whatever their extension says. */
  enabledSkillNamesProvider: (() => readonly string[]) | undefined = undefined;
  lspEnabled = false;

  // Agents and memory
  agentsSettings: values.AgentsSettings = {};
  managedMemoryAvailable = false;
  managedAutoMemoryEnabled = false;
  managedAutoDreamEnabled = false;
  autoSkillEnabled = false;
  teamMemoryEnabled = false;
  enableTeamMemorySync = false;
  memoryAgentMaxTurns: number | undefined = undefined;
  memoryAgentTimeoutMinutes: number | undefined = undefined;

  // Publishing and reporting
  artifactPublisherKind: 'local' | 'host' | 'kelvo' = 'local';
  artifactPublisherHostConfig: values.ArtifactHostSettings | undefined = undefined;
  artifactPublisherKelvoConfig: values.ArtifactKelvoSettings | undefined = undefined;
  telemetrySettings: values.TelemetrySettings = {};

  memoryPressureConfig: MemoryPressureConfig | undefined = undefined;
}

/** Everything a session holds: its values, and what comes and goes while it lives. */
export class ConfigFields extends ConfigValues {
  factories: ServiceFactories;
  /** The folder whose settings and hooks the session has. It may have moved to another one since. */
  settingsDir: string;
  storage: Storage;
  workspaceContext: WorkspaceContext;

  // Life
  initialized = false;
  initializationPromise: Promise<void> | undefined = undefined;
  initializationSettled = false;
  initializationSucceeded = false;
  shutdownRequested = false;
  sessionEndReported = false;
  /** What else must be let go when the session ends: watchers, listeners, timers. */
  ownedResources: OwnedResource[] = [];
  /** Who waits for the services of the session. */
  startListeners: Array<() => void> = [];
  unregisterExitCleanup: (() => void) | undefined = undefined;
  provisionalWorkspaceActivation: Promise<void> | undefined = undefined;
  provisionalWorkspaceActivated = false;
  mcpDiscoveryPromise: Promise<void> | undefined = undefined;
  resourceShutdownPromise: Promise<void> | undefined = undefined;
  resourceShutdownAfterInitializationScheduled = false;

  // The right to write the transcript
  sessionWriterHandoffRequested = false;
  sessionWriterShutdownRequested = false;
  sessionWriterActivationPromise: Promise<services.ChatRecordingService | undefined> | undefined =
    undefined;
  sessionWriterClosePromise: Promise<void> | undefined = undefined;
  /** Held for this session, but not by its recorder yet. */
  pendingSessionWriterLease: SessionWriterLease | undefined = undefined;
  pendingSessionWriterRelease: { lease: SessionWriterLease; promise: Promise<void> } | undefined =
    undefined;
  chatRecordingFailureListeners: Array<(failure: RecordingFailure) => unknown> = [];

  // What other processes see of the session
  /** Changes of the session's record are accepted. */
  sessionRegistryActive = false;
  /** The record is there, and is this process's. */
  sessionRegistered = false;
  /** The end of the queue; the other one is for the status file. Neither ever fails. */
  sessionRegistryWrite: Promise<void> = Promise.resolve();
  runtimeStatusWrite: Promise<void> = Promise.resolve();

  // What a resumed session still has to get back
  sessionRestoreRuntime: SessionRestoreRuntime | undefined = undefined;
  /** Prepared by a host that loads only what it shows. */
  pendingSessionRestoreProjection: object | undefined = undefined;
  restoredFileHistory = false;
  goalRestoreActivation: (() => unknown) | undefined = undefined;
  rejectGoalRestoreActivation: ((reason: Error) => void) | undefined = undefined;
  pendingRecoveredAgentsNotice: string | undefined = undefined;

  // Goals
  goalRuntimeReady: Promise<services.GoalRuntime> | undefined = undefined;
  pendingGoalRestore: PendingGoalRestore | undefined = undefined;
  goalTurnHost: services.GoalTurnHost | undefined = undefined;
  goalTurnHostUnbind: (() => void) | undefined = undefined;
  /** Rises with each host: the unbind function of an earlier one does nothing any more. */
  goalTurnHostGeneration = 0;

  // Tool servers
  /** As they were when they were last connected; absent before that. */
  connectedMcpServers: Record<string, MCPServerConfig> | undefined = undefined;
  recentlyRemovedMcpServers: ReadonlySet<string> = new Set();
  mcpRefresh: McpRefresh = { running: Promise.resolve(), next: undefined };

  // Approval mode
  prePlanMode: ApprovalMode | undefined = undefined;
  /** There while plan mode is on and whoever switched it on has said what follows it. */
  planExecutionMode: ApprovalMode | undefined = undefined;
  /** Rises with each change of the mode: a call judged before the change notices it by this. */
  approvalModeGeneration = 0;
  manualPlanExitNoticeEventState: PlanExitEvent = { version: 0, kind: 'clear' };
  manualPlanExitCursor: PlanExitCursor | undefined = undefined;
  sessionWorkflowPlanRevision: SessionWorkflowPlanRevision | undefined = undefined;
  /** There while this config is in mode `auto`. */
  releaseDangerousRules: (() => void) | undefined = undefined;

  // Texts of the running conversation
  todoReminderState: TodoReminderState | undefined = undefined;
  liveAppendSystemPrompt: string | undefined = undefined;
  staticSystemPrefix: string | undefined = undefined;
  /** Rules for some files only; there once the context files are loaded. */
  conditionalRules: ConditionalRules | undefined = undefined;
  /** All styles to choose from; there once the session's style is known. */
  outputStyleNames: readonly string[] = [];

  // Services; each is absent until the session has one
  contentGenerator: ContentGenerator | undefined = undefined;
  contentGeneratorConfig: ContentGeneratorConfig | undefined = undefined;
  contentGeneratorConfigSources: FieldSources | undefined = undefined;
  telemetry: services.TelemetryExporter | undefined = undefined;
  llmClient: LlmClient | undefined = undefined;
  baseLlmClient: BaseLlmClient | undefined = undefined;
  /** Made anew after each change of the model, at once: so the maker is kept ready. */
  createBaseLlmClient: ((config: Config) => BaseLlmClient) | undefined = undefined;
  toolRegistry: SessionToolRegistry | undefined = undefined;
  promptRegistry: services.PromptRegistry | undefined = undefined;
  resourceRegistry: services.ResourceRegistry | undefined = undefined;
  fileDiscoveryService: FileDiscoveryService | undefined = undefined;
  fileReadCache: FileReadCache | undefined = undefined;
  fileSystemService: FileSystemService | undefined = undefined;
  fileHistoryService: FileHistoryService | undefined = undefined;
  createFileHistoryService: ((config: Config) => FileHistoryService) | undefined = undefined;
  permissionManager: services.PermissionManager | undefined = undefined;
  trustedUserAnswers: services.TrustedUserAnswers | undefined = undefined;
  visionBridge: VisionBridge | undefined = undefined;
  toolSpans: ToolSpans | undefined = undefined;
  hookSystem: services.HookSystem | undefined = undefined;
  messageBus: services.MessageBus | undefined = undefined;
  chatRecordingService: services.ChatRecordingService | undefined = undefined;
  sessionService: services.SessionService | undefined = undefined;
  extensionManager: services.ExtensionManager | undefined = undefined;
  extensionRefreshState: ExtensionRefreshState | undefined = undefined;
  skillManager: services.SkillManager | undefined = undefined;
  subagentManager: services.SubagentManager | undefined = undefined;
  backgroundTaskRegistry: services.BackgroundRegistry | undefined = undefined;
  backgroundAgentResumeService: services.BackgroundAgentResumeService | undefined = undefined;
  backgroundShellRegistry: BackgroundShellRegistry | undefined = undefined;
  monitorRegistry: services.MonitorRegistry | undefined = undefined;
  workflowRunRegistry: services.BackgroundRegistry | undefined = undefined;
  cronScheduler: services.CronScheduler | undefined = undefined;
  goalRuntime: services.GoalRuntime | undefined = undefined;
  memoryManager: services.MemoryManager | undefined = undefined;
  arenaManager: services.ArenaManager | undefined = undefined;
  lspClient: services.LspClient | undefined = undefined;
  lspInitializationError: string | undefined = undefined;
  memoryPressureMonitor: MemoryPressureMonitor | undefined = undefined;

  constructor({ storage, factories, ...values }: ConfigParameters) {
    super();
    const given = Object.entries(values).filter(([, value]) => value !== undefined);
    Object.assign(this, Object.fromEntries(given));
    this.targetDir ||= process.cwd();
    this.cwd ||= this.targetDir;
    this.settingsDir = this.targetDir;
    this.factories = { ...DEFAULT_FACTORIES, ...factories };
    this.storage = storage ?? new Storage(this.targetDir);
    this.workspaceContext = new WorkspaceContext(this.targetDir);
  }
}

/** The registry with the manager of the session's tool servers. */
export type SessionToolRegistry = ToolRegistry<services.McpClientManager>;

/** Tells the model, once, that the user has left plan mode by hand. */
export interface PlanExitEvent {
  version: number;
  kind: 'clear' | 'manual-exit';
}

/** The last event that this conversation has heard of. */
export interface PlanExitCursor {
  seenVersion: number;
}

/** The plan by whose todo items a session works. */
export interface SessionWorkflowPlanRevision {
  planId: string;
  /** The tool call that made the plan. */
  sourceCallId: string;
  todoIds: readonly string[];
  approved?: true;
}

export interface SessionRestoreRuntime {
  fileHistorySnapshots?: readonly FileHistorySnapshot[];
  attributionSnapshot?: object;
}

/** Waits until the transcript can be written. */
export interface PendingGoalRestore {
  runtime: services.GoalRuntime;
  resolve(runtime: services.GoalRuntime): void;
  reject(reason: unknown): void;
}

export interface McpRefresh {
  running: Promise<void>;
  /** One more pass for all who ask during the running one. */
  next: Promise<void> | undefined;
}

export interface OwnedResource {
  name: string;
  release(): void | Promise<void>;
}
