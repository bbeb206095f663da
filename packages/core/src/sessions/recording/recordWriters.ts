import { randomUUID } from 'node:crypto';
import type {
  AssistantTurnRecord,
  AttachmentReference,
  ChatRecorder,
  GoalContext,
  PromptPayload,
} from '../../engine/chat/chatTypes.ts';
import type { ConversationStart } from '../../engine/client/recordedOpening.ts';
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import type {
  GoalToolResultProvenance,
  ToolResultRecord,
  ToolResultRecorder,
} from '../../engine/scheduler/toolResultRecorder.ts';
import { getCachedGitBranch } from '../../git/repository.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { EVENT_TOOL_CALL } from '../../telemetry/events/eventNames.ts';
import type { UiTelemetryEvent } from '../../telemetry/usage/sessionMetrics.ts';
import { type FileHistorySnapshot, serializeSnapshot } from '../fileHistory/snapshots.ts';
import type { ChatRecord, RecordType } from '../records/chatRecord.ts';
import {
  type AtCommandPayload,
  type BackgroundTaskNotice,
  type ChatCompressionPayload,
  type GoalStatePayload,
  PROVENANCES,
  type RecordPayloads,
  type RecordSubtype,
  type SessionModePayload,
  type SlashCommandPayload,
  type TurnResultPayload,
} from '../records/recordKinds.ts';
import { sanitizeToolCallResultForRecording } from './resultReduction.ts';
import { isTurnResultRecordPayload } from './turnResult.ts';

export interface AppendOptions {
  /** False: the record stands beside the conversation, and no other one names it as its parent. */
  updateActiveTail?: boolean;
}

/** What a record says beside the base fields. Those given here replace them in their place. */
export type RecordFields = Partial<Omit<ChatRecord, 'type' | 'parentUuid'>>;

/** What a record says of the session it belongs to. */
export interface RecordingSession {
  getSessionId(): string;
  getProjectRoot(): string;
  getCliVersion(): string | undefined;
}

type Message = string | readonly Part[];

/**
 * Knows how each kind of record looks. Where nothing else is said, a call neither waits nor fails:
 * the conversation goes on, whatever becomes of its transcript.
 */
export abstract class RecordWriters implements ChatRecorder, ToolResultRecorder {
  protected abstract readonly session: RecordingSession;

  /** The parent of the next record. */
  protected abstract getHead(): string | null;
  /** Drops the record silently when nothing can be written. */
  abstract appendRecord(record: ChatRecord, options?: AppendOptions): void;
  /** Done when the record is on the disk. */
  abstract appendRecordStrict(record: ChatRecord, options?: AppendOptions): Promise<void>;
  /** Done when all records are on the disk. */
  abstract flush(): Promise<void>;

  // What is said

  recordUserMessage(
    message: Message,
    goalContext?: GoalContext,
    payload?: PromptPayload,
    daemonPromptId?: string,
    promptId?: string,
  ): void {
    this.tryTo('Error saving user message:', () =>
      this.appendRecord(
        this.createRecord('user', {
          daemonPromptId,
          ...(promptId !== undefined && { promptId }),
          ...copyGoalContext(goalContext),
          message: toContent('user', message),
          systemPayload: payload,
        }),
      ),
    );
  }

  recordGoalRuntimeMessage(message: Message, goalContext: GoalContext): void {
    this.tryTo('Error saving Goal runtime message:', () =>
      this.appendRecord(
        this.createRecord('user', {
          provenance: 'goal_runtime',
          subtype: 'goal_runtime',
          ...copyGoalContext(goalContext),
          message: toContent('user', message),
        }),
      ),
    );
  }

  /** What the user typed while tool results were on their way to the model. */
  recordMidTurnUserMessage(
    message: Message,
    displayText: string,
    goalContext?: GoalContext,
    attachmentReferences?: readonly AttachmentReference[],
  ): void {
    this.tryTo('Error saving mid-turn user message:', () =>
      this.appendRecord(
        this.createRecord('user', {
          subtype: 'mid_turn_user_message',
          ...copyGoalContext(goalContext),
          message: toContent('user', message),
          systemPayload: { displayText, attachmentReferences },
        }),
      ),
    );
  }

  /** What the model is told between turns: the end of a task, a message of another agent. */
  recordNotification(
    message: Message,
    displayText?: string,
    backgroundTask?: BackgroundTaskNotice,
    goalContext?: GoalContext,
  ): void {
    this.recordNotice('notification', message, displayText, backgroundTask, goalContext);
  }

  /** The prompt of a scheduled task. */
  recordCronPrompt(message: Message, displayText?: string, goalContext?: GoalContext): void {
    this.recordNotice('cron', message, displayText, undefined, goalContext);
  }

