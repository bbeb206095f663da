/*
 * Gives one session a single object to ask and to command: its methods mainly pass `this` on to
 * functions in other modules or read and set fields inherited from the base classes. Handing over
 * `this`, and not some captured session, lets a derived config answer with its own overrides. The
 * order of a life is construction, then `initialize`, which starts the services and afterwards
 * runs the actions queued by `afterStart`, then `shutdown`. Judging in auto mode, activating a
 * recording and closing its writer load their modules at the call, so they cost nothing before.
 */
import type { ArenaManager } from '../agents/arena/arenaManager.ts';
import { cleanupArenaRuntime } from '../agents/arena/cleanupArena.ts';
import { CommitAttributionService } from '../attribution/commitAttribution.ts';
import * as signIn from '../engine/contentGenerator/signIn.ts';
import { getOutputLanguageFilePath } from '../engine/prompts/outputLanguage.ts';
import type { BaseLlmClient } from '../engine/sideRequests/baseLlmClient.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import {
  type ExtensionRefreshState,
  getExtensionRefreshState,
} from '../extensions/extensionRefreshState.ts';
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import { type FileReadCache, getFileReadCache } from '../files/fileReadCache.ts';
import type { FileSystemService } from '../files/fileSystemService.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import type { GoalRuntime } from '../goals/goalRuntime.ts';
import type { GoalTurnHost } from '../goals/goalRuntimeTypes.ts';
import * as goals from '../goals/sessionGoals.ts';
import * as restore from '../goals/sessionRestore.ts';
import type { DebugLogger } from '../log/debugLogger.ts';
import * as lsp from '../lsp/lspStatus.ts';
import * as mcpRefresh from '../mcp/mcpRefresh.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import * as toolServers from '../mcp/toolServers.ts';
import * as memoryContext from '../memory/memoryContextWarning.ts';
import { getTeamMemorySyncEnabled, isManagedMemoryAvailable } from '../memory/memorySwitches.ts';
import type { AuthType } from '../models/authType.ts';
import type { ModelProviders, ProviderProtocol } from '../models/modelRegistry.ts';
import * as modeState from '../permissions/modes/modeState.ts';
import * as plans from '../permissions/modes/planMode.ts';
import * as modes from '../permissions/modes/setApprovalMode.ts';
import type { AutoModeJudge } from '../permissions/toolCallGate.ts';
import {
  createMemoryPressureMonitor,
  getMemoryPressureMonitor,
  type MemoryPressureMonitor,
} from '../runtime/memoryPressure/memoryPressureMonitor.ts';
import type { FileHistoryService } from '../sessions/fileHistory/fileHistoryService.ts';
import * as planFiles from '../sessions/plans/planFiles.ts';
import type { ChatRecordingService } from '../sessions/recording/chatRecordingService.ts';
import * as recording from '../sessions/recording/recordingFailures.ts';
import * as registration from '../sessions/sidecars/sessionRegistration.ts';
import { isSkillEnabled, type ListedSkill } from '../skills/isSkillEnabled.ts';
import { registerImageGenerationTool } from '../tools/registerImageGeneration.ts';
import * as todos from '../tools/todo/todoReminders.ts';
import { areWorkflowsEnabled } from '../workflows/workflowsEnabled.ts';
import type { ApprovalMode } from './approvalMode.ts';
import { changeSession } from './changeSession.ts';
import * as computed from './computedValues.ts';
import { getSessionConfig } from './derivedConfig.ts';
import type { OwnedResource } from './fields.ts';
import * as life from './lifecycle.ts';
import { ConfigWithModels } from './modelMethods.ts';
import * as onDemand from './onDemand.ts';
import type { ConfigParameters } from './parameters.ts';
import type { ServiceName, SessionToolRegistry } from './sessionServices.ts';
import * as shutdown from './shutdown.ts';
import { startService } from './startSteps.ts';
import type { AutoModeDenialState, ShellExecutionConfig } from './valueTypes.ts';

/**
 * Answers every question about one session and hands out its services. A derived config is an
 * object whose prototype is another one. So there is nothing private here, nothing bound and no
 * accessor: every method reads through `this`, and what is assigned to a derived config stays there.
 */
