// A session's transcript is a file with one record per line. Each record names the one before it, so
// that a rewound session has several branches in one file; the way from the newest record back to the
// first is the conversation.

import type { GoalContext } from '../../engine/chat/chatTypes.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import type { ToolResultRecord } from '../../engine/scheduler/toolResultRecorder.ts';
import type { FileHistorySnapshot } from '../fileHistory/snapshots.ts';

export type RecordType = 'user' | 'assistant' | 'tool_result' | 'system';

/** Who wrote the content of a record. */
export type RecordProvenance =
  'real_user' | 'assistant_output' | 'tool_result' | 'system' | 'goal_runtime' | 'goal_control';

/** The members of a line are written in this order, without spaces between them. */
export interface ChatRecord {
  uuid: string;
  /** The record before it; null for the first one. */
  parentUuid: string | null;
  sessionId: string;
  /** When the record was made, which is before it was written. */
  timestamp: string;
  type: RecordType;
  /** Absent in old transcripts: see `getRecordProvenance`. */
  provenance?: RecordProvenance;
  /** The project's folder. */
  cwd: string;
  version: string;
  gitBranch?: string | null;

  /** Absent for plain prompts, answers and tool results; `RecordSubtype` lists the known ones. */
  subtype?: string;
  /** How the daemon calls the prompt. */
  daemonPromptId?: string;
  /** The goal that owns the content. */
  goalContext?: Omit<GoalContext, 'revision'> & { revision?: number };
  message?: Content;
  model?: string;
  usageMetadata?: UsageMetadata;
  contextWindowSize?: number;
  toolCallResult?: RecordedToolCall;
  /** What it holds depends on the subtype. It comes from a file: each reader checks it. */
  systemPayload?: unknown;
  promptId?: string;
  /** Set on the records that a forked session took over. */
  forkedFrom?: { sessionId: string; messageUuid: string };
}

/** A tool call's outcome, for showing it again. The model's part of it is in the message. */
export interface RecordedToolCall extends Omit<ToolResultRecord, 'error'> {
  error?: { name: string; message: string };
}

/** A parent that no record of the transcript has: it is lost, and perhaps more before it. */
export interface HistoryGap {
  childUuid: string;
  missingParentUuid: string;
}

/** What a continued session starts from. */
export interface ResumedSessionData {
  conversation: {
    sessionId: string;
    startTime: string;
    /** The conversation, oldest first. */
    messages: readonly ChatRecord[];
  };
  /** The last record of the conversation, which the next one will name. */
  lastCompletedUuid: string | null;
  fileHistorySnapshots?: readonly FileHistorySnapshot[];
  historyGaps?: readonly HistoryGap[];
  /** Records that name a wrong one as the one before them. */
  misplacedCount?: number;
}