  /** Waits, and fails when the notice can't be saved. */
  recordNotificationStrict(
    message: Message,
    displayText: string,
    backgroundTask: BackgroundTaskNotice,
  ): Promise<void> {
    return this.appendRecordStrict(
      this.createNotice('notification', message, displayText, backgroundTask),
    );
  }

  /** So that a session that is opened again knows what it still has to tell. */
  recordNotificationsTold(taskIds: readonly string[]): void {
    this.recordEvent('notification_told', { taskIds }, 'Error recording told notifications:');
  }

  recordAssistantTurn(turn: AssistantTurnRecord): void {
    const { model, message, tokens, contextWindowSize, goalContext } = turn;
    this.tryTo('Error saving assistant turn:', () =>
      this.appendRecord(
        this.createRecord('assistant', {
          model,
          ...copyGoalContext(goalContext),
          message: message && toContent('model', message),
          usageMetadata: tokens,
          contextWindowSize,
        }),
      ),
    );
  }

  recordToolResult(
    parts: readonly Part[],
    result: ToolResultRecord,
    { goalContext, provenance }: Partial<GoalToolResultProvenance> = {},
    recordId?: string,
  ): void {
    this.tryTo('Error saving tool result:', () => {
      const { error, ...rest } = result;
      // An error has no JSON form of its own.
      const stored = {
        ...rest,
        ...(error && { error: { name: error.name, message: error.message } }),
      };
      this.appendRecord(
        this.createRecord('tool_result', {
          ...(recordId && { uuid: recordId }),
          ...(provenance && { provenance }),
          message: toContent('user', parts),
          toolCallResult: sanitizeToolCallResultForRecording(stored),
          ...(goalContext && { goalContext: { ...goalContext } }),
        }),
      );
    });
  }

  /** A spoken exchange, one record after the other. Fails with the first that can't be saved. */
  async recordRealtimeConversation(
    entries: ReadonlyArray<{ role: 'user' | 'assistant'; text: string }>,
    model: string,
  ): Promise<void> {
    for (const { role, text } of entries) {
      const fields = { subtype: 'realtime_message' } as const;
      await this.appendRecordStrict(
        role === 'user'
          ? this.createRecord(role, { ...fields, message: toContent('user', text) })
          : this.createRecord(role, { ...fields, message: toContent('model', text), model }),
      );
    }
  }

  // What happened around it

  recordSlashCommand(payload: SlashCommandPayload): void {
    this.recordEvent('slash_command', payload, 'Error saving slash command record:');
  }

  recordChatCompression(payload: ChatCompressionPayload): void {
    this.recordEvent('chat_compression', payload, 'Error saving chat compression record:');
  }

  recordUiTelemetryEvent(uiEvent: UiTelemetryEvent): void {
    this.recordEvent(
      'ui_telemetry',
      { uiEvent: leaveOutRepeated(uiEvent) },
      'Error saving ui telemetry record:',
    );
  }

  recordAtCommand(payload: AtCommandPayload): void {
    this.recordEvent('at_command', payload, 'Error saving @-command record:');
  }

  /** One answer may change many files: what is added until the next record is one of its own. */
  recordFileHistorySnapshot(snapshot: FileHistorySnapshot): void {
    const waiting = this.waitingBackups;
    if (snapshot.isAddition && waiting?.promptId === snapshot.promptId) {
      for (const entry of snapshot.trackedFileBackups) waiting.trackedFileBackups.set(...entry);
      return;
    }
    this.recordWaitingBackups();
    if (!snapshot.isAddition) {
      this.recordFileHistorySnapshotBatch([snapshot]);
      return;
    }
    const trackedFileBackups = new Map(snapshot.trackedFileBackups);
    this.waitingBackups = { ...snapshot, trackedFileBackups };
  }

  /** A process that is killed has noted them elsewhere: `fileHistory/addedBackups`. */
  private waitingBackups: FileHistorySnapshot | undefined;

  protected recordWaitingBackups(): void {
    if (!this.waitingBackups) return;
    const snapshot = this.waitingBackups;
    this.waitingBackups = undefined;
    this.recordFileHistorySnapshotBatch([snapshot]);
  }

  recordFileHistorySnapshotBatch(snapshots: readonly FileHistorySnapshot[]): void {
    if (snapshots.length === 0) return;
    this.tryTo('Error saving file history snapshot batch:', () => {
      const payload = { snapshots: snapshots.map(serializeSnapshot) };
      this.appendRecord(this.createSystemRecord('file_history_snapshot', payload));
    });
  }

  recordSessionMode(payload: SessionModePayload): void {
    this.recordEvent('session_mode', payload, 'Error saving session mode:');
  }

  recordChatRule(rule: string): void {
    this.recordEvent('chat_rule', { rule }, 'Error saving a rule of a chat:');
  }

  recordReminders(texts: readonly string[]): void {
    this.recordEvent('reminders', { texts }, 'Error saving reminders:');
  }

