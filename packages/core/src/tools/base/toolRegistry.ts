import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { isExcludedServer } from '../../mcp/mcpServerConfig.ts';
import { forbidsMcpTool, normalizeMcpToolName } from '../../mcp/tools/mcpToolNames.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { compareNames } from '../../utils/text/compareNames.ts';
import { isDiscoveredCommandTool, isDiscoveredMcpTool } from './discoveredTools.ts';
import type { DeclarativeTool } from './toolBase.ts';
import { getToolAliases } from './toolEnablement.ts';

export type ToolFactory = () => Promise<DeclarativeTool>;

/** What the registry reads of its session. */
export interface ToolRegistryHost {
  getDisabledTools(): ReadonlySet<string>;
  getVisibleTools(): ReadonlySet<string>;
  getExcludedMcpServers(): readonly string[] | undefined;
  setExcludedMcpServers(servers: string[]): void;
  getPromptRegistry(): { removePromptsByServer(server: string): void } | undefined;
  getResourceRegistry(): { removeResourcesByServer(server: string): void } | undefined;
}

/** The connections to MCP servers, as far as the registry drives them. */
export interface ToolRegistryMcpManager {
  discoverMcpToolsForServer(server: string, config: ToolRegistryHost): Promise<void>;
  disconnectServer(server: string): Promise<void>;
  removeMCPServerStatus(server: string): void;
  getServerInstructions(): ReadonlyMap<string, string>;
  stop(): Promise<void>;
}

export interface DeferredToolSummary {
  name: string;
  description: string;
  /** For tools of MCP servers only. */
  serverName?: string;
}

const log = createDebugLogger('TOOLS');

/**
 * The tools that one session offers to the model: built at once, built on first use, or held back
 * until something reveals them. Tools come and go while servers connect, so readers call `warmAll`
 * and take the lists afresh before each use.
 */
export class ToolRegistry<TManager extends ToolRegistryMcpManager = ToolRegistryMcpManager> {
  private readonly tools = new Map<string, DeclarativeTool>();
  private readonly factories = new Map<string, ToolFactory>();
  private readonly inflight = new Map<string, Promise<DeclarativeTool>>();
  private readonly permissionDeferred = new Set<string>();
  private readonly revealedDeferred = new Set<string>();
  private readonly pinnedReveals = new Set<string>();
  private readonly conditions = new Map<string, () => boolean>();
  private readonly deferrals = new Map<string, () => boolean>();
  private readonly config: ToolRegistryHost;
  private readonly mcpClientManager: TManager | undefined;

  constructor(config: ToolRegistryHost, mcpClientManager?: TManager) {
    this.config = config;
    this.mcpClientManager = mcpClientManager;
  }

  isToolDisabled(name: string, aliases: readonly string[] = []): boolean {
    const disabled = this.config.getDisabledTools();
    // People write the names that they read on the screen.
    const names = [name, ...aliases, ...getToolAliases(name).readable];
    if (names.some(candidate => disabled.has(candidate))) return true;
    if (!name.startsWith('mcp__')) return false;
    return [...disabled].some(
      entry => normalizeMcpToolName(entry) === name || forbidsMcpTool(entry.trim(), name),
    );
  }

  registerTool(tool: DeclarativeTool): void {
    const aliases = isDiscoveredMcpTool(tool) ? tool.permissionAliases : [];
    if (this.isToolDisabled(tool.name, aliases)) {
      log.info(`Tool ${tool.name} skipped: present in disabledTools set.`);
      return;
    }
    let registered = tool;
    if (this.tools.has(tool.name) || this.factories.has(tool.name)) {
      if (isDiscoveredMcpTool(tool)) registered = tool.asFullyQualifiedTool();
      else log.warn(`Tool ${tool.name} is already registered. Overwriting.`);
    }
    if (this.isToolDisabled(registered.name, aliases)) {
      log.info(`Tool ${registered.name} skipped (post-rename): present in disabledTools set.`);
      return;
    }
    this.tools.set(registered.name, registered);
  }

