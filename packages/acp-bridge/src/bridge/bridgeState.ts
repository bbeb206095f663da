import type { SessionAttachmentStore } from '../attachments/sessionAttachmentStore.ts';
import type { AgentServices } from '../client/agentServices.ts';
import type { BridgeClient } from '../client/bridgeClient.ts';
import type { BridgeFileSystem } from '../client/fileSystemAdapter.ts';
import type { ArtifactStore } from '../client/sessionArtifacts.ts';
import { InvalidClientIdError, SessionNotFoundError } from '../errors/serveErrors.ts';
import { MultiClientPermissionMediator } from '../permissions/permissionMediator.ts';
import type { PermissionPolicy } from '../permissions/permissionPolicies.ts';
import type { AgentChild, AgentChildOptions, AgentRequestOptions } from '../process/agentChild.ts';
import {
  type BridgeTelemetry,
  type ConversationDirectoryExpectation,
  NOOP_BRIDGE_TELEMETRY,
} from '../protocol/acpMeta.ts';
import { DEFAULT_INIT_TIMEOUT_MS, SESSION_CONTROL_TIMEOUT_MS } from '../timeouts/agentTimeouts.ts';
import { MCP_RESTART_TIMEOUT_MS } from '../timeouts/mcpTimeouts.ts';
import { DEFAULT_SESSION_RESTORE_TIMEOUT_MS } from '../timeouts/restoreTimeout.ts';
import type { ChannelSettlement } from './sessions/quarantine.ts';
import type { SessionEntry } from './sessions/sessionEntries.ts';
import type { PromptLedger } from './turns/promptLedger.ts';
import type { ArtifactPersistence } from './workspace/artifactWorkspace.ts';
import { createMcpMemory, type WorkspaceMcpMemory } from './workspace/mcpMemory.ts';

export interface AcpSessionBridgeOptions {
  /** The canonical path of the workspace that all sessions of this bridge belong to. */
  boundWorkspace: string;
  /** Starts an agent in the workspace, with the workspace's environment. */
  startAgent: (client: AgentHandlers) => Promise<AgentChild>;
  limits?: Partial<BridgeLimits>;
  services?: BridgeServices;
  telemetry?: BridgeTelemetry | undefined;
  /** Whose answer to a question of the agent counts. */
  permissionPolicy?: PermissionPolicy | undefined;
  /** Diagnostics of the daemon, one line each. */
  log?: (line: string) => void;
  onSessionLifecycle?: (event: SessionLifecycleEvent) => void;
  /** Clients or agents have done something. */
  onActivity?: () => void;
  /** The list of stored sessions has changed. */
  onCatalogChanged?: () => void;
  /** Throws when the daemon has no room for another session. Gives what frees the place. */
  admission?: () => () => void;
  /** Counts up whenever an agent starts, over all bridges that the workspace has had. */
  runtimeEpoch?: { current: number };
}

export type AgentHandlers = Pick<AgentChildOptions, 'handlers' | 'onNotification'>;

/** What the daemon does for its sessions. The agent is offered only what is there. */
export interface BridgeServices extends AgentServices {
  /** Fails when the stored session can't be opened. Gives its id as it is spelled on the disk. */
  findRestorable?: (sessionId: string) => Promise<string>;
  /**
   * There where each session has a folder of its own below that of the workspace. Makes the folder ready
   * whenever the session begins or comes back.
   */
  prepareConversationFolder?: (
    sessionId: string,
    start: 'new' | 'restored',
    /** The session that has started a new one. */
    parentSessionId?: string,
  ) => Promise<ConversationDirectoryExpectation>;
  promptLedger?: PromptLedger;
  /** Keeps the files that clients send into a session. */
  attachments?: (sessionId: string) => SessionAttachmentStore;
  /** Makes the list of what a session has brought about. */
  artifacts?: (session: {
    sessionId: string;
    workspaceCwd: string;
    persistence: ArtifactPersistence;
  }) => ArtifactStore;
  /** The files of the workspace, under the same rules as for clients. */
  fileSystem?: BridgeFileSystem;
}

