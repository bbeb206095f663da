import type { SessionPrInfo } from '@tarn-code/core/git/platforms/pullRequestKeys';
import type { SessionAttachmentStore } from '../../attachments/sessionAttachmentStore.ts';
import type { ArtifactBatch, ArtifactStore } from '../../client/sessionArtifacts.ts';
import { EventBus, type SessionEvent } from '../../events/eventBus.ts';
import { TurnBoundaryCompactionEngine } from '../../events/turnCompaction.ts';
import type { ConversationDirectoryExpectation } from '../../protocol/acpMeta.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';
import type { MidTurnMessage, PendingPrompt } from '../turns/pendingPrompt.ts';
import type { EndedTurn } from '../turns/turnStatus.ts';
import { createSessionArtifactPersistence } from '../workspace/artifactWorkspace.ts';
import { type AutoClose, createAutoClose } from './closeState.ts';
import type { SessionWorktree } from './sessionWorktree.ts';

export interface ApprovalModeChange {
  persisted: boolean;
  originatorClientId?: string;
}

export interface SessionSource {
  sourceType?: string;
  sourceId?: string;
}

/** One live session. It is live as long as `byId` of the bridge maps its id to this very record. */
export interface SessionEntry extends SessionSource, AutoClose {
  readonly sessionId: string;
  readonly workspaceCwd: string;
  readonly createdAt: string;
  readonly channel: ChannelInfo;
  readonly events: EventBus;
  /** For clients that join late. */
  readonly history: TurnBoundaryCompactionEngine;
  /** The transcript has older records than those that the agent has told. */
  historyHasMore: boolean;
  /** The agent had asked something when it was cut off. It asks again when somebody is there. */
  hasOpenQuestionOfRestore: boolean;
  parentSessionId?: string;
  /** Where it works, if it has a worktree of its own. */
  worktree?: SessionWorktree;
  worktreeState?: 'persisted-v1';

  /** What the agent has said of the session when it opened it. */
  agentState: Record<string, unknown>;

  /** The folder of its own that it is bound to. */
  conversationFolder?: ConversationDirectoryExpectation;

  // Clients
  /** How often each one has registered. */
  readonly clientIds: Map<string, number>;
  readonly clientLastSeenAt: Map<string, number>;
  attachCount: number;
  sessionLastSeenAt?: number;
  /** When a turn has last begun or ended: lists are in this order, whoever looks on. */
  lastTurnAt?: number;

  // Prompts
  promptActive: boolean;
  activePromptId?: string;
  activePromptOriginatorClientId?: string;
  /** Oldest first: the running one and those behind it. */
  pendingPromptList: PendingPrompt[];
  pendingPromptCount: number;
  /** Completes when the newest admitted prompt has left the queue. */
  promptTail: Promise<void>;
  midTurnMessageQueue: MidTurnMessage[];
  /** Messages that have reached the model within a turn, and those that became a prompt. Newest last. */
  readonly settledMidTurnMessageIds: string[];
  readonly promotedMidTurnMessageIds: string[];
  pendingAgentNotificationCount: number;
  /** After the turn of this prompt, the agent waits for one that is still in the queue. */
  todoStopGuardAwaitingQueuedPromptOwnerPromptId?: string;

  // How turns have ended
  turnErrorEvent?: SessionEvent;
  readonly terminalTurnStatuses: Map<string, EndedTurn>;
  readonly enrichedTerminalPromptIds: Set<string>;
  cancelBroadcastPromptId?: string;
  cancelBroadcastWithoutPrompt: boolean;

  // What clients are shown of it
  displayName?: string;
  prs?: SessionPrInfo[];
  currentModelId?: string;
  currentApprovalMode?: string;
  planExecutionMode?: string;
  recordingDegraded: boolean;