  registerFactory(name: string, factory: ToolFactory): void {
    if (this.isToolDisabled(name)) {
      log.info(`Tool ${name} skipped: present in disabledTools set.`);
      return;
    }
    this.factories.set(name, factory);
  }

  /** Some tools depend on the provider, which may change while the session runs. */
  offerOnlyWhile(name: string, condition: () => boolean): void {
    this.conditions.set(name, condition);
  }

  /** Others are worth their place only in a request that has enough of it. */
  deferWhile(name: string, condition: () => boolean): void {
    this.deferrals.set(name, condition);
  }

  registerPermissionDeferredFactory(name: string, factory: ToolFactory): void {
    this.registerFactory(name, factory);
    if (this.factories.has(name)) this.permissionDeferred.add(name);
  }

  isPermissionDeferred(name: string): boolean {
    return this.permissionDeferred.has(name);
  }

  /** Loads on demand. Concurrent callers share one load; a failed one is tried again next time. */
  async ensureTool(name: string): Promise<DeclarativeTool | undefined> {
    if (!this.isOffered(name)) return undefined;
    const loaded = this.tools.get(name);
    if (loaded) {
      this.factories.delete(name);
      return loaded;
    }
    const running = this.inflight.get(name);
    if (running) return running;
    const factory = this.factories.get(name);
    if (!factory) return undefined;
    const load = this.load(name, factory);
    this.inflight.set(name, load);
    return load;
  }

  async warmAll({ strict = false } = {}): Promise<void> {
    const names = [...this.factories.keys()];
    if (names.length === 0) return;
    const results = await Promise.allSettled(names.map(name => this.ensureTool(name)));
    for (const result of results) {
      if (result.status === 'fulfilled') continue;
      if (strict) throw result.reason;
      log.warn('Failed to warm tool factory:', result.reason);
    }
  }

  /** A loaded tool only; never runs a factory. */
  getTool(name: string): DeclarativeTool | undefined {
    return this.isOffered(name) ? this.tools.get(name) : undefined;
  }

  /** Includes the tools that are not built yet. */
  getAllToolNames(): string[] {
    const names = [...new Set([...this.tools.keys(), ...this.factories.keys()])];
    return names.filter(name => this.isOffered(name));
  }

  getAllTools(): DeclarativeTool[] {
    this.warnAboutPendingFactories('getAllTools');
    return this.listOffered().sort((a, b) => a.displayName.localeCompare(b.displayName));
  }

  /** Sorted by code units, so that the list never changes its order: the prompt cache needs that. */
  getFunctionDeclarations({ includeDeferred = false } = {}): FunctionDeclaration[] {
    return this.listOffered()
      .filter(tool => includeDeferred || !this.isHidden(tool))
      .map(tool => tool.schema)
      .sort((a, b) => compareNames(a.name, b.name));
  }

  getFunctionDeclarationsFiltered(names: readonly string[]): FunctionDeclaration[] {
    this.warnAboutPendingFactories('getFunctionDeclarationsFiltered');
    return names.map(name => this.getTool(name)?.schema).filter(schema => schema !== undefined);
  }

  /** Revealed tools stay in the summary. */
  getDeferredToolSummary(): DeferredToolSummary[] {
    const visible = this.config.getVisibleTools();
    return this.listOffered()
      .filter(
        tool => this.isEffectivelyDeferred(tool) && !tool.alwaysLoad && !visible.has(tool.name),
      )
      .map(tool => ({
        name: tool.name,
        description: tool.description,
        ...(isDiscoveredMcpTool(tool) ? { serverName: tool.serverName } : {}),
      }))
      .sort((a, b) => compareNames(a.name, b.name));
  }

  /** The declaration is sent from the next tool-list update on. */
  revealDeferredTool(name: string): void {
    this.revealedDeferred.add(name);
  }

  isDeferredToolRevealed(name: string): boolean {
    return this.revealedDeferred.has(name);
  }

  /** The reveal survives the rediscovery of the tool's server. */
  pinDeferredToolReveal(name: string): void {
    this.pinnedReveals.add(name);
  }

  isDeferredAndHidden(name: string): boolean {
    const tool = this.tools.get(name);
    return tool !== undefined && this.isHidden(tool);
  }

