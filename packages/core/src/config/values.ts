import type { SubagentConfig } from '../agents/definitions/subagentConfig.ts';
import type { SystemInstruction } from '../engine/contentGenerator/contentGenerator.ts';
import type { OutputStyle } from '../engine/outputStyles/outputStyle.ts';
import type { FileFilteringOptions } from '../files/fileDiscoveryService.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import { DEFAULT_CONTEXT_FILENAMES } from '../memory/contextFiles/contextFileNames.ts';
import type { GenerationConfig } from '../models/generationConfig.ts';
import { ModelsConfig } from '../models/modelsConfig.ts';
import type { MemoryPressureConfig } from '../runtime/memoryPressure/memoryPressureConfig.ts';
import type { ResumedSessionData } from '../sessions/records/chatRecord.ts';
import { ApprovalMode } from './approvalMode.ts';
import type { GitCoAuthor } from './normalisers.ts';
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
  /** The worktree in which the session begins, by its name or its pull request; any when empty. */
  startWorktree: string | undefined = undefined;
  /** Given by a host that has read it, or loaded when the session starts. */
  resumedSessionData: ResumedSessionData | undefined = undefined;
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
  /** Where the session works. The process's own folder unless given. */
  targetDir = '';
  /** The session works in another folder than at its start, where the user is asked about trust. */
  hasChangedFolder = false;
  /** The folder isn't final yet: `activateProvisionalWorkspace` completes the start. */
  provisionalWorkspace = false;
  /** Whether folders are asked for trust at all; for this folder's verdict see `readFolderTrust`. */
  folderTrustFeature = false;
  /** Asked anew each time: the user may decide, or change the verdict, while the session runs. */
  readFolderTrust: (folder: string) => boolean | undefined = () => undefined;
  /** Why a key must not go to its model's server; nothing when it may. */
  explainRefusedDestination: (config: GenerationConfig) => string | undefined = () => undefined;
  /** Whether the user has approved a tool server that an agent of the project brings along. */
  isAgentServerApproved: (name: string, server: MCPServerConfig) => boolean = () => true;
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
  contextFileNames: readonly string[] = DEFAULT_CONTEXT_FILENAMES;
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
  truncateToolOutputThreshold = 15_000;
  truncateToolOutputLines = 1_000;
  /** Characters of all outputs of one batch of calls; never more than the context has tokens. */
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
  cronEnabled = true;
  /** What the settings say; see `isWorkflowsEnabled`. */
  workflowsEnabled = true;
  skipWorkflowUsageWarning = false;
  recordArtifactEnabled = false;
  shellExecutionConfig: values.ShellExecutionConfig = {};
  shellDefaultTimeoutMs: number | undefined = undefined;
  toolInvocationGuard: values.ToolInvocationGuard | undefined = undefined;
  subSessionSpawner: values.SubSessionSpawner | undefined = undefined;
  scheduledTaskCreator: values.ScheduledTaskCreator | undefined = undefined;
  modelCommandFinder: values.ModelCommandFinder | undefined = undefined;
  gitCoAuthor: GitCoAuthor = { commit: true, pr: true };
  cronRecurringMaxAgeDays: number | undefined = undefined;

  // Permissions
  permissionsAllow: readonly string[] = [];
  permissionsAsk: readonly string[] = [];
  permissionsDeny: readonly string[] = [];
  persistPermissionRule: values.PersistPermissionRule | undefined = undefined;
  /** Of the allow rules, those that were made for this project or this run. */
  readProjectAllowRules: () => readonly string[] = () => [];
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
  /** Those that the host has brought. */
  sessionSubagents: readonly SubagentConfig[] = [];
  managedAutoMemoryEnabled = false;
  /** The user wants runs without a screen to learn, too, which makes them wait and costs requests. */
  memoryWantedInScripts = false;
  managedAutoDreamEnabled = false;
  autoSkillEnabled = false;
  /** An automatic skill waits for the user's yes. */
  autoSkillConfirm = true;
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

