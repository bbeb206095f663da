import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';

/** A session as lists show it. */
export interface DaemonSessionSummary {
  sessionId: string;
  workspaceCwd: string;
  createdAt?: string | number;
  updatedAt?: string;
  displayName?: string;
  /** Who began it: "standalone", a channel, a schedule. */
  sourceType?: string;
  sourceId?: string;
  parentSessionId?: string;
  currentModelId?: string;
  currentApprovalMode?: string;
  hasActivePrompt?: boolean;
  isWaitingForPermission?: boolean;
  isWaitingForUserQuestion?: boolean;
  [field: string]: unknown;
}

/** A session that this client has joined. */
export interface DaemonSession extends DaemonSessionSummary {
  /** It was live already. */
  attached: boolean;
  /** The name under which the daemon knows this client. */
  clientId?: string;
  eventEpoch?: string;
  /** That of a session without a project. */
  context?: { kind: string; [field: string]: unknown };
}

export interface CreateSessionRequest {
  cwd?: string;
  /** "single" joins the session that all such clients share. Without a scope, each gets its own. */
  sessionScope?: 'single' | 'thread';
  /** The wanted id. A live session with it is joined. */
  sessionId?: string;
  sourceType?: string;
  sourceId?: string;
  modelServiceId?: string;
  approvalMode?: string;
  /** It works in a git worktree of its own. Without a name, it gets one. */
  worktree?: { slug?: string };
}

export interface RestoreSessionRequest {
  cwd?: string;
  /** Who it is for, where the session doesn't know it yet. */
  sourceType?: string;
  sourceId?: string;
  /** How many of the newest records come at once. */
  historyPageSize?: number;
  liveReplayMode?: 'full' | 'summary';
  /** For this request; the daemon doesn't learn of it. */
  timeoutMs?: number;
}

export interface RestoredDaemonSession extends DaemonSession {
  /** What the session has told of itself: its modes, models and options. */
  state?: Readonly<Record<string, unknown>>;
  /** The finished turns, then the one that runs. */
  compactedReplay?: DaemonEventEnvelope[];
  liveJournal?: DaemonEventEnvelope[];
  historyHasMore?: boolean;
  historyAnchorRecordId?: string;
  replayDegraded?: boolean;
  partial?: boolean;
  replayError?: unknown;
  /** From here the events go on: nothing lies between this one and the two lists. */
  lastEventId?: number;
}

/** Fields that belong to the restoring and not to the session. */
export const RESTORE_FIELDS = [
  'state',
  'hasActivePrompt',
  'compactedReplay',
  'liveJournal',
  'historyHasMore',
  'historyAnchorRecordId',
  'replayDegraded',
  'partial',
  'replayError',
  'lastEventId',
  'eventEpoch',
] as const;

export interface SessionPage {
  sessions: DaemonSessionSummary[];
  nextCursor?: string;
  [field: string]: unknown;
}

export interface TranscriptPage {
  /** Oldest first. */
  events: DaemonEventEnvelope[];
  hasMore?: boolean;
  nextCursor?: string;
  [field: string]: unknown;
}

/** How a prompt is doing, or how it has ended. */
export interface TurnStatus {
  sessionId: string;
  promptId: string;
  /** "interrupted": it was cut off together with its daemon. */
  state: 'queued' | 'running' | 'completed' | 'cancelled' | 'error' | 'interrupted';
  stopReason?: string;
  error?: { message: string; code?: string };
  promptText?: string;
  resultText?: string;
  startedAt?: number;
  endedAt?: number;
  [field: string]: unknown;
}
