import type { PermissionOption, TokenUsage } from '../events/uiEvents.ts';
import type { ToolPreview } from '../previews/toolPreviews.ts';

/** A session as a screen draws it. One that was handed out is never changed, and neither is a block of it. */
export interface DaemonTranscriptState {
  /** Oldest first. */
  readonly blocks: readonly DaemonTranscriptBlock[];
  readonly blockIndexById: ReadonlyMap<string, number>;
  readonly toolBlockByCallId: ReadonlyMap<string, string>;
  readonly permissionBlockByRequestId: ReadonlyMap<string, string>;
  /** The text that grows inside of each subagent's call. */
  readonly activeAssistantBlockByParent: ReadonlyMap<string, string>;
  readonly activeThoughtBlockByParent: ReadonlyMap<string, string>;
  readonly activeUserBlockId?: string | undefined;
  readonly activeAssistantBlockId?: string | undefined;
  readonly activeThoughtBlockId?: string | undefined;
  /** The latest lines of calls that still run. */
  readonly toolProgress: ReadonlyMap<string, ToolProgress>;
  readonly currentToolCallId?: string | undefined;
  readonly lastFollowupSuggestion?: FollowupSuggestion | undefined;
  /** Events that this version doesn't understand, the newest last. */
  readonly unrecognizedDiagnostics: readonly TranscriptDiagnostic[];
  /** Something is missing: the caller loads the session again. */
  readonly awaitingResync: boolean;
  readonly resyncRequiredCount: number;
  readonly lastResyncRequired?: ResyncDemand | undefined;
  /** What was said first isn't here any more, or never was. */
  readonly isHistoryPartial: boolean;
  readonly nextOrdinal: number;
  readonly now: number;
  readonly maxBlocks: number;
  readonly retainedBytes: number;
  readonly maxRetainedBytes: number;
  readonly retainSubagentBlocks: boolean;
}

export interface TranscriptOptions {
  now?: number;
  maxBlocks?: number;
  maxRetainedBytes?: number;
  /** False keeps only the figures of what subagents have done. */
  retainSubagentBlocks?: boolean;
  onTruncation?: (notice: TranscriptTruncationNotice) => void;
}

export type DaemonTranscriptBlock =
  | UserBlock
  | AssistantBlock
  | ThoughtBlock
  | ToolBlock
  | ShellBlock
  | PermissionBlock
  | PromptCancelledBlock
  | StatusBlock;

export interface BlockBase {
  readonly id: string;
  readonly clientReceivedAt: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly eventId?: number;
  /** Of the first event that had one. */
  readonly serverTimestamp?: number;
  readonly segmentId?: string;
  readonly sourceRecordIds?: readonly string[];
  readonly promptId?: string;
  readonly meta?: Readonly<Record<string, unknown>>;
  /** The call of the subagent in which the block belongs. */
  readonly parentToolCallId?: string;
}

export type Attachment = { type: string } & Readonly<Record<string, unknown>>;

export interface UserBlock extends BlockBase {
  readonly kind: 'user';
  readonly text: string;
  readonly images?: readonly Attachment[];
  readonly files?: readonly Attachment[];
}

export interface AssistantBlock extends BlockBase {
  readonly kind: 'assistant';
  readonly text: string;
  /** More may come. */
  readonly streaming: boolean;
  readonly usage?: Required<TokenUsage>;
}

export interface ThoughtBlock extends BlockBase {
  readonly kind: 'thought';
  readonly text: string;
  readonly streaming: boolean;
}

export interface ToolBlock extends BlockBase {
  readonly kind: 'tool';
  readonly toolCallId: string;
  readonly status?: string;
  readonly title?: string;
  readonly toolName?: string;
  readonly toolKind?: string;
  readonly provenance?: string;
  readonly serverId?: string;
  readonly preview?: ToolPreview;
  readonly resultPreview?: ToolPreview;
  readonly content?: unknown;
  readonly locations?: unknown;
  readonly rawInput?: unknown;
  readonly rawOutput?: unknown;
  readonly a2uiCommands?: unknown;
}

