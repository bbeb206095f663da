/**
 * What the rest of the system asks of services that no folder makes yet. Each record goes when its
 * folder comes: the row in `sessionServices.ts` then names the real class.
 */
import type { GoalSnapshot } from '../engine/client/activeGoal.ts';
import type { RelevantMemoryResult } from '../engine/client/memoryPrefetch.ts';
import type { SkillEntry } from '../engine/prompts/skillListing.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import type { SkillSwitches } from '../skills/isSkillEnabled.ts';
import type { ToolCallRequestInfo } from '../tools/base/toolTypes.ts';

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

export interface SkillManager {
  getCachedSkills():
    | ReadonlyArray<{ name: string; filePath: string; body: string }>
    | null
    | undefined;
  /** Reads the skills again. */
  refreshCache?(): Promise<unknown>;
  /** Offers the skills that are made for the files a call has named. */
  matchAndActivateByPaths?(paths: readonly string[]): unknown;
  /** What the model may invoke. */
  collectAvailableSkillEntries?(config: SkillSwitches): Promise<{ entries: readonly SkillEntry[] }>;
}

export interface SubagentManager {
  listSubagents(): Promise<ReadonlyArray<{ name: string; description: string }>>;
}

export interface MemoryManager {
  scheduleExtract(options: object): Promise<unknown>;
  recallRelevantMemories?(
    query: string,
    options: { recentToolNames: readonly string[]; signal: AbortSignal },
  ): Promise<RelevantMemoryResult>;
}

export interface GoalRuntime {
  /** What the operation records belongs to the goal that owns the call. */
  runInRequestGoalContext?<Result>(
    request: ToolCallRequestInfo,
    run: () => Promise<Result>,
  ): Promise<Result>;
  getSnapshot?(): GoalSnapshot;
  restore(records: readonly object[]): void | Promise<void>;
  /** Gives a function that ends the bond. */
  bindHost?(host: GoalTurnHost): () => void;
  /** Goes on with what was under way when the session was left. */
  activateRestoredWork?(): Promise<void>;
  dispose(): void;
}

/** Whoever runs the turns that a goal asks for; its members are the goal runtime's business. */
export type GoalTurnHost = object;

export interface ArenaManager {
  getArenaSessionDir?(): string;
  cleanup(): Promise<void>;
  cleanupRuntime(): Promise<void>;
}

/** The view of the language servers that tools ask. */
export interface LspClient {
  getServerStatus(): ReadonlyArray<{ name: string; status: string }>;
  getStatusSnapshot?(): Omit<LspStatusSnapshot, 'enabled'>;
  /** Reads the configuration again and starts, restarts and ends servers accordingly. */
  reinitialize?(): Promise<LspReloadResult>;
  stop?(): Promise<void>;
}

export interface LspStatusSnapshot {
  enabled: boolean;
  configuredServers: number;
  readyServers: number;
  failedServers: number;
  inProgressServers: number;
  notStartedServers: number;
  servers: ReadonlyArray<{
    name: string;
    status: string;
    languages: readonly string[];
    transport?: string;
    command?: string;
    error?: string;
  }>;
  /** The client can't tell how its servers are. */
  statusUnavailable?: boolean;
  initializationError?: string;
}

export interface LspReloadResult {
  reconcile?: { failed?: readonly string[] };
}

export interface TelemetryExporter {
  shutdown(): Promise<void>;
}

export interface BackgroundAgentResumeService {
  loadPausedBackgroundAgents(sessionId: string): Promise<readonly object[]>;
  /** Tells the model how many agents have come back. */
  buildRecoveredBackgroundAgentsModelNotice?(count: number): string;
}
