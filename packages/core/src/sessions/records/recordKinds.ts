import type { AttachmentReference } from '../../engine/chat/chatTypes.ts';
import type { ConversationStart } from '../../engine/client/recordedOpening.ts';
import type { ChatCompressionInfo } from '../../engine/compression/compressionStatus.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type { UiTelemetryEvent } from '../../telemetry/usage/sessionMetrics.ts';
import type { SerializedSnapshot } from '../fileHistory/snapshots.ts';
import type { ChatRecord, RecordProvenance } from './chatRecord.ts';

/** What a record of each subtype has as its `systemPayload`. */
export interface RecordPayloads {
  // Messages
  goal_runtime: undefined;
  mid_turn_user_message: MidTurnPayload;
  notification: NotificationPayload | undefined;
  /** The model has answered to these notifications. */
  notification_told: { taskIds: readonly string[] };
  cron: NotificationPayload | undefined;
  realtime_message: undefined;

  // What happened around them
  slash_command: SlashCommandPayload;
  chat_compression: ChatCompressionPayload;
  ui_telemetry: { uiEvent: Omit<UiTelemetryEvent, 'event.timestamp'> };
  at_command: AtCommandPayload;
  file_history_snapshot: { snapshots: SerializedSnapshot[] };
  attribution_snapshot: { snapshot: object };
  turn_result: TurnResultPayload;
  branch_checkpoint: BranchCheckpoint;
  goal_state: GoalStatePayload;
  session_artifact_event: object;
  session_artifact_snapshot: object;

  // What is known about the session
  custom_title: CustomTitlePayload;
  session_source: SessionSourcePayload;
  parent_session: { parentSessionId: string };
  session_model: SessionModelPayload;
  /** How much the agent may do without asking, as the user has chosen it in an editor. */
  session_mode: SessionModePayload;
  /** What the members of a chat have allowed for good, in this session. */
  chat_rule: { rule: string };
  /** What the model was told before the first prompt. */
  conversation_start: ConversationStart;
  /** What it was told beside the message before this record. In its history they come first. */
  reminders: { texts: readonly string[] };
  /** What the user has typed while the agent works, and it has not got yet. Empty when it has. */
  waiting_prompts: { text: string };
}

export type RecordSubtype = keyof RecordPayloads;

export interface MidTurnPayload {
  displayText: string;
  attachmentReferences?: readonly AttachmentReference[];
}

export interface NotificationPayload {
  displayText: string;
  backgroundTask?: BackgroundTaskNotice;
}

/** The task whose end a notice tells of. */
export interface BackgroundTaskNotice {
  taskId: string;
  status?: string;
  kind?: string;
  toolUseId?: string;
  [result: string]: unknown;
}

export interface SlashCommandPayload {
  phase: string;
  rawCommand: string;
  /** What the interface showed, to be shown again. */
  outputHistoryItems?: readonly object[];
}

export interface ChatCompressionPayload {
  info: ChatCompressionInfo;
  /** The conversation as the model knows it from here on. */
  compressedHistory: readonly Content[];
}

export interface AtCommandPayload {
  /** A folder ends in a slash. */
  filesRead: readonly string[];
  status: string;
  message?: string;
  userText?: string;
}

export interface TurnResultPayload {
  promptId: string;
  state: 'completed' | 'cancelled' | 'error';
  stopReason?: string;
  error?: TurnResultError;
  startedAt?: number;
  endedAt: number;
  promptText?: string;
  promptTextTruncated?: true;
  resultText?: string;
  resultTruncated?: true;
  resultCode?: string;
  originatorClientId?: string;
}

export interface TurnResultError {
  message: string;
  messageTruncated?: true;
  code?: string;
  codeTruncated?: true;
}

export interface SessionModePayload {
  mode: string;
  /** In plan mode: that in which the plan will be carried out. */
  planExecutionMode?: string;
}

/** A completed turn from which a session can be forked. */
export interface BranchCheckpoint {
  v: 1;
  /** The record before the turn; null when the turn is the first. */
  startExclusiveRecordUuid: string | null;
  assistantRecordUuid: string;
}

export interface GoalStatePayload {
  snapshot: { activity?: string; [member: string]: unknown };
  [member: string]: unknown;
}

export type TitleSource = 'auto' | 'manual';

export interface CustomTitlePayload {
  customTitle: string;
  titleSource?: TitleSource;
}

export interface SessionSourcePayload {
  sourceType: string;
  sourceId?: string;
}

/** The source of a session that was begun for a single question, as scripts ask them. */
export const ONE_OFF_RUN = 'one_off';

export interface SessionModelPayload {
  modelId: string;
  authType: string;
  baseUrl?: string;
  isRuntime?: boolean;
}

/** Artifact records stand beside the conversation and never become the parent of another record. */
export function isTranscriptConversationRecord({ subtype }: { subtype?: string }): boolean {
  return subtype !== 'session_artifact_event' && subtype !== 'session_artifact_snapshot';
}

/** Whether a record is a prompt of the user, with which a turn begins. */
export function opensTurn({ type, subtype }: Pick<ChatRecord, 'type' | 'subtype'>): boolean {
  return type === 'user' && !(subtype && NOTES_WITHIN_TURNS.has(subtype));
}

const NOTES_WITHIN_TURNS: ReadonlySet<string> = new Set<RecordSubtype>([
  'goal_runtime',
  'notification',
  'cron',
  'mid_turn_user_message',
  'realtime_message',
]);

/** Old transcripts lack the field; it is derived for what people, models and tools have said. */
export function getRecordProvenance({
  type,
  subtype,
  provenance,
}: Pick<ChatRecord, 'type' | 'subtype' | 'provenance'>): RecordProvenance | undefined {
  if (provenance) return provenance;
  if (type === 'user' && subtype === 'mid_turn_user_message') return 'real_user';
  return subtype || type === 'system' ? undefined : PROVENANCES[type];
}

export const PROVENANCES = {
  user: 'real_user',
  assistant: 'assistant_output',
  tool_result: 'tool_result',
  system: 'system',
} as const satisfies Record<ChatRecord['type'], RecordProvenance>;