export interface ShellBlock extends BlockBase {
  readonly kind: 'shell';
  readonly text: string;
  readonly stream?: string;
}

export interface PermissionBlock extends BlockBase {
  readonly kind: 'permission';
  readonly requestId: string;
  readonly title: string;
  readonly options: readonly PermissionOption[];
  readonly toolCall?: unknown;
  readonly preview?: ToolPreview;
  readonly tool?: PermissionToolIdentity;
  /** The outcome, when there is one. */
  readonly resolved?: string;
}

export interface PermissionToolIdentity {
  toolCallId?: string;
  toolName?: string;
  toolKind?: string;
}

export interface PromptCancelledBlock extends BlockBase {
  readonly kind: 'prompt_cancelled';
  readonly reason?: string;
}

export interface StatusBlock extends BlockBase {
  readonly kind: 'status';
  readonly level: 'error';
  readonly text: string;
}

export interface ToolProgress {
  readonly text: string;
  readonly updatedAt: number;
}

export interface FollowupSuggestion {
  sessionId: string;
  suggestion: string;
  promptId: string;
}

export interface ResyncDemand {
  reason: string;
  lastDeliveredId: number;
  earliestAvailableId: number;
}

export interface TranscriptDiagnostic {
  readonly debugReason: string;
  readonly text: string;
  readonly clientReceivedAt: number;
  readonly eventId?: number;
  readonly serverTimestamp?: number;
  readonly promptId?: string;
  readonly sourceRecordIds?: readonly string[];
  readonly branchRecordId?: string;
  readonly originatorClientId?: string;
}

/** What a screen no longer has: whole blocks, or the end of one text. */
export type TranscriptTruncationNotice =
  | {
      kind: 'blocks';
      /** The first record that is still there. Older ones can be read from the daemon. */
      oldestRetainedRecordId?: string;
      /** False: the newest have gone, because the session went back. */
      evictedOldest: boolean;
      blockCount: number;
      retainedBytes: number;
      maxBlocks: number;
      maxRetainedBytes: number;
    }
  | { kind: 'text'; blockId: string; sourceRecordIds?: readonly string[] };

export function createDaemonTranscriptState(
  options: TranscriptOptions = {},
): DaemonTranscriptState {
  const state: DaemonTranscriptState = {
    blocks: [],
    blockIndexById: new Map(),
    toolBlockByCallId: new Map(),
    permissionBlockByRequestId: new Map(),
    activeAssistantBlockByParent: new Map(),
    activeThoughtBlockByParent: new Map(),
    toolProgress: new Map(),
    unrecognizedDiagnostics: [],
    awaitingResync: false,
    resyncRequiredCount: 0,
    isHistoryPartial: false,
    nextOrdinal: 1,
    now: options.now ?? Date.now(),
    maxBlocks: options.maxBlocks ?? DEFAULT_MAX_BLOCKS,
    retainedBytes: 0,
    maxRetainedBytes: options.maxRetainedBytes ?? DEFAULT_MAX_RETAINED_BYTES,
    retainSubagentBlocks: options.retainSubagentBlocks ?? true,
  };
  if (options.onTruncation) truncationListeners.set(state, options.onTruncation);
  return state;
}

/** Beside the states, since these are data alone. Each state hands its listener on to the next. */
export const truncationListeners = new WeakMap<
  DaemonTranscriptState,
  (notice: TranscriptTruncationNotice) => void
>();

/** Stand for blocks that have been trimmed away. No block has such an id. */
export const TRIMMED_TOOL_BLOCK_ID = 'trimmed:tool';
export const TRIMMED_PERMISSION_BLOCK_ID = 'trimmed:permission';

const DEFAULT_MAX_BLOCKS = 2_000;
const DEFAULT_MAX_RETAINED_BYTES = 64 * 1024 * 1024;