export class Config extends ConfigWithModels {
  /**
   * Runs for a session's own config only. A derived config comes from `Object.create`, which calls
   * no constructor, so deriving one neither makes a second monitor nor publishes the model
   * environment again. No service is started here; that is left to `initialize`.
   */
  constructor(parameters: ConfigParameters = {}) {
    super(parameters);
    createMemoryPressureMonitor(this);
    this.publishModelEnv();
  }

  // Life

  initialize(options?: life.InitializeOptions): Promise<void> {
    // A call during a running start waits for that same run, and of its own options only the
    // signal counts, checked once on joining. After the run has settled a further call throws,
    // even if the start failed, so there is no second try on the same object. A derived config, or
    // one whose shutdown has been requested, throws as well.
    return life.initialize(this, options);
  }

  isInitialized(): boolean {
    // Not the same as the field `initialized`, which is set as soon as the start begins. This one
    // turns true after the start has completed, so it stays false while the start runs and after
    // it has failed.
    return this.initializationSucceeded;
  }

  /** Runs the action once the session has its services: at once if it has them. */
  afterStart(action: () => void): void {
    // The start sets the flag before it empties the queue, so an action that itself calls
    // `afterStart` gets its inner action run at once and not lost. After a failed start the queued
    // actions do not run. An action must not throw: the rest have already been taken out of the
    // queue and would be dropped, and `initialize` would reject.
    if (this.initializationSucceeded) action();
    else this.startListeners.push(action);
  }

  /**
   * Does nothing unless the workspace is provisional and not yet activated. Callers that overlap
   * share one run, and a run that failed is kept, so later calls reject with the same error
   * instead of starting again.
   */
  activateProvisionalWorkspace(): Promise<void> {
    return life.activateProvisionalWorkspace(this);
  }

  startMcpDiscoveryInBackground(): void {
    mcpRefresh.startMcpDiscoveryInBackground(this);
  }

  waitForMcpReady(): Promise<void> {
    return mcpRefresh.waitForMcpReady(this);
  }

  /** Lets a resource go when the session ends. */
  addOwnedResource(resource: OwnedResource): void {
    // The array is changed in place. A resource added through a derived config therefore lands in
    // the session's own list, found through the prototype; assigning a new array here would leave
    // it on the derived object alone.
    this.ownedResources.push(resource);
  }

  /**
   * `initialize` also registers this method as an exit cleanup and calls it there without
   * arguments, so it has to work when no options are given.
   */
  shutdown(options?: shutdown.ShutdownOptions): Promise<void> {
    return shutdown.shutdown(this, options);
  }

  shutdownResources(waitForInitialization: boolean): Promise<void> {
    return shutdown.shutdownResources(this, waitForInitialization);
  }

  scheduleResourceShutdownAfterInitialization(): void {
    shutdown.scheduleResourceShutdownAfterInitialization(this);
  }

  runResourceShutdown(): Promise<void> {
    return shutdown.runResourceShutdown(this);
  }

  /** Makes a service later than at the start, or anew. */
  startService(name: ServiceName): Promise<void> {
    return startService(this, name);
  }

  /** A registry of its own: a subagent's tools must work for the subagent's config. */
  createToolRegistry(options?: life.InitializeOptions): Promise<SessionToolRegistry | undefined> {
    return onDemand.createToolRegistry(this, options);
  }

  /** Goes on with another session in the same window. */
  changeSession(sessionId: string, origin: 'new' | 'resumed'): Promise<void> {
    return changeSession(this, sessionId, origin);
  }

  // Modes and trust

  setApprovalMode(mode: ApprovalMode, options?: modes.SetApprovalModeOptions): void {
    modes.setApprovalMode(this, mode, options);
  }

  /** For hosts that also know in which mode the plan will be carried out. */
  setPlanMode(
    enabled: boolean,
    executionMode: ApprovalMode,
    options?: modes.SetApprovalModeOptions,
  ): void {
    plans.setPlanMode(this, enabled, executionMode, options);
  }

  /** The mode to which the end of plan mode leads back. */
  getPrePlanMode(): ApprovalMode | undefined {
    // The mode state is kept in `modeOf`, with the config as its key, and not in a field. The
    // record is read without a check, so `modeOf` must yield one for whichever config is asked,
    // derived ones included.
    return modeState.modeOf.get(this).prePlanMode;
  }

