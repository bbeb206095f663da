/*
 * Turns the list of a shared server into what one session sees in its own registries. The pool
 * entry calls the apply methods when the session joins and whenever a new list arrives, and each
 * replaces what the registry had from this server. Settings are kept here rather than in the
 * entry, so a change for one session leaves the others alone.
 */
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { McpPrompt, McpResourceRecord } from '../mcpClient.ts';
import { isEnabled, mcpSessionMetadataKey } from '../mcpConfigKeys.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import type { DiscoveredMCPTool } from '../tools/discoveredMcpTool.ts';

/** A shared server as one session has it: with the tools, the trust and the names of its settings. */
export class SessionMcpView {
  readonly sessionId: string;
  readonly serverName: string;
  private readonly config: Config;
  private cfg: MCPServerConfig;

  constructor(serverName: string, cfg: MCPServerConfig, config: Config) {
    this.sessionId = config.getSessionId();
    this.serverName = serverName;
    this.cfg = cfg;
    this.config = config;
  }

  applyTools(snapshot: readonly DiscoveredMCPTool[]): void {
    const registry = this.config.getToolRegistry();
    const { trust, alwaysLoadTools } = this.cfg;
    // Removed first, so a tool that the server has dropped or the new settings exclude does not
    // stay behind.
    registry?.removeMcpToolsByServer(this.serverName);
    for (const tool of snapshot) {
      // Checked by the server's own name for the tool, not by the `mcp__` name it is registered
      // under.
      if (!isEnabled({ name: tool.serverToolName }, this.serverName, this.cfg)) continue;
      // One tool that can't be registered must not keep the rest from the session.
      try {
        registry?.registerTool(
          tool.withSessionConfig(trust, alwaysLoadTools === true, this.config),
        );
      } catch (error) {
        log.warn(`The tool ${tool.name} could not be registered: ${getErrorMessage(error)}`);
      }
    }
  }

  applyPrompts(snapshot: readonly McpPrompt[]): void {
    const registry = this.config.getPromptRegistry();
    registry?.removePromptsByServer(this.serverName);
    for (const prompt of snapshot) registry?.registerPrompt(prompt);
  }

  applyResources(snapshot: readonly McpResourceRecord[]): void {
    const registry = this.config.getResourceRegistry();
    registry?.removeResourcesByServer(this.serverName);
    for (const resource of snapshot) registry?.registerResource(resource);
  }

  /** True when the session now has other tools, or has them in another way. */
  updateConfig(cfg: MCPServerConfig): boolean {
    // Compared before the new settings are stored: afterwards both sides would be the same.
    const isChanged = mcpSessionMetadataKey(cfg) !== mcpSessionMetadataKey(this.cfg);
    this.cfg = cfg;
    return isChanged;
  }

  /** May be called more than once. */
  teardown(): void {
    this.config.getToolRegistry()?.forgetServer(this.serverName);
  }
}

const log = createDebugLogger('MCP');