  // What clients change in it
  /** Completes when the last change of model or options has ended, well or badly. */
  modelChangeQueue: Promise<unknown>;
  /** Those that are under way. The agent tells of each change, but not who wanted it. */
  readonly approvalModeChanges: ApprovalModeChange[];
  operationsInFlight: number;

  // What clients have sent into it, and what has been made in it
  readonly attachments: SessionAttachmentStore | undefined;
  readonly artifacts: ArtifactStore | undefined;
  /** It has a folder. A conversation without a project gets one later. */
  artifactWorkspaceReady: boolean;
  artifactWorkspacePreparation: Promise<void> | undefined;
  /** Oldest first: those that could not be stored yet, and how many artifacts they hold. */
  readonly deferredArtifactBatches: ArtifactBatch[];
  deferredArtifactInputCount: number;

  /** When the agent has last told what keeps the session busy, and whether anything did. */
  childHoldsAt: number | undefined;
  hasChildHolds: boolean;

  closing: boolean;
  /** Who has made the session wanted it gone; it stays until the others have left. */
  spawnOwnerWantedKill: boolean;
  /** Gives back the place that the daemon has for it. */
  releaseAdmission?: (() => void) | undefined;
}

/** The caller puts it into the registry at once: whatever the agent says next belongs to it. */
export function createSessionEntry(
  state: BridgeState,
  channel: ChannelInfo,
  sessionId: string,
): SessionEntry {
  const { events, history } = createEventBus(state);
  return {
    sessionId,
    workspaceCwd: state.boundWorkspace,
    createdAt: new Date().toISOString(),
    channel,
    events,
    history,
    historyHasMore: false,
    clientIds: new Map(),
    clientLastSeenAt: new Map(),
    attachCount: 0,
    promptActive: false,
    pendingPromptList: [],
    pendingPromptCount: 0,
    promptTail: Promise.resolve(),
    midTurnMessageQueue: [],
    settledMidTurnMessageIds: [],
    promotedMidTurnMessageIds: [],
    pendingAgentNotificationCount: 0,
    terminalTurnStatuses: new Map(),
    enrichedTerminalPromptIds: new Set(),
    cancelBroadcastWithoutPrompt: false,
    recordingDegraded: false,
    modelChangeQueue: Promise.resolve(),
    approvalModeChanges: [],
    operationsInFlight: 0,
    attachments: state.options.services?.attachments?.(sessionId),
    artifacts: state.options.services?.artifacts?.({
      sessionId,
      workspaceCwd: state.boundWorkspace,
      persistence: createSessionArtifactPersistence(channel, sessionId),
    }),
    artifactWorkspaceReady: true,
    artifactWorkspacePreparation: undefined,
    deferredArtifactBatches: [],
    deferredArtifactInputCount: 0,
    childHoldsAt: undefined,
    hasChildHolds: false,
    closing: false,
    spawnOwnerWantedKill: false,
    ...createAutoClose(),
    hasOpenQuestionOfRestore: false,
    agentState: {},
  };
}

function createEventBus({ limits, log }: BridgeState) {
  const { maxReplayBytes } = limits;
  const history = new TurnBoundaryCompactionEngine({ ...(maxReplayBytes && { maxReplayBytes }) });
  const events = new EventBus(limits.ringSize, limits.maxSubscribers, history, {
    onCompactionError: error =>
      log(`the history of a session is incomplete for clients that join: ${String(error)}`),
  });
  return { events, history };
}

export function registerClient(entry: SessionEntry, clientId: string): void {
  entry.clientIds.set(clientId, (entry.clientIds.get(clientId) ?? 0) + 1);
}

/** Whether the client was registered. */
export function unregisterClient(entry: SessionEntry, clientId: string): boolean {
  const count = entry.clientIds.get(clientId) ?? 0;
  if (count > 1) entry.clientIds.set(clientId, count - 1);
  else {
    entry.clientIds.delete(clientId);
    entry.clientLastSeenAt.delete(clientId);
  }
  return count > 0;
}