  getPlanExecutionMode(): ApprovalMode | undefined {
    return modeState.modeOf.get(this).planExecutionMode;
  }

  getApprovalModeGeneration(): number {
    return modeState.modeOf.get(this).generation;
  }

  getManualPlanExitNoticeEventState(): modeState.PlanExitEvent {
    return modeState.getPlanExitEvent(this);
  }

  takePendingManualPlanExitNotice(): plans.ManualPlanExitNotice | undefined {
    return plans.takePendingManualPlanExitNotice(this);
  }

  restorePendingManualPlanExitNotice(version: number): void {
    plans.restorePendingManualPlanExitNotice(this, version);
  }

  isWorkflowsEnabled(): boolean {
    return areWorkflowsEnabled(this);
  }

  /**
   * The parameter's type is taken from the function that receives it, so a change of that
   * signature reaches this one by itself.
   */
  setSessionWorkflowPlanRevision(
    revision: Parameters<typeof plans.setSessionWorkflowPlanRevision>[1],
  ): void {
    plans.setSessionWorkflowPlanRevision(this, revision);
  }

  getSessionWorkflowPlanRevision(): plans.SessionWorkflowPlanRevision | undefined {
    return plans.getSessionWorkflowPlanRevision(this);
  }

  /** True or false once the user has decided, else nothing. Only a start asks, so later it is a no. */
  isTrustedFolder(): boolean | undefined {
    // Trust belongs to the folder of the session, not to that of a subagent. If the session is in
    // /work and an agent's config has the target /work/tree, the question is still about /work,
    // because the values come from the end of the prototype chain.
    const { targetDir, folderTrustFeature, hasChangedFolder } = getSessionConfig(this);
    // With the trust feature on, a missing decision is undefined before the folder has changed, so
    // that a host can still ask, and false afterwards. With the feature off it stays undefined in
    // both cases.
    const undecided = folderTrustFeature && hasChangedFolder ? false : undefined;
    // It has to be `??` and not `||`: a recorded false must stay false. With `||`, a no given
    // before any change of folder would become undefined and look like a question still open.
    return this.readFolderTrust(targetDir) ?? undecided;
  }

  /** The user has said no, which is more than to have said nothing. */
  isDistrustedFolder(): boolean {
    // Compares with false itself, as an undecided folder gives undefined. After a change to a
    // folder without a decision, with the feature on, `isTrustedFolder` is false and this is false
    // too, so the two are not opposites.
    return this.readFolderTrust(getSessionConfig(this).targetDir) === false;
  }

  createAutoModeJudge(): AutoModeJudge {
    // The arrow function keeps `this`, so a judge goes on judging for the config that made it,
    // even when it is handed to other code. The evaluation module is loaded with the first call
    // and comes from the module cache after that.
    return async (call, flow, signal) => {
      const { evaluateAutoMode } = await import('../permissions/autoMode/evaluateAutoMode.ts');
      return evaluateAutoMode(this, call, flow, signal);
    };
  }

  setAutoModeDenialState(state: AutoModeDenialState): void {
    // On a derived config the assignment makes a field of its own, so a subagent's denials leave
    // the session's state as it was.
    this.autoModeDenialState = state;
  }

  // Files

  getCommitAttributionService(): CommitAttributionService {
    // No config is passed, so the answer does not depend on which session or derived config is
    // asked.
    return CommitAttributionService.getInstance();
  }

  /**
   * `deriveAgentConfig` replaces this method with one that returns the service for the agent's
   * folder.
   */
  getFileService(): FileDiscoveryService {
    return onDemand.getFileService(this);
  }

  getFileReadCache(): FileReadCache {
    // The bare name is the imported function; the method of the same name is reached only through
    // `this`. So this is no recursion, here or in the other methods written this way.
    return getFileReadCache(this);
  }

  getFileHistoryService(): FileHistoryService | undefined {
    return onDemand.getFileHistoryService(this);
  }

  setFileSystemService(service: FileSystemService): void {
    this.fileSystemService = service;
  }

