// A durable history of what every model answer used, in one file for each month. It stays on the
// user's machine and needs no telemetry.
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { registerCleanup } from '../../runtime/exitCleanup.ts';
import { getErrorMessage, hasErrorCode, isNodeError } from '../../utils/errors/errors.ts';
import { read, writeLine } from '../../utils/files/jsonl.ts';
import { writeStderrLineSafe } from '../../utils/process/standardStreams.ts';
import type { ApiResponseEvent } from '../events/conversationEvents.ts';
import { getTotalTokens, MAIN_SOURCE, type SessionMetrics } from './sessionMetrics.ts';
import { type ModelUsage, toLocalDate } from './usageDays.ts';

/**
 * Written into each record and also the highest version that isTokenUsageRecord accepts. After an
 * increase, older records still pass its version check, but they must also have all members it
 * asks for.
 */
const SCHEMA_VERSION = 1;
const UNKNOWN_AUTH_TYPE = 'unknown';
const TOKEN_USAGE_FAILURE_LOG_COOLDOWN_MS = 60_000;

/**
 * One line in the file of a month. The local date and month are fixed when the record is made, so
 * a later change of time zone doesn't move it to another day.
 */
export interface TokenUsageRecord extends TokenCounts {
  schemaVersion: number;
  id: string;
  timestamp: string;
  localDate: string;
  localMonth: string;
  sessionId: string;
  model: string;
  authType: string;
  /** The subagent that asked, or the main conversation. */
  source: string;
}

interface TokenCounts {
  /** With the cached ones. */
  inputTokens: number;
  outputTokens: number;
  cachedTokens: number;
  thoughtsTokens: number;
  totalTokens: number;
  apiDurationMs: number;
}

export interface TokenUsageTotals extends TokenCounts {
  requests: number;
}

/**
 * Only the members that the records were grouped by are set, besides the key and the sums.
 */
export interface TokenUsageGroup extends TokenUsageTotals {
  key: string;
  model?: string;
  authType?: string;
  source?: string;
}

export type UsagePeriod = 'day' | 'month';

export interface TokenUsageSummary {
  period: UsagePeriod;
  /** YYYY-MM-DD or YYYY-MM. */
  value: string;
  totals: TokenUsageTotals;
  byModel: TokenUsageGroup[];
  byAuthType: TokenUsageGroup[];
  byModelAndAuthType: TokenUsageGroup[];
  bySource: TokenUsageGroup[];
}

/** Appends a record in the background. The end of the process waits for it. */
export function recordTokenUsage(config: SessionOwner, event: ApiResponseEvent): void {
  // Built before anything is awaited, so the session and the date are those of the moment of the
  // call.
  const record = apiResponseEventToTokenUsageRecord(config, event);
  // The set holds the promise at the end of this chain, in which a failed write has already been
  // logged. That way waitForAppends doesn't reject because of a full disk. The callback of finally
  // runs later, when the variable has its value.
  const append = appendRecord(record)
    .catch(logTokenUsageWriteFailure)
    .finally(() => appends.delete(append));
  appends.add(append);
  // One registered wait covers all appends in the set, so another is needed only after
  // waitForAppends has run.
  if (!isWaitRegistered) registerCleanup(waitForAppends);
  isWaitRegistered = true;
}

interface SessionOwner {
  getSessionId(): string;
}

const appends = new Set<Promise<void>>();
let isWaitRegistered = false;

async function waitForAppends(): Promise<void> {
  // Cleared before waiting, so that a record arriving meanwhile registers a new wait. Promise.all
  // only covers the appends that are in the set at this moment.
  isWaitRegistered = false;
  await Promise.all(appends);
}

async function appendRecord(record: TokenUsageRecord): Promise<void> {
  const path = getTokenUsageFilePath(record.localMonth);
  try {
    await writeLine(path, record);
  } catch (error) {
    // Any other error goes to the catch in recordTokenUsage, as does a failure of the second
    // attempt below.
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    // The user cleaned the folder away while the program was running.
    await mkdir(dirname(path), { recursive: true });
    await writeLine(path, record);
  }
}

export function getTokenUsageFilePath(month: string): string {
  return join(Storage.getGlobalTarnDir(), 'usage', `tokens-${month}.jsonl`);
}

export function apiResponseEventToTokenUsageRecord(
  config: SessionOwner,
  event: ApiResponseEvent,
): TokenUsageRecord {
  // An empty timestamp is replaced as well, which ?? would not do.
  const timestamp = event['event.timestamp'] || new Date().toISOString();
  const time = new Date(timestamp);
  // A timestamp that can't be parsed is still stored as it came, but the record is filed under the
  // current day.
  const localDate = toLocalDate(Number.isNaN(time.getTime()) ? new Date() : time);
  // The month is the start of the local date, as 2024-05 is of 2024-05-17, so the file name and
  // the date always agree. Empty names fall back like missing ones.
  return {
    schemaVersion: SCHEMA_VERSION,
    id: randomUUID(),
    timestamp,
    localDate,
    localMonth: localDate.slice(0, 7),
    sessionId: config.getSessionId(),
    model: event.model || 'unknown',
    authType: event.auth_type || UNKNOWN_AUTH_TYPE,
    source: event.subagent_name || MAIN_SOURCE,
    inputTokens: toNonNegativeInteger(event.input_token_count),
    outputTokens: toNonNegativeInteger(event.output_token_count),
    cachedTokens: toNonNegativeInteger(event.cached_content_token_count),
    thoughtsTokens: toNonNegativeInteger(event.thoughts_token_count),
    totalTokens: toNonNegativeInteger(getTotalTokens(event)),
    apiDurationMs: toNonNegativeInteger(event.duration_ms),
  };
}

