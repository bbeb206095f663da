import { readPromptNumber } from '../../engine/conversation/promptIds.ts';
import { readText } from '../../utils/json/members.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { opensTurn } from '../records/recordKinds.ts';
import { readTelemetryPromptId } from './turnState.ts';

/** A prompt to whose beginning the conversation can go back. */
export interface RewindPoint {
  recordId: string;
  /** Under which the files were kept. Old transcripts tell it only with the model's answer. */
  promptId?: string;
  /** The id that a daemon has given it. */
  daemonPromptId?: string;
  text: string;
  timestamp: string;
}

/** Oldest first, one for each turn of the conversation. */
export function listRewindPoints(records: readonly ChatRecord[], sessionId: string): RewindPoint[] {
  const points: RewindPoint[] = [];
  for (const record of records) {
    const last = points.at(-1);
    if (opensTurn(record)) points.push(toPoint(record));
    else if (last && !last.promptId && record.subtype === 'ui_telemetry') {
      const promptId = readTelemetryPromptId(record.systemPayload);
      if (promptId && readPromptNumber(promptId, sessionId) !== undefined) last.promptId = promptId;
    }
  }
  return points;
}

function toPoint(record: ChatRecord): RewindPoint {
  const { uuid, timestamp, message, systemPayload, promptId, daemonPromptId } = record;
  const said = message?.parts?.flatMap(({ text }) => text ?? []).join('\n') ?? '';
  return {
    recordId: uuid,
    timestamp,
    text: readText(systemPayload, 'displayText') ?? said,
    ...(promptId !== undefined && { promptId }),
    ...(daemonPromptId !== undefined && { daemonPromptId }),
  };
}

/** By any of its ids. -1 when there is no such prompt. */
export function findRewindPoint(points: readonly RewindPoint[], id: string): number {
  return points.findIndex(({ recordId, promptId, daemonPromptId }) =>
    [recordId, promptId, daemonPromptId].includes(id),
  );
}