  /** Where a config for another folder gets its view of the files from. */
  createWorkspaceServices(
    directory: string,
    options?: { customIgnoreFiles?: readonly string[] },
  ): { fileService: FileDiscoveryService; workspaceContext: WorkspaceContext } {
    // `this` is not handed over: the result rests on the directory and the options, and folders
    // added to this config's workspace are not carried along. `deriveStayingConfig` adds them
    // itself for that reason.
    return onDemand.createWorkspaceServices(directory, options);
  }

  getPlanFilePath(): string {
    // An agent's config may bring its own version of this method, through the option of the same
    // name in `deriveAgentConfig`. Without it, this one runs with the agent's config as `this`.
    return planFiles.getPlanFilePath(this);
  }

  savePlan(text: string): Promise<void> {
    return planFiles.savePlan(this, text);
  }

  /** Nothing when there is no plan. */
  loadPlan(): Promise<string | undefined> {
    return planFiles.loadPlan(this);
  }

  getSessionRuntimeBaseDir(): string {
    return this.storage.getRuntimeBaseDir();
  }

  getTranscriptPath(): string {
    return computed.getTranscriptPath(this);
  }

  getOutputLanguageFilePath(): string {
    return getOutputLanguageFilePath();
  }

  getDebugLogger(): DebugLogger {
    return computed.debugLogger;
  }

  // Signing in

  refreshAuth(authType: AuthType, isInitial?: boolean): Promise<void> {
    return signIn.refreshAuth(this, authType, isInitial);
  }

  switchModel(authType: AuthType, id: string, options?: signIn.SwitchModelOptions): Promise<void> {
    return signIn.switchModel(this, authType, id, options);
  }

  setModel(id: string): Promise<void> {
    return signIn.setModel(this, id);
  }

  reloadModelProvidersConfig(
    modelProviders?: ModelProviders,
    providerProtocol?: ProviderProtocol,
  ): Promise<void> {
    return signIn.reloadModelProvidersConfig(this, modelProviders, providerProtocol);
  }

  // What the model reads

  getBaseLlmClient(): BaseLlmClient {
    return onDemand.getBaseLlmClient(this);
  }

  getAppendSystemPrompt(): string | undefined {
    return computed.getAppendSystemPrompt(this);
  }

  setLiveAppendSystemPrompt(text: string | undefined): void {
    // Undefined clears the text on the session's config. On a derived one it is stored as a field
    // of its own and hides the base's text, and does not bring it back. `deriveConfig` differs
    // here: it skips overrides that are undefined.
    this.liveAppendSystemPrompt = text;
  }

  setStaticSystemPrefix(prefix: string | undefined): void {
    this.staticSystemPrefix = prefix;
  }

  refreshHierarchicalMemory(): Promise<void> {
    return onDemand.refreshHierarchicalMemory(this);
  }

  buildMemoryContextWarning(text: string): string | undefined {
    return memoryContext.buildMemoryContextWarning(this, text);
  }

  /** Without a text, the chain of the prompt has nothing open any more. */
  setActiveTodoReminder(promptId: string, text?: string): void {
    todos.setActiveTodoReminder(this, promptId, text);
  }

  takeActiveTodoReminder(promptId: string, force?: boolean): string | undefined {
    return todos.takeActiveTodoReminder(this, promptId, force);
  }

  startActiveTodoWorkChain(promptId: string, continuedPromptId?: string): void {
    todos.startActiveTodoWorkChain(this, promptId, continuedPromptId);
  }

  startAutomaticActiveTodoWorkChain(promptId: string, continuedPromptId?: string): void {
    todos.startAutomaticActiveTodoWorkChain(this, promptId, continuedPromptId);
  }

  // Tools, permissions and hooks

  /** What is not given stays as it is. */
  setShellExecutionConfig(settings: ShellExecutionConfig): void {
    // On a derived config the first call starts from the inherited settings and stores the outcome
    // on the derived object. From then on, a new value set on the base no longer reaches it.
    this.shellExecutionConfig = computed.mergeShellSettings(this.shellExecutionConfig, settings);
  }

  getMaxToolCallsPerTurn(): number {
    return computed.getMaxToolCallsPerTurn(this);
  }