export interface BridgeLimits {
  /** For a request to the agent that has no limit of its own. */
  initTimeoutMs: number;
  sessionRestoreTimeoutMs: number;
  sessionControlTimeoutMs: number;
  maxSessions: number;
  maxPendingPromptsPerSession: number;
  /** None, unless set. */
  promptDeadlineMs: number | undefined;
  channelIdleTimeoutMs: number;
  /** How long what a caller has given up may take until the agent gets no new sessions. */
  restoreSettlementGraceMs: number;
  newSessionSettlementGraceMs: number;
  /** After a prompt; for a session that shows no sign of life; how often is looked. 0 switches each off. */
  sessionPromptSettledCloseGraceMs: number;
  sessionIdleTimeoutMs: number;
  sessionReapIntervalMs: number;
  /** Bytes of finished turns that a session keeps for clients that join. */
  maxReplayBytes: number | undefined;
  mcpDiscoveryTimeoutMs: number;
  ringSize: number | undefined;
  maxSubscribers: number | undefined;
}

const DEFAULT_LIMITS: BridgeLimits = {
  initTimeoutMs: DEFAULT_INIT_TIMEOUT_MS,
  sessionRestoreTimeoutMs: DEFAULT_SESSION_RESTORE_TIMEOUT_MS,
  sessionControlTimeoutMs: SESSION_CONTROL_TIMEOUT_MS,
  maxSessions: 20,
  maxPendingPromptsPerSession: 10,
  promptDeadlineMs: undefined,
  channelIdleTimeoutMs: 10 * 60_000,
  restoreSettlementGraceMs: 60_000,
  newSessionSettlementGraceMs: 60_000,
  sessionPromptSettledCloseGraceMs: 60_000,
  sessionIdleTimeoutMs: 30 * 60_000,
  sessionReapIntervalMs: 60_000,
  maxReplayBytes: undefined,
  mcpDiscoveryTimeoutMs: MCP_RESTART_TIMEOUT_MS,
  ringSize: undefined,
  maxSubscribers: undefined,
};

export interface SessionLifecycleEvent {
  type: 'added' | 'removed';
  sessionId: string;
  workspaceCwd: string;
  reason?: string;
}

/** One agent, which hosts several sessions. */
export interface ChannelInfo extends ChannelSettlement {
  readonly id: string;
  readonly child: AgentChild;
  readonly client: BridgeClient;
  /** There when the agent tells what keeps its sessions busy, with the kinds of work that it tells of. */
  readonly activeWork: { categories: readonly string[] } | undefined;
  /** It takes nothing new and never becomes live again. */
  isDying: boolean;
  retireWhenSessionsDrain: boolean;
  emptyReapPending: boolean;
  readonly sessionIds: Set<string>;
  sessionSpawnsInFlight: number;
  readonly pendingRestoreIds: Set<string>;
  workspaceControlInFlight: number;
  /** There while the agent looks for the tools of the workspace's servers. */
  workspaceMcpDiscoveryTimer?: NodeJS.Timeout | undefined;
}

/** A stored session on its way back; another request for the same joins it. */
export interface RestoreInFlight {
  action: 'load' | 'resume';
  entry: Promise<SessionEntry>;
}

/** All that the operations of one bridge share. Nothing of it is shared between bridges. */
export interface BridgeState {
  readonly boundWorkspace: string;
  readonly options: AcpSessionBridgeOptions;
  readonly limits: BridgeLimits;
  readonly log: (line: string) => void;
  readonly telemetry: BridgeTelemetry;
  readonly permissions: MultiClientPermissionMediator;

  readonly byId: Map<string, SessionEntry>;
  /** The session that all clients without a wish of their own share. */
  defaultEntry: SessionEntry | undefined;
  inFlightDefaultSpawn: Promise<SessionEntry> | undefined;

  /** Those whose process has not ended yet, also the dying ones. */
  readonly aliveChannels: Set<ChannelInfo>;
  liveChannel: ChannelInfo | undefined;
  inFlightChannelSpawn: Promise<ChannelInfo> | undefined;
  idleTimer: NodeJS.Timeout | undefined;
  /** The sessions that are being made, by the ids that their callers want. */
  readonly inFlightSpawns: Set<string | symbol>;
  readonly inFlightRestores: Map<string, RestoreInFlight>;

