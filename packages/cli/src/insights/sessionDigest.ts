import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { getRecordProvenance, ONE_OFF_RUN } from '@tarn-code/core/sessions/records/recordKinds';
import { validateTranscriptRecord } from '@tarn-code/core/sessions/replay/transcriptChain';
import { projectTypedPrompt } from '@tarn-code/core/sessions/replay/userDisplay';
import { isSessionFileName } from '@tarn-code/core/sessions/store/sessionPaths';
import type { UiTelemetryEvent } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { listTranscriptPaths, readUsageEvent } from '@tarn-code/core/telemetry/usage/usageHistory';
import { parseLineTolerant, readNonBlankLines } from '@tarn-code/core/utils/files/jsonl';
import { readMember } from '@tarn-code/core/utils/json/members';

export interface ChatFile {
  path: string;
  sessionId: string;
  size: number;
  mtimeMs: number;
}

/** What the report needs of one session. */
export interface SessionDigest {
  file: ChatFile;
  project: string;
  /** When the user has typed something. */
  promptTimes: Date[];
  events: UiTelemetryEvent[];
  /** What a model reads to judge the session; absent when there is nothing to judge. */
  text?: string;
}

/** The newest first. */
export async function scanChatFiles(projects: string): Promise<ChatFile[]> {
  const files: ChatFile[] = [];
  for await (const path of listTranscriptPaths(projects)) {
    if (!isSessionFileName(basename(path))) continue;
    const stats = await stat(path).catch(() => undefined);
    if (!stats?.isFile()) continue;
    const { size, mtimeMs } = stats;
    files.push({ path, sessionId: basename(path, '.jsonl'), size, mtimeMs });
  }
  return files.sort((a, b) => b.mtimeMs - a.mtimeMs);
}

interface DigestOptions {
  signal?: AbortSignal;
  /** False: it is not to be judged, which takes a fraction of the time. */
  withText?: boolean;
}

export async function readSessionDigest(
  file: ChatFile,
  { signal, withText = true }: DigestOptions = {},
): Promise<SessionDigest> {
  const records: ChatRecord[] = [];
  const events: UiTelemetryEvent[] = [];
  let isOneOff = false;
  for await (const line of readNonBlankLines(file.path, signal)) {
    if (!withText && !/"ui_telemetry"|"type":"user"/.test(line)) continue;
    for (const record of parseLineTolerant(line, file.path)) {
      // What a fork took over counts in the session that it comes from.
      if (!validateTranscriptRecord(record) || record.forkedFrom) continue;
      const event = readUsageEvent(record);
      if (event) events.push(event);
      isOneOff ||= readMember(record.systemPayload, 'sourceType') === ONE_OFF_RUN;
      records.push(withoutBulk(record));
    }
  }
  const promptTimes = records
    .filter(record => getRecordProvenance(record) === 'real_user')
    .map(({ timestamp }) => new Date(timestamp))
    // Not those of a clock that was wrong: one day in another century would hide all others.
    .filter(time => time.getTime() < Date.now() + DAY_MS);
  // A script that asks a single question does not say how it went.
  const prompts = isOneOff ? promptTimes.length - 1 : promptTimes.length;
  const canBeJudged = withText && prompts > 0 && hasUserAndAssistantRecords(records);
  return {
    file,
    promptTimes,
    events,
    project: records[0]?.cwd ?? '',
    ...(canBeJudged && { text: shorten(formatRecordsForAnalysis(records)) }),
  };
}

const DAY_MS = 24 * 60 * 60 * 1_000;

/** Results of tools are most of a transcript, and nothing here reads them. */
function withoutBulk(record: ChatRecord): ChatRecord {
  if (record.type === 'user' || record.type === 'assistant') return record;
  const { message: _message, toolCallResult: _result, systemPayload: _payload, ...rest } = record;
  return rest;
}

export function hasUserAndAssistantRecords(records: readonly ChatRecord[]): boolean {
  return (
    records.some(({ type }) => type === 'user') && records.some(({ type }) => type === 'assistant')
  );
}

export function formatRecordsForAnalysis(records: readonly ChatRecord[]): string {
  const [first] = records;
  const begun = new Date(first?.timestamp ?? Date.now());
  const date = Number.isNaN(begun.getTime()) ? 'unknown' : begun.toISOString();
  return [
    `Session: ${first?.sessionId || 'unknown'}`,
    `Date: ${date}`,
    `Duration: ${records.length} turns`,
    '',
    ...records.flatMap(describeRecord),
  ].join('\n');
}

function describeRecord(record: ChatRecord): string[] {
  if (record.type === 'user') {
    const { displayText, parts } = projectTypedPrompt(record);
    return [`[User]: ${displayText ?? parts.map(({ text = '' }) => text).join('')}`];
  }
  if (record.type !== 'assistant') return [];
  return (record.message?.parts ?? []).flatMap(({ text, functionCall }) => {
    if (text) return `[Assistant]: ${text}`;
    return functionCall ? `[Tool: ${functionCall.name}]` : [];
  });
}

/** The beginning says what was wanted, and the end how it went. */
function shorten(text: string): string {
  if (text.length <= MAX_ANALYSED_LENGTH) return text;
  const half = (MAX_ANALYSED_LENGTH - GAP.length) / 2;
  return text.slice(0, half) + GAP + text.slice(-half);
}

const MAX_ANALYSED_LENGTH = 40_000;
const GAP = '\n[... left out ...]\n';