  isMaxToolCallsPerTurnExplicit(): boolean {
    // Tests for undefined and not for a truthy value, so a limit of 0 counts as explicit. A
    // parameter passed as undefined does not, since the constructor drops those.
    return this.maxToolCallsPerTurn !== undefined;
  }

  getPermissionsAllow(): readonly string[] {
    // Two settings feed the list, `permissionsAllow` and `allowedTools`, so reading just one of
    // the fields would miss rules. The deny list is put together likewise from `permissionsDeny`
    // and `excludeTools`.
    return computed.joinRules(this.permissionsAllow, this.allowedTools);
  }

  getPermissionsDeny(): readonly string[] {
    return computed.joinRules(this.permissionsDeny, this.excludeTools);
  }

  registerImageGenerationTool(registry: SessionToolRegistry): Promise<void> {
    // The factory is optional. Without one, undefined is passed on; with one, a function that
    // calls it with this config, so nothing is loaded until the registration asks for it.
    const load = this.factories.imageGenerationTool;
    return registerImageGenerationTool(this, registry, load && (() => load(this)));
  }

  getMcpServers(): Record<string, MCPServerConfig> {
    return toolServers.getMcpServers(this);
  }

  getMergedMcpServers(): Record<string, MCPServerConfig> {
    return toolServers.getMergedMcpServers(this);
  }

  getMcpServerUnavailableReason(name: string): toolServers.McpServerUnavailableReason | undefined {
    return toolServers.getMcpServerUnavailableReason(this, name);
  }

  isMcpServerDisabled(name: string): boolean {
    return toolServers.isMcpServerDisabled(this, name);
  }

  /** A project has declared the server, and its user has not said yes. */
  isMcpServerPendingApproval(name: string): boolean {
    // A name that is not in the set gives false, also when no such server exists, so false says
    // nothing about whether the server is configured.
    return this.mcpServersPendingApproval.has(name);
  }

  getBlockedMcpServers(): toolServers.BlockedMcpServer[] {
    return toolServers.getBlockedMcpServers(this);
  }

  /** Takes over the servers of changed settings. */
  reinitializeMcpServers(servers: Record<string, MCPServerConfig>): Promise<void> {
    return mcpRefresh.reinitializeMcpServers(this, servers);
  }

  /** Worth asking once `waitForMcpReady` has completed. */
  getFailedMcpServerNames(): string[] {
    return toolServers.getFailedMcpServerNames(this);
  }

  setExcludedMcpServers(servers: string[]): void {
    // Replaces the former list and keeps the caller's array itself, so later changes to that array
    // show here. No server is stopped by this call.
    this.excludedMcpServers = servers;
  }

  getProjectHooks(): Record<string, unknown> | undefined {
    return computed.getProjectHooks(this);
  }

  hasHooksForEvent(event: string): boolean {
    // Without a hook system the answer is false, so callers need not check for one first.
    return this.getHookSystem()?.hasHooksForEvent(event) ?? false;
  }

  getExtensions(): ExtensionRecord[] {
    return computed.getExtensions(this);
  }

  getActiveExtensions(): ExtensionRecord[] {
    // Goes through `getExtensions`, so a derived config that replaces that method is respected.
    // The array is new at each call, but the records in it are shared.
    return this.getExtensions().filter(extension => extension.isActive);
  }

  getExtensionRefreshState(): ExtensionRefreshState {
    return getExtensionRefreshState(this);
  }

  isSkillEnabled(skill: ListedSkill): boolean {
    return isSkillEnabled(this, skill);
  }

  // Session, background work and reporting

  /** Fails when the transcript could not take another turn. */
  async assertCanStartTurn(): Promise<void> {
    // A session without a recorder passes, as there is no transcript that could refuse the turn.
    await this.getChatRecordingService()?.assertCanStartTurn();
  }

  /** Loads the session as its only writer. Nothing when this one is not recorded. */
  async activateChatRecording(): Promise<ChatRecordingService | undefined> {
    const { activateChatRecording } = await import('../sessions/recording/activateRecording.ts');
    const recorder = await activateChatRecording(this, async ({ signal }) => {
      const { proposeSessionTitle } = await import('../engine/sideRequests/sessionTitle.ts');
      const proposal = await proposeSessionTitle(this, signal);
      // A proposal that did not succeed becomes undefined, so the recorder sees a missing title
      // and not an error.
      return proposal.ok ? proposal.title : undefined;
    });
    // Comes after the activation and only if there is a recorder. Nothing is awaited, so the
    // recorder may be returned while the goal is still being restored.
    if (recorder) goals.startPendingGoalRestore(this);
    return recorder;
  }