/** The getters that only read a value. A new one needs its line above and one here. */
export const VALUE_GETTERS = {
  getSessionId: 'sessionId',
  getCliVersion: 'cliVersion',
  isInteractive: 'interactive',
  getExperimentalZedIntegration: 'experimentalZedIntegration',
  getSdkMode: 'sdkMode',
  getInputFormat: 'inputFormat',
  getOutputFormat: 'outputFormat',
  getIncludePartialMessages: 'includePartialMessages',
  getJsonSchema: 'jsonSchema',
  getScreenReader: 'screenReader',
  getChannel: 'channel',
  getSessionSourceType: 'sessionSourceType',
  getSessionSourceId: 'sessionSourceId',
  getStartWorktree: 'startWorktree',
  getResumedSessionData: 'resumedSessionData',
  getRestoreAskUserQuestion: 'restoreAskUserQuestion',
  getBugCommand: 'bugCommand',
  getWarnings: 'warnings',

  getDebugMode: 'debugMode',
  getBareMode: 'bareMode',
  isSafeMode: 'safeMode',
  getApprovalMode: 'approvalMode',
  isSessionWorkflowEnabled: 'sessionWorkflowEnabled',
  getSandbox: 'sandbox',

  getTargetDir: 'targetDir',
  getProjectRoot: 'targetDir',
  getFolderTrustFeature: 'folderTrustFeature',
  getFolderTrust: 'folderTrustFeature',
  getFileFilteringOptions: 'fileFilteringOptions',
  getFileReadCacheDisabled: 'fileReadCacheDisabled',
  getFileCheckpointingEnabled: 'fileCheckpointingEnabled',

  getModelsConfig: 'modelsConfig',
  getEmbeddingModel: 'embeddingModel',
  getModelFallbacks: 'modelFallbacks',
  getVoiceModel: 'voiceModel',
  getAdvisorModel: 'advisorModel',
  getProxy: 'proxy',
  getOutboundAllowDynamicHeaderValues: 'outboundAllowDynamicHeaderValues',
  getOutboundCorrelationPropagateTraceContext: 'outboundCorrelationPropagateTraceContext',

  isLspEnabled: 'lspEnabled',

  getSystemPrompt: 'systemPrompt',
  getContextFileNames: 'contextFileNames',
  getMemoryImportFormat: 'memoryImportFormat',
  getContextRuleExcludes: 'contextRuleExcludes',
  getUserMemory: 'userMemory',
  getAutoMemoryPrompt: 'autoMemoryPrompt',
  getOutputStyleName: 'outputStyleName',
  getOutputStyle: 'outputStyle',
  getSkipStartupContext: 'skipStartupContext',
  getAutoCompactThreshold: 'autoCompactThreshold',
  getCompactionSettings: 'compactionSettings',
  getToolResultsThresholdMinutes: 'toolResultsThresholdMinutes',
  getToolResultsKeepRecent: 'toolResultsKeepRecent',

  getMaxSessionTurns: 'maxSessionTurns',
  getMaxWallTimeSeconds: 'maxWallTimeSeconds',
  getMaxToolCalls: 'maxToolCalls',
  getMaxSubagentDepth: 'maxSubagentDepth',
  getGoalTokenBudget: 'goalTokenBudget',
  getGoalCheckpointTimeoutSeconds: 'goalCheckpointTimeoutSeconds',
  getTruncateToolOutputThreshold: 'truncateToolOutputThreshold',
  getTruncateToolOutputLines: 'truncateToolOutputLines',
  getToolOutputBatchBudget: 'toolOutputBatchBudget',
  getSkipLoopDetection: 'skipLoopDetection',

  getCoreTools: 'coreTools',
  getExcludeTools: 'excludeTools',
  getDisabledTools: 'disabledTools',
  getVisibleTools: 'visibleTools',
  getWebSearchSettings: 'webSearchSettings',
  getUseBuiltinRipgrep: 'useBuiltinRipgrep',
  isTodoWriteEnabled: 'todoWriteEnabled',
  isCronEnabled: 'cronEnabled',
  isWorkflowUsageWarningSkipped: 'skipWorkflowUsageWarning',
  isRecordArtifactEnabled: 'recordArtifactEnabled',
  getShellExecutionConfig: 'shellExecutionConfig',
  getShellDefaultTimeoutMs: 'shellDefaultTimeoutMs',
  getToolInvocationGuard: 'toolInvocationGuard',
  getSubSessionSpawner: 'subSessionSpawner',
  getScheduledTaskCreator: 'scheduledTaskCreator',
  getModelCommandFinder: 'modelCommandFinder',
  getGitCoAuthor: 'gitCoAuthor',
  getCronRecurringMaxAgeDays: 'cronRecurringMaxAgeDays',

  getPermissionsAsk: 'permissionsAsk',
  getPersistPermissionRule: 'persistPermissionRule',
  getShouldAvoidPermissionPrompts: 'shouldAvoidPermissionPrompts',
  getAutoModeSettings: 'autoModeSettings',
  getAutoModeDenialState: 'autoModeDenialState',

  getUserHooks: 'userHooks',
  getDisableAllHooks: 'disableAllHooks',
  getAllowedHttpHookUrls: 'allowedHttpHookUrls',
  getAllowPrivateNetworkHooks: 'allowPrivateNetworkHooks',

  getRuntimeMcpServers: 'runtimeMcpServers',
  getExcludedMcpServers: 'excludedMcpServers',
  getAllowedMcpServers: 'allowedMcpServers',

  getAgentsSettings: 'agentsSettings',
  getSessionSubagents: 'sessionSubagents',
  getManagedAutoMemoryEnabled: 'managedAutoMemoryEnabled',
  getManagedAutoDreamEnabled: 'managedAutoDreamEnabled',
  isMemoryWantedInScripts: 'memoryWantedInScripts',
  getAutoSkillEnabled: 'autoSkillEnabled',
  getAutoSkillConfirm: 'autoSkillConfirm',
  getTeamMemoryEnabled: 'teamMemoryEnabled',
  getMemoryAgentMaxTurns: 'memoryAgentMaxTurns',
  getMemoryAgentTimeoutMinutes: 'memoryAgentTimeoutMinutes',

  getArtifactPublisherKind: 'artifactPublisherKind',
  getArtifactPublisherHostConfig: 'artifactPublisherHostConfig',
  getArtifactPublisherKelvoConfig: 'artifactPublisherKelvoConfig',
  getTelemetrySettings: 'telemetrySettings',
} as const satisfies Record<string, keyof ConfigValues>;

/**
 * What the values say. Files of the lower levels take from this what they need, because the type
 * `Config` knows everything else as well: `config: Pick<SessionValues, 'getTargetDir'>`.
 */
export type SessionValues = {
  -readonly [Getter in keyof typeof VALUE_GETTERS]: () => ConfigValues[(typeof VALUE_GETTERS)[Getter]];
};
