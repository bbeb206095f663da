import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { projectTypedPrompt } from '@tarn-code/core/sessions/replay/userDisplay';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import type { RealtimeTranscriptEntry } from '../realtime/spokenOrder.ts';

/** The newest records of a session, from the disk: no agent has to run for them. */
export async function readLastRecords(
  runtime: WorkspaceRuntime,
  sessionId: string,
): Promise<ChatRecord[]> {
  const { transcriptReader } = storedSessions(runtime);
  const page = await transcriptReader.readPage(sessionId, {
    direction: 'backward',
    limit: MAX_RECORDS,
  });
  return page.records;
}

/** What user and agent have said last. Nothing for a session that can't be read. */
export async function readLastTurns(
  runtime: WorkspaceRuntime,
  sessionId: string,
  count: number,
): Promise<RealtimeTranscriptEntry[]> {
  const records = await readLastRecords(runtime, sessionId).catch(() => []);
  return toTurns(records, count);
}

export function toTurns(records: readonly ChatRecord[], count: number): RealtimeTranscriptEntry[] {
  return records
    .flatMap(record => {
      const { type } = record;
      if (type !== 'user' && type !== 'assistant') return [];
      const { displayText, parts } = projectTypedPrompt(record);
      const texts = parts.flatMap(part => (part.thought ? [] : (part.text ?? [])));
      const text = cutText((displayText ?? texts.join('')).trim(), MAX_TURN_CHARS);
      return text ? [{ role: type, text }] : [];
    })
    .slice(-count);
}

const MAX_RECORDS = 200;
const MAX_TURN_CHARS = 2_000;