  /** Saves what is left and gives the session free. */
  async closeSessionWriter(options?: { handoff?: boolean }): Promise<void> {
    const { closeSessionWriter } = await import('../sessions/recording/sessionWriter.ts');
    await closeSessionWriter(this, options);
  }

  /** Gives a function that unsubscribes. */
  onChatRecordingFailure(listener: recording.FailureListener): () => void {
    return recording.onChatRecordingFailure(this, listener);
  }

  /** Publishes the session in the list of live ones, without waiting. It is taken off at the end. */
  announceSession(): void {
    registration.announceSession(this);
  }

  /** For a new session id or another folder. */
  refreshCurrentRuntimeStatus(workingDirectory?: string): Promise<void> {
    return registration.refreshCurrentRuntimeStatus(this, workingDirectory);
  }

  reassertSessionRegistryRecord(): Promise<void> {
    return registration.reassertSessionRegistryRecord(this);
  }

  updateSessionRegistryIpcPath(ipcPath?: string, ipcToken?: string): Promise<void> {
    return registration.updateSessionRegistryIpcPath(this, ipcPath, ipcToken);
  }

  unregisterSessionRegistry(): Promise<void> {
    return registration.unregisterSessionRegistry(this);
  }

  /** A front end that resumes calls this before it shows the history, and the next one after it. */
  hydrateSessionRestoreFileHistory(): void {
    restore.hydrateSessionRestoreFileHistory(this);
  }

  finalizeSessionRestore(): void {
    restore.finalizeSessionRestore(this);
  }

  clearSessionRestoreProjection(): void {
    restore.clearSessionRestoreProjection(this);
  }

  loadPausedBackgroundAgents(sessionId?: string): Promise<readonly object[]> {
    return restore.loadPausedBackgroundAgents(this, sessionId);
  }

  takePendingRecoveredAgentsNotice(): string | undefined {
    return restore.takePendingRecoveredAgentsNotice(this);
  }

  getGoalRuntimeReady(): Promise<GoalRuntime | undefined> {
    return goals.getGoalRuntimeReady(this);
  }

  rebaseGoalRuntimeFromActiveTranscript(): Promise<void> {
    return goals.rebaseGoalRuntimeFromActiveTranscript(this);
  }

  /** Gives a function that ends the bond. */
  bindGoalTurnHost(host: GoalTurnHost): () => void {
    return goals.bindGoalTurnHost(this, host);
  }

  cleanupArenaRuntime(force: boolean): Promise<void> {
    return cleanupArenaRuntime(this, force);
  }

  isManagedMemoryAvailable(): boolean {
    return isManagedMemoryAvailable(this);
  }

  getTeamMemorySyncEnabled(): boolean {
    return getTeamMemorySyncEnabled(this);
  }

  getLspStatusSnapshot(): lsp.LspStatusSnapshot {
    return lsp.getLspStatusSnapshot(this);
  }

  reinitializeLsp(): Promise<lsp.LspReloadResult | undefined> {
    return lsp.reinitializeLsp(this);
  }

  setArenaManager(manager: ArenaManager | undefined): void {
    // Undefined takes the manager away; on a derived config it hides the base's manager, as with
    // the other plain setters.
    this.arenaManager = manager;
  }

  getMemoryPressureMonitor(): MemoryPressureMonitor | undefined {
    return getMemoryPressureMonitor(this);
  }

  getTelemetryEnabled(): boolean {
    // Telemetry that was not set counts as off.
    return this.telemetrySettings.enabled ?? false;
  }

  getTelemetryLogPromptsEnabled(): boolean {
    // Does not look at whether telemetry is enabled. Settings of only `logPrompts: true` give true
    // here and false from `getTelemetryEnabled`, so a caller that needs both must ask both.
    return this.telemetrySettings.logPrompts ?? false;
  }

  getTelemetryUserId(): string | undefined {
    return this.telemetrySettings.userId;
  }
}