/** Tells the user that history is being lost, but not with every answer. */
export function logTokenUsageWriteFailure(error: unknown): void {
  // The debug log gets every failure. Only the message on stderr is held back.
  debugLogger.warn('Failed to record token usage:', error);
  if (!isNodeError(error) || !error.code || error.code === 'ENOENT') return;
  // With 0 as the time of the last message, the first failure of a kind lies far beyond the
  // cooldown and is printed at once.
  const failure = failures.get(error.code) ?? { printedAt: 0, suppressed: 0 };
  failures.set(error.code, failure);
  if (Date.now() - failure.printedAt <= TOKEN_USAGE_FAILURE_LOG_COOLDOWN_MS) {
    failure.suppressed += 1;
    return;
  }
  const note = failure.suppressed
    ? ` (${failure.suppressed} similar suppressed since last log)`
    : '';
  // Starts a new cooldown and a new count. The note above had to be made first, from the old
  // count.
  failures.set(error.code, { printedAt: Date.now(), suppressed: 0 });
  writeStderrLineSafe(
    `[token-usage] Write failed (${error.code}): ${getErrorMessage(error)}${note}`,
  );
}

const debugLogger = createDebugLogger('TOKEN_USAGE');
/**
 * Kept by error code, so a full disk doesn't silence a message about missing permissions.
 */
const failures = new Map<string, { printedAt: number; suppressed: number }>();

/** What was used on a day or in a month; without a value, today or in this month. */
export async function queryTokenUsage(query: {
  period: UsagePeriod;
  value?: string;
}): Promise<TokenUsageSummary> {
  const { period } = query;
  // Comes before any reading, so a malformed value rejects with UsagePeriodError and never becomes
  // part of a path.
  const value = normalizePeriodValue(period, query.value);
  // A day is served from the file of its month: 2024-05-17 reads 2024-05 and keeps the records of
  // that date.
  const records = (await readRecordsForMonth(value.slice(0, 7))).filter(
    record => value === (period === 'day' ? record.localDate : record.localMonth),
  );
  const totals = createTotals();
  for (const record of records) addRecordToTotals(totals, record);
  return {
    period,
    value,
    totals,
    byModel: group(records, ({ model }) => ({ key: model, model })),
    byAuthType: group(records, ({ authType }) => ({ key: authType, authType })),
    byModelAndAuthType: group(records, ({ model, authType }) => ({
      key: `${model}/${authType}`,
      model,
      authType,
    })),
    bySource: group(records, ({ source }) => ({ key: source, source })),
  };
}

export function normalizePeriodValue(period: UsagePeriod, value = ''): string {
  const isDay = period === 'day';
  const trimmed = value.trim();
  // Nothing, an empty string and mere spaces all mean the current period. The first 10 characters
  // of the local date are the day, the first 7 the month.
  if (!trimmed) return toLocalDate(new Date()).slice(0, isDay ? 10 : 7);
  if (isDay ? isValidDay(trimmed) : /^\d{4}-(0[1-9]|1[0-2])$/.test(trimmed)) return trimmed;
  throw new UsagePeriodError(period, trimmed);
}

/**
 * Keeps the period and the trimmed value, so a caller can tell a wrong input from a failed read.
 */
export class UsagePeriodError extends Error {
  override readonly name = 'UsagePeriodError';
  readonly period: UsagePeriod;
  readonly value: string;

  constructor(period: UsagePeriod, value: string) {
    const form = period === 'day' ? 'YYYY-MM-DD' : 'YYYY-MM';
    super(`Invalid ${period} value "${value}". Expected ${form}.`);
    this.period = period;
    this.value = value;
  }
}

export function isValidDay(value: string): boolean {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(value) ?? [];
  // Without a match the array is empty and all three parts are undefined.
  if (!year || !month || !day) return false;
  // A day that the month doesn't have would become one of the next month.
  const date = new Date(`${value}T00:00:00Z`);
  // For 2023-02-29 the date becomes 2023-03-01, which no longer starts with the value. Both sides
  // are in UTC, so the local time zone can't shift the day. The check for NaN must come first,
  // since toISOString throws on an invalid date.
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(value);
}