  /** For the registry of a subagent: the tools that servers and commands brought, nothing else. */
  copyDiscoveredToolsFrom(source: ToolRegistry): void {
    for (const tool of source.tools.values()) {
      if (!isDiscoveredMcpTool(tool) && !isDiscoveredCommandTool(tool)) continue;
      if (this.tools.has(tool.name) || this.isToolDisabled(tool.name)) continue;
      this.tools.set(tool.name, tool);
      if (source.isPermissionDeferred(tool.name)) this.permissionDeferred.add(tool.name);
    }
  }

  removeMcpToolsByServer(server: string): void {
    for (const tool of this.tools.values()) {
      if (!isDiscoveredMcpTool(tool) || tool.serverName !== server) continue;
      this.tools.delete(tool.name);
      if (!this.pinnedReveals.has(tool.name)) this.revealedDeferred.delete(tool.name);
    }
  }

  async discoverToolsForServer(server: string): Promise<void> {
    this.forgetServer(server);
    await this.mcpClientManager?.discoverMcpToolsForServer(server, this.config);
  }

  /** The server stays excluded even when disconnecting it fails. */
  async disableMcpServer(server: string): Promise<void> {
    this.forgetServer(server);
    try {
      await this.mcpClientManager?.disconnectServer(server);
    } finally {
      try {
        const excluded = this.config.getExcludedMcpServers() ?? [];
        if (!isExcludedServer(server, excluded)) {
          this.config.setExcludedMcpServers([...excluded, server]);
        }
      } finally {
        this.mcpClientManager?.removeMCPServerStatus(server);
      }
    }
  }

  getMcpServerInstructions(): ReadonlyMap<string, string> {
    return this.mcpClientManager?.getServerInstructions() ?? new Map();
  }

  getMcpClientManager(): TManager | undefined {
    return this.mcpClientManager;
  }

  async stop(): Promise<void> {
    await Promise.allSettled(this.inflight.values());
    for (const tool of this.tools.values()) {
      try {
        await tool.dispose?.();
      } catch (error) {
        log.error(`Error disposing tool ${tool.name}:`, error);
      }
    }
    try {
      await this.mcpClientManager?.stop();
    } catch (error) {
      log.error(`Error stopping MCP clients: ${getErrorMessage(error)}`);
    }
  }

  private isOffered(name: string): boolean {
    return this.conditions.get(name)?.() ?? true;
  }

  private listOffered(): DeclarativeTool[] {
    return [...this.tools.values()].filter(({ name }) => this.isOffered(name));
  }

  private async load(name: string, factory: ToolFactory): Promise<DeclarativeTool> {
    try {
      // A factory that throws at once must not do so before its load is known as running.
      const tool = await Promise.resolve().then(factory);
      this.tools.set(name, tool);
      this.factories.delete(name);
      return tool;
    } finally {
      this.inflight.delete(name);
    }
  }

  /** Takes away all that a server has brought. */
  forgetServer(server: string): void {
    this.removeMcpToolsByServer(server);
    this.config.getPromptRegistry()?.removePromptsByServer(server);
    this.config.getResourceRegistry()?.removeResourcesByServer(server);
  }

  private isEffectivelyDeferred(tool: DeclarativeTool): boolean {
    return (
      tool.shouldDefer ||
      this.permissionDeferred.has(tool.name) ||
      this.deferrals.get(tool.name)?.() === true
    );
  }

  /** A tool that the user wants to be visible is not listed as deferred, so it has to be sent. */
  private isHidden(tool: DeclarativeTool): boolean {
    return (
      this.isEffectivelyDeferred(tool) &&
      !tool.alwaysLoad &&
      !this.revealedDeferred.has(tool.name) &&
      !this.config.getVisibleTools().has(tool.name)
    );
  }

  private warnAboutPendingFactories(operation: string): void {
    if (this.factories.size === 0) return;
    log.warn(
      `${operation}() called with ${this.factories.size} unloaded tool factories. Call warmAll() first to avoid incomplete results.`,
    );
  }
}