  recordConversationStart(payload: ConversationStart): void {
    this.recordEvent('conversation_start', payload, 'Error saving the start of a conversation:');
  }

  recordWaitingPrompts(text: string): void {
    this.recordEvent('waiting_prompts', { text }, 'Error saving waiting prompts:');
  }

  recordAttributionSnapshot(snapshot: object): void {
    this.recordEvent('attribution_snapshot', { snapshot }, 'Error saving attribution snapshot:');
  }

  recordTurnResult(payload: TurnResultPayload): void {
    if (isTurnResultRecordPayload(payload)) {
      this.recordEvent('turn_result', payload, 'Error recording turn result:');
    } else {
      const { promptId, state } = payload;
      logger.warn('Skipping turn result record that violates the bounded contract:', {
        promptId,
        state,
      });
    }
  }

  /** Artifacts have their own history beside the conversation. Waits, and may fail. */
  recordSessionArtifact(
    kind: 'session_artifact_event' | 'session_artifact_snapshot',
    payload: object,
  ): Promise<void> {
    return this.appendRecordStrict(this.createSystemRecord(kind, payload), {
      updateActiveTail: false,
    });
  }

  /** Waits, and fails when the state can't be saved. The goal chooses the id of its record. */
  async recordGoalState(recordUuid: string, payload: GoalStatePayload): Promise<ChatRecord> {
    const record = this.createRecord('system', {
      uuid: recordUuid,
      provenance: 'goal_control',
      subtype: 'goal_state',
      // Whatever a goal is doing now, it does not when the session is opened again.
      systemPayload: { ...payload, snapshot: { ...payload.snapshot, activity: 'idle' } },
    });
    await this.appendRecordStrict(record);
    return record;
  }

  protected createSystemRecord<Subtype extends RecordSubtype>(
    subtype: Subtype,
    systemPayload: RecordPayloads[Subtype],
  ): ChatRecord {
    return this.createRecord('system', { subtype, systemPayload });
  }

  protected recordEvent<Subtype extends RecordSubtype>(
    subtype: Subtype,
    payload: RecordPayloads[Subtype],
    errorText: string,
  ): void {
    this.tryTo(errorText, () => this.appendRecord(this.createSystemRecord(subtype, payload)));
  }

  private recordNotice(
    subtype: 'notification' | 'cron',
    ...notice: [Message, string?, BackgroundTaskNotice?, GoalContext?]
  ): void {
    this.tryTo(`Error saving ${subtype} record:`, () =>
      this.appendRecord(this.createNotice(subtype, ...notice)),
    );
  }

  private createNotice(
    subtype: 'notification' | 'cron',
    message: Message,
    displayText?: string,
    backgroundTask?: BackgroundTaskNotice,
    goalContext?: GoalContext,
  ): ChatRecord {
    return this.createRecord('user', {
      provenance: 'system',
      subtype,
      ...copyGoalContext(goalContext),
      message: toContent('user', message),
      ...(displayText && { systemPayload: { displayText, backgroundTask } }),
    });
  }

  /** The members stand in this order in the file. */
  private createRecord(type: RecordType, fields: RecordFields): ChatRecord {
    this.recordWaitingBackups();
    const { session } = this;
    const cwd = session.getProjectRoot();
    return {
      uuid: randomUUID(),
      parentUuid: this.getHead(),
      sessionId: session.getSessionId(),
      timestamp: new Date().toISOString(),
      type,
      provenance: PROVENANCES[type],
      cwd,
      version: session.getCliVersion() || 'unknown',
      gitBranch: getCachedGitBranch(cwd),
      ...fields,
    };
  }

  protected tryTo(errorText: string, write: () => void): void {
    try {
      write();
    } catch (error) {
      logger.error(errorText, error);
    }
  }
}

const logger = createDebugLogger('CHAT_RECORDING');

function toContent(role: Content['role'], message: Message): Content {
  return { role, parts: typeof message === 'string' ? [{ text: message }] : [...message] };
}

/** A long session has thousands of calls. What is left out stands in the records around it. */
function leaveOutRepeated(event: UiTelemetryEvent): RecordPayloads['ui_telemetry']['uiEvent'] {
  if (event['event.name'] !== EVENT_TOOL_CALL) return event;
  const members = Object.entries(event).filter(([name]) => !REPEATED_OF_CALLS.has(name));
  return { 'event.name': event['event.name'], ...Object.fromEntries(members) };
}

const REPEATED_OF_CALLS: ReadonlySet<string> = new Set([
  'event.timestamp',
  'prompt_id',
  'response_id',
  'status',
  'execution_status',
  'tool_type',
]);

function copyGoalContext(goalContext: GoalContext | undefined): Pick<ChatRecord, 'goalContext'> {
  return goalContext ? { goalContext: { ...goalContext } } : {};
}