/** The records of a month. Those of a newer version of this program can't be read. */
export async function readRecordsForMonth(month: string): Promise<TokenUsageRecord[]> {
  const path = getTokenUsageFilePath(month);
  const found: unknown[] = await read(path, { throwOnNonEnoentError: true });
  const records = found.filter(isTokenUsageRecord);
  const dropped = found.length - records.length;
  // Lines that fail the check are left out, and the query goes on with the others. Only the debug
  // log tells how many.
  if (dropped > 0) {
    debugLogger.warn(`Dropped ${dropped}/${found.length} invalid record(s) from ${path}`);
  }
  return records;
}

export function isTokenUsageRecord(value: unknown): value is TokenUsageRecord {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const record: Partial<Record<string, unknown>> = { ...value };
  const { schemaVersion } = record;
  // Number.isInteger refuses the string "1" but doesn't narrow the type, hence the conversions.
  // The counts only have to be numbers, because recordTokenUsage has already rounded them.
  return (
    Number.isInteger(schemaVersion) &&
    Number(schemaVersion) >= 1 &&
    Number(schemaVersion) <= SCHEMA_VERSION &&
    TEXT_MEMBERS.every(member => typeof record[member] === 'string') &&
    COUNTS.every(member => typeof record[member] === 'number')
  );
}

/**
 * The compiler rejects a name that the record doesn't have, but it doesn't notice a missing one.
 */
const TEXT_MEMBERS = [
  'id',
  'timestamp',
  'localDate',
  'localMonth',
  'sessionId',
  'model',
  'authType',
  'source',
] as const satisfies Array<keyof TokenUsageRecord>;

/**
 * Serves both the check of records and the summing. A count that is added to TokenCounts but not
 * here would stay 0 in every total.
 */
const COUNTS = [
  'inputTokens',
  'outputTokens',
  'cachedTokens',
  'thoughtsTokens',
  'totalTokens',
  'apiDurationMs',
] as const satisfies Array<keyof TokenCounts>;

/**
 * Changes the given totals in place. Each record stands for one request, which is why requests
 * isn't among the counts.
 */
export function addRecordToTotals(totals: TokenUsageTotals, record: TokenUsageRecord): void {
  totals.requests += 1;
  for (const count of COUNTS) totals[count] += record[count];
}

/** What a session used, as the usage history keeps it. */
export interface SessionUsageRecord {
  /**
   * Numbered on its own, independently of SCHEMA_VERSION.
   */
  version: 1;
  sessionId: string;
  project: string;
  startTime: number;
  /** The end: a session that went on today counts for today. */
  timestamp: number;
  models: Record<string, ModelUsage>;
}

export function metricsToUsageRecord(
  sessionId: string,
  project: string,
  startTime: number,
  endTime: number,
  metrics: Pick<SessionMetrics, 'models'>,
): SessionUsageRecord {
  // Without a prototype, a model called "__proto__" is a key like any other.
  const models: Record<string, ModelUsage> = Object.create(null);
  for (const [model, { api, tokens }] of Object.entries(metrics.models)) {
    // New objects with numbers only, so metrics that go on counting don't change the record.
    models[model] = {
      requests: api.totalRequests,
      inputTokens: tokens.prompt,
      outputTokens: tokens.candidates,
      thoughtsTokens: tokens.thoughts,
      cachedTokens: tokens.cached,
      totalTokens: tokens.total,
      totalLatencyMs: api.totalLatencyMs,
    };
  }
  return { version: 1, sessionId, project, startTime, timestamp: endTime, models };
}

/** The groups with the most tokens come first. */
function group(
  records: readonly TokenUsageRecord[],
  identify: (
    record: TokenUsageRecord,
  ) => Pick<TokenUsageGroup, 'key' | 'model' | 'authType' | 'source'>,
): TokenUsageGroup[] {
  const groups = new Map<string, TokenUsageGroup>();
  for (const record of records) {
    const identity = identify(record);
    // The first record of a group sets its names and starts at zero. Later ones add to the same
    // object, which the map already holds.
    const totals = groups.get(identity.key) ?? { ...identity, ...createTotals() };
    groups.set(identity.key, totals);
    addRecordToTotals(totals, record);
  }
  // Equal totals are ordered by key. Keys are unique here, so the result doesn't depend on the
  // order of the records.
  return [...groups.values()].sort(
    (a, b) => b.totalTokens - a.totalTokens || (a.key < b.key ? -1 : 1),
  );
}

/**
 * Has to be a new object each time, since addRecordToTotals writes into it.
 */
function createTotals(): TokenUsageTotals {
  return {
    requests: 0,
    inputTokens: 0,
    outputTokens: 0,
    cachedTokens: 0,
    thoughtsTokens: 0,
    totalTokens: 0,
    apiDurationMs: 0,
  };
}

function toNonNegativeInteger(value: unknown): number {
  // A missing count becomes NaN, which fails the comparison below and gives 0, as do negative and
  // infinite values. 1.4 gives 1 and 9.6 gives 10.
  const number = Math.round(Number(value));
  return number > 0 && Number.isFinite(number) ? number : 0;
}
