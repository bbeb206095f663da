/**
 * What the rest of the system asks of services that no folder makes yet. Each record goes when its
 * folder comes: the row in `sessionServices.ts` then names the real class.
 */
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';

/** Work that goes on beside the conversation and ends with the session. */
export interface BackgroundRegistry {
  abortAll(): void | Promise<void>;
  /** Whether a task that was ended still has something to write down. */
  hasUnfinalizedTasks?(): boolean;
  getAll?(): ReadonlyArray<{
    id: string;
    status: string;
    subagentType?: string;
    /** Milliseconds since 1970. */
    startTime: number;
    description: string;
    /** `agent` for a subagent. */
    kind?: string;
    /** False while the call that started it is waited for. */
    isBackgrounded?: boolean;
  }>;
}

export interface ExtensionManager {
  getLoadedExtensions(): readonly ExtensionRecord[];
  /** Told when the manager begins to change extensions and when it has ended. */
  addMutationListener(listener: (event: { phase: string; id: string }) => void): () => void;
  /** The servers of an extension that the user has switched off. */
  getDisabledMcpServers?(extensionName: string): readonly string[];
  setMcpServerDisabled?(extensionName: string, server: string, isDisabled: boolean): unknown;
  getExtensionSkillState?(
    extensionId: string,
    skillName: string,
  ): { defaultEnabled: boolean; workspaceEnabled: boolean | null };
}

export interface ExtensionRecord {
  id: string;
  name: string;
  version?: string;
  path: string;
  isActive: boolean;
  contextFiles: readonly string[];
  config: {
    name: string;
    mcpServers?: Record<string, MCPServerConfig>;
    contextFileName?: string | readonly string[];
    /** The declarations, or the path of a file that holds them. */
    hooks?: unknown;
    lspServers?: unknown;
  };
  hooks?: Record<string, unknown>;
  skills?: ReadonlyArray<{ name: string; filePath: string }>;
  /** `link`: the extension is used from the folder in which it is being written. */
  installMetadata?: { type?: string; source?: string };
}

export interface TelemetryExporter {
  shutdown(): Promise<void>;
}
