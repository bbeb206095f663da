// What each session has used, in one line for each. A session's line is written when its transcript
// is deleted; as long as there is a transcript, its own figures count.
import { mkdirSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import {
  parseLineTolerant,
  read,
  readNonBlankLines,
  writeLineSync,
} from '../../utils/files/jsonl.ts';
import { readTextIfPresent } from '../../utils/files/readTextIfPresent.ts';
import type { UiTelemetryEvent } from './sessionMetrics.ts';
import { metricsToUsageRecord, type SessionUsageRecord } from './tokenUsage.ts';
import { UiTelemetryService } from './uiTelemetry.ts';
import type { ModelUsage } from './usageDays.ts';

export interface TranscriptSummary {
  sessionId: string;
  /** Absent when the transcript holds no figures. */
  record?: SessionUsageRecord;
}

export function getUsageHistoryPath(): string {
  return join(Storage.getGlobalTarnDir(), 'usage', 'sessions.jsonl');
}

/** What a session has used, counted anew from the figures that its transcript keeps. */
export function summarizeTranscript(records: readonly unknown[]): TranscriptSummary | undefined {
  const { sessionId, cwd } = toMembers(records[0]);
  if (typeof sessionId !== 'string' || !sessionId) return undefined;
  // What a fork took over has been used, and is counted, in the other session.
  const own = records.filter(record => toMembers(record)['forkedFrom'] === undefined);
  const events = own.flatMap(record => readUsageEvent(record) ?? []);
  const start = readTime(own[0]);
  const end = readTime(own.at(-1));
  if (events.length === 0 || Number.isNaN(start) || Number.isNaN(end)) return { sessionId };
  const figures = new UiTelemetryService();
  for (const event of events) figures.addEvent(event);
  const project = typeof cwd === 'string' ? cwd : '';
  return {
    sessionId,
    record: metricsToUsageRecord(sessionId, project, start, end, figures.getMetrics()),
  };
}

/** The figure that a record of a transcript keeps, if it is of that kind. */
export function readUsageEvent(record: unknown): UiTelemetryEvent | undefined {
  const { type, subtype, systemPayload } = toMembers(record);
  const { uiEvent } = toMembers(systemPayload);
  const isEvent = type === 'system' && subtype === 'ui_telemetry' && isUiEvent(uiEvent);
  return isEvent ? uiEvent : undefined;
}

function readTime(record: unknown): number {
  return Date.parse(String(toMembers(record)['timestamp']));
}

/** Parses only the lines that count: the first, the last and those with figures. */
async function summarizeTranscriptFile(path: string): Promise<TranscriptSummary | undefined> {
  const lines: string[] = [];
  let last: string | undefined;
  for await (const line of readNonBlankLines(path)) {
    last = line;
    if (lines.length > 0 && !line.includes('"ui_telemetry"')) continue;
    lines.push(line);
    last = undefined;
  }
  if (last !== undefined) lines.push(last);
  return summarizeTranscript(lines.flatMap(line => parseLineTolerant(line, path)));
}

export interface PreparedUsage {
  usagePath: string;
  record: SessionUsageRecord;
}

/** To be called before a transcript is deleted, and committed at the moment of it. Never fails. */
export async function prepareUsageBeforeTranscriptDeletion(
  transcriptPath: string,
): Promise<PreparedUsage | undefined> {
  try {
    const record = (await summarizeTranscriptFile(transcriptPath))?.record;
    if (!record) return undefined;
    const usagePath = getUsageHistoryPath();
    const isKnown = (await readHistory('persistUsageBeforeTranscriptDeletion: cannot read history'))
      .map(toMembers)
      .some(({ sessionId }) => sessionId === record.sessionId);
    return isKnown ? undefined : { usagePath, record };
  } catch (error) {
    logger.debug(`prepareUsageBeforeTranscriptDeletion: ${getErrorMessage(error)}`);
    return undefined;
  }
}

/** True when the record was added. Looks again, since others may have added it meanwhile. */
export function commitUsageBeforeTranscriptDeletion({ usagePath, record }: PreparedUsage): boolean {
  try {
    const lines = (readTextIfPresent(usagePath) ?? '').split(/\r?\n/);
    const isKnown = lines
      .filter(line => line.trim())
      .flatMap(line => parseLineTolerant(line.trim(), usagePath))
      .some(({ sessionId }) => sessionId === record.sessionId);
    if (isKnown) return false;
    mkdirSync(dirname(usagePath), { recursive: true });
    writeLineSync(usagePath, record);
    return true;
  } catch (error) {
    logger.debug(`commitUsageBeforeTranscriptDeletion: ${getErrorMessage(error)}`);
    return false;
  }
}

/** The history, and the sessions that are not in it because their transcripts still exist. */
export async function loadUsageHistoryWithLive({
  sinceMs,
}: {
  sinceMs?: number;
} = {}): Promise<SessionUsageRecord[]> {
  const history = await readHistory('loadUsageHistoryWithLive: failed to read usage file');
  const known = history.filter(isUsageRecord);
  const recentMs = known.length > 0 ? Date.now() - LIVE_REBUILD_WINDOW_DAYS * DAY_MS : 0;
  const skipped = new Set(known.map(({ sessionId }) => sessionId));
  const live = await rebuildFromTranscripts(skipped, sinceMs ?? recentMs);
  return dedupBySessionId([...live, ...known]);
}

const LIVE_REBUILD_WINDOW_DAYS = 30;
const DAY_MS = 24 * 60 * 60 * 1000;

/** Of all projects. A transcript counts by the time of its last change. */
async function rebuildFromTranscripts(
  skipped: ReadonlySet<string>,
  sinceMs = 0,
): Promise<SessionUsageRecord[]> {
  const records: SessionUsageRecord[] = [];
  for await (const path of listTranscriptPaths(getProjectsFolder())) {
    if (skipped.has(basename(path, '.jsonl'))) continue;
    try {
      if ((await stat(path)).mtimeMs < sinceMs) continue;
      const record = (await summarizeTranscriptFile(path))?.record;
      if (record) records.push(record);
    } catch (error) {
      logger.debug(`A transcript does not count: ${getErrorMessage(error)}`);
    }
  }
  return records;
}

/** Where every project has a folder with its transcripts. */
export function getProjectsFolder(): string {
  return join(Storage.getRuntimeBaseDir(), 'projects');
}

/** The transcripts of all projects, the archived ones too. */
export async function* listTranscriptPaths(projects: string): AsyncGenerator<string> {
  for (const project of await listFolder(projects)) {
    for (const chats of ['chats', 'chats-archived']) {
      for (const name of await listFolder(join(projects, project, chats))) {
        if (name.endsWith('.jsonl')) yield join(projects, project, chats, name);
      }
    }
  }
}

async function listFolder(path: string): Promise<string[]> {
  try {
    return await readdir(path);
  } catch {
    return [];
  }
}

async function readHistory(errorText: string): Promise<unknown[]> {
  try {
    return await read(getUsageHistoryPath(), { throwOnNonEnoentError: true });
  } catch (error) {
    logger.debug(`${errorText}: ${getErrorMessage(error)}`);
    return [];
  }
}

/** The first one stays: it is the one that was counted anew. */
function dedupBySessionId(records: readonly SessionUsageRecord[]): SessionUsageRecord[] {
  const bySession = new Map<string, SessionUsageRecord>();
  for (const record of records) {
    if (!bySession.has(record.sessionId)) bySession.set(record.sessionId, record);
  }
  return [...bySession.values()];
}

function isUsageRecord(value: unknown): value is SessionUsageRecord {
  const { version, sessionId, timestamp, models } = toMembers(value);
  return (
    version === 1 &&
    typeof sessionId === 'string' &&
    typeof timestamp === 'number' &&
    !Number.isNaN(new Date(timestamp).getTime()) &&
    typeof models === 'object' &&
    models !== null &&
    Object.values(models).every(isModelUsage)
  );
}

/** One figure that is none would spoil every sum. */
function isModelUsage(value: unknown): value is ModelUsage {
  const usage = toMembers(value);
  return USAGE_FIGURES.every(figure => Number.isFinite(usage[figure]));
}

const USAGE_FIGURES: ReadonlyArray<keyof ModelUsage> = [
  'requests',
  'inputTokens',
  'outputTokens',
  'thoughtsTokens',
  'cachedTokens',
  'totalTokens',
  'totalLatencyMs',
];

function isUiEvent(value: unknown): value is UiTelemetryEvent {
  return typeof toMembers(value)['event.name'] === 'string';
}

function toMembers(value: unknown): Partial<Record<string, unknown>> {
  return typeof value === 'object' && value !== null ? { ...value } : {};
}

const logger = createDebugLogger('USAGE_HISTORY');