  workspaceMcp: WorkspaceMcpMemory;

  /** Live ones and those on their way. */
  admittedSessions: number;
  runtimeOperationReservations: number;
  /** Counts the changes of the list of stored sessions that clients and agents have made here. */
  catalogRevision: number;
  readonly pendingKeepAliveDeadlines: Map<symbol, number>;
  keepAliveUntil: number;
  activePromptCounter: number;
  runtimeEpoch: number;
  sessionReaper: NodeJS.Timeout | undefined;
  /** Told when what went on in a session without a prompt has ended. */
  onSessionAtRest: ((entry: SessionEntry) => void) | undefined;
  shuttingDown: boolean;
  /** Another bridge takes its place. */
  isReplaced: boolean;
}

export function createBridgeState(options: AcpSessionBridgeOptions): BridgeState {
  const log = options.log ?? (line => void process.stderr.write(`tarn serve: ${line}\n`));
  const byId = new Map<string, SessionEntry>();
  const state: BridgeState = {
    boundWorkspace: options.boundWorkspace,
    options: {
      ...options,
      onCatalogChanged: () => {
        state.catalogRevision++;
        options.onCatalogChanged?.();
      },
    },
    limits: { ...DEFAULT_LIMITS, ...options.limits },
    log,
    telemetry: options.telemetry ?? NOOP_BRIDGE_TELEMETRY,
    permissions: new MultiClientPermissionMediator({
      emit: (sessionId, event) => byId.get(sessionId)?.events.publish(event),
      log,
      policy: options.permissionPolicy,
    }),
    byId,
    defaultEntry: undefined,
    inFlightDefaultSpawn: undefined,
    aliveChannels: new Set(),
    liveChannel: undefined,
    inFlightChannelSpawn: undefined,
    idleTimer: undefined,
    inFlightSpawns: new Set(),
    inFlightRestores: new Map(),
    workspaceMcp: createMcpMemory(),
    admittedSessions: 0,
    runtimeOperationReservations: 0,
    catalogRevision: 0,
    pendingKeepAliveDeadlines: new Map(),
    keepAliveUntil: 0,
    activePromptCounter: 0,
    runtimeEpoch: options.runtimeEpoch?.current ?? 0,
    sessionReaper: undefined,
    onSessionAtRest: undefined,
    shuttingDown: false,
    isReplaced: false,
  };
  return state;
}

/** Who asks. Without an id, a client can do all that one with an id can, but isn't told apart. */
export interface ClientContext {
  clientId?: string | undefined;
}

export interface CallerSession {
  entry: SessionEntry;
  clientId: string | undefined;
}

/** The live session, for a client that is registered with it. */
export function requireSession(
  state: BridgeState,
  sessionId: string,
  { clientId }: ClientContext = {},
): CallerSession {
  const entry = state.byId.get(sessionId);
  if (!entry) throw new SessionNotFoundError(sessionId);
  return { entry, clientId: resolveTrustedClientId(entry, clientId) };
}

export function resolveTrustedClientId(
  entry: SessionEntry,
  clientId: string | undefined,
): string | undefined {
  if (clientId !== undefined && !entry.clientIds.has(clientId)) {
    throw new InvalidClientIdError(entry.sessionId, clientId);
  }
  return clientId;
}

/** Asked again after each `await`: the session may have ended or been replaced meanwhile. */
export function isLive(state: BridgeState, entry: SessionEntry): boolean {
  return state.byId.get(entry.sessionId) === entry;
}

/** Ends with the answer, the time-out or the end of the agent, whichever comes first. */
export function askAgent<Answer>(
  state: BridgeState,
  { child }: ChannelInfo,
  method: string,
  params: object,
  options: AgentRequestOptions = {},
): Promise<Answer> {
  return child.request<Answer>(method, params, {
    timeoutMs: state.limits.initTimeoutMs,
    ...options,
  });
}
