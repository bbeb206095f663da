import { createPromptId, readPromptNumber } from '../../engine/conversation/promptIds.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { opensTurn } from '../records/recordKinds.ts';

/** Where the count of turns goes on, and what must not happen twice. */
export interface SessionTurnState {
  initialTurn: number;
  /** For each turn the record before its prompt. */
  turnParentUuids: Array<string | null>;
  /** Tasks of whose end the model has been told. */
  backgroundNotificationTaskIds: string[];
}

/** What one record contributes to it. */
export interface TurnRecordHint {
  promptTurn?: number;
  countsAsUserPrompt: boolean;
  turnParentUuid?: string | null;
  backgroundNotificationTaskId?: string;
}

/** The id for the next prompt of a session. Files are kept by it, so none may come twice. */
export function createNextPromptId(
  sessionId: string,
  resumed: { conversation: { messages: readonly ChatRecord[] } } | undefined,
): string {
  const turns = new SessionTurnStateAccumulator(sessionId);
  for (const record of resumed?.conversation.messages ?? []) turns.add(record);
  return createPromptId(sessionId, turns.finish().initialTurn + 1);
}

/** Takes the records of the conversation in their order, or the hints kept of them. */
export class SessionTurnStateAccumulator {
  private readonly sessionId: string;
  private promptCount = 0;
  private lastPromptTurn = 0;
  private readonly turnParentUuids: Array<string | null> = [];
  private readonly taskIds = new Set<string>();

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  add(record: ChatRecord): void {
    this.addHint(getSessionTurnRecordHint(record, this.sessionId));
  }

  addHint(hint: TurnRecordHint): void {
    const {
      promptTurn = 0,
      countsAsUserPrompt,
      turnParentUuid,
      backgroundNotificationTaskId,
    } = hint;
    if (countsAsUserPrompt) this.promptCount++;
    this.lastPromptTurn = Math.max(this.lastPromptTurn, promptTurn);
    if (turnParentUuid !== undefined) this.turnParentUuids.push(turnParentUuid);
    if (backgroundNotificationTaskId) this.taskIds.add(backgroundNotificationTaskId);
  }

  finish(): SessionTurnState {
    return {
      initialTurn: this.lastPromptTurn || this.promptCount,
      turnParentUuids: this.turnParentUuids,
      backgroundNotificationTaskIds: [...this.taskIds],
    };
  }
}

export function getSessionTurnRecordHint(record: ChatRecord, sessionId: string): TurnRecordHint {
  const promptIds = [...getRecordPromptIds(record), ...readSnapshotPromptIds(record)];
  const turns = promptIds.flatMap(id => readPromptNumber(id, sessionId) ?? []);
  const isPrompt = opensTurn(record);
  const taskId =
    record.subtype === 'notification'
      ? readText(readMember(record.systemPayload, 'backgroundTask'), 'taskId')
      : undefined;
  return {
    ...(turns.length > 0 && { promptTurn: Math.max(...turns) }),
    countsAsUserPrompt: isPrompt && record.sessionId === sessionId,
    ...(isPrompt && { turnParentUuid: record.parentUuid ?? null }),
    ...(taskId !== undefined && { backgroundNotificationTaskId: taskId }),
  };
}

export function getRecordPromptIds({
  promptId,
  systemPayload,
}: Pick<ChatRecord, 'promptId' | 'systemPayload'>): string[] {
  return [promptId, readTelemetryPromptId(systemPayload)].filter(id => typeof id === 'string');
}

/**
 * Files are kept before anything else is known of a prompt. With its id, the next prompt would get
 * the files as they were back then.
 */
function readSnapshotPromptIds({ subtype, systemPayload }: ChatRecord): string[] {
  const snapshots = readMember(systemPayload, 'snapshots');
  if (subtype !== 'file_history_snapshot' || !Array.isArray(snapshots)) return [];
  return snapshots.flatMap(snapshot => readText(snapshot, 'promptId') ?? []);
}

export function readTelemetryPromptId(payload: unknown): string | undefined {
  return readText(readMember(payload, 'uiEvent'), 'prompt_id');
}
