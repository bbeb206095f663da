/**
 * Times how a session starts, one line for each, so that starts of many days can be compared. Off unless
 * the environment asks for it.
 */
import {
  chmodSync,
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { getRuntimeBaseDir } from '@tarn-code/core/config/storage/runtimeBaseDir';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

export const SESSION_START_PROFILE_ENV = 'TARN_SESSION_START_PROFILE';

export type SessionStartSource =
  'interactive' | 'headless' | 'stream-json' | 'acp-new' | 'acp-load';

export interface SessionStartProfiler {
  /** Ends the phase that has run since the last mark. */
  readonly mark: (phase: string) => void;
  /** Writes the record, once. Never fails. */
  finish(outcome: 'ready' | 'failed', sessionId?: string): void;
}

/**
 * Becomes one line of JSON. An undefined `sessionId` is left out of it.
 */
export interface ProfileRecord {
  timestamp: string;
  source: SessionStartSource;
  sessionId?: string | undefined;
  outcome: 'ready' | 'failed';
  totalMs: number;
  phases: Array<{ name: string; durationMs: number }>;
}

interface ProfilerOptions {
  enabled?: boolean;
  now?: () => number;
  getTimestamp?: () => string;
  writeRecord?: (record: ProfileRecord) => void;
  sessionId?: string;
}

export function createSessionStartProfiler(
  source: SessionStartSource,
  options: ProfilerOptions = {},
): SessionStartProfiler {
  if (!(options.enabled ?? process.env[SESSION_START_PROFILE_ENV] === '1')) return DISABLED;
  logger.debug(`session-start-profiler enabled (${source})`);
  return new EnabledSessionStartProfiler(source, options);
}

/**
 * Lets callers mark and finish without asking whether profiling is on.
 */
const DISABLED: SessionStartProfiler = { mark: () => {}, finish: () => {} };

class EnabledSessionStartProfiler implements SessionStartProfiler {
  private readonly source: SessionStartSource;
  private readonly options: ProfilerOptions;
  private readonly now: () => number;
  private readonly timestamp: string;
  private readonly startedAt: number;
  private readonly phases: ProfileRecord['phases'] = [];
  private lastMark: number;
  private isFinished = false;

  constructor(source: SessionStartSource, options: ProfilerOptions) {
    this.source = source;
    this.options = options;
    this.now = options.now ?? (() => performance.now());
    // Taken at creation, so a start that runs past midnight is filed under the day on which it
    // began.
    this.timestamp = options.getTimestamp?.() ?? new Date().toISOString();
    this.startedAt = this.now();
    this.lastMark = this.startedAt;
  }

  /**
   * Bound to its object, so it can be handed on as a plain function. With a start at 0 and marks
   * at 10 and 25, the phases last 10 and 15.
   */
  readonly mark = (name: string): void => {
    const now = this.now();
    this.phases.push({ name, durationMs: round(now - this.lastMark) });
    // Keeps the unrounded time, so rounding errors don't add up over many phases.
    this.lastMark = now;
  };

  /**
   * Time after the last mark counts in the total but belongs to no phase.
   */
  finish(outcome: ProfileRecord['outcome'], sessionId = this.options.sessionId): void {
    if (this.isFinished) return;
    // Set before the write: a record that fails is not tried again.
    this.isFinished = true;
    const { timestamp, source, phases } = this;
    const totalMs = round(this.now() - this.startedAt);
    try {
      const write = this.options.writeRecord ?? writeProfileRecord;
      write({ timestamp, source, sessionId, outcome, totalMs, phases });
    } catch (error) {
      logger.debug('The profile of this start could not be written:', error);
    }
  }
}

/** One file for each day, which only its owner can read. */
export function writeProfileRecord(record: ProfileRecord): void {
  const folder = join(getRuntimeBaseDir(), 'session-start-perf');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // `mkdirSync` is content with a link to a folder that exists, but `lstatSync` looks at the link
  // itself, so it is refused here.
  if (!lstatSync(folder).isDirectory()) throw new Error(NO_REAL_FILE);
  // The mode given to `mkdirSync` applies only to a folder it creates; this one also reaches a
  // folder that was there before.
  ignoreFailure(() => chmodSync(folder, 0o700));
  // The first ten characters are the date: 2026-01-02T23:59:00.000Z goes to
  // session-start-2026-01-02.jsonl.
  const path = join(folder, `session-start-${record.timestamp.slice(0, 10)}.jsonl`);
  assertSafeExistingProfileFile(path);
  const file = openSync(path, APPEND_FLAGS, 0o600);
  try {
    // Asks about what was really opened, since the path may have changed after the check above.
    if (!fstatSync(file).isFile()) throw new Error(NO_REAL_FILE);
    ignoreFailure(() => chmodSync(path, 0o600));
    // Append mode puts the line at the end of the file even if another process has written since
    // it was opened.
    writeSync(file, `${JSON.stringify(record)}\n`);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/**
 * A path where nothing exists passes, and `openSync` then creates the file.
 */
function assertSafeExistingProfileFile(path: string): void {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (found && !found.isFile()) throw new Error(NO_REAL_FILE);
}

const NO_REAL_FILE = 'session-start profiler path must be a real file';

// A link that appears after the check is not followed, and a pipe without a reader holds up nothing.
// Windows has neither of the last two.
const { O_NOFOLLOW = 0, O_NONBLOCK = 0 }: Partial<typeof constants> = constants;
const APPEND_FLAGS =
  constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | O_NOFOLLOW | O_NONBLOCK;

function ignoreFailure(action: () => void): void {
  try {
    action();
  } catch {
    // The record is worth more than its permissions.
  }
}

/**
 * To two decimals: 12.3456 becomes 12.35.
 */
function round(value: number): number {
  return Math.round(value * 100) / 100;
}

/**
 * Assigned after the functions that use it, so an enabled profiler can't be created while this
 * module is still loading.
 */
const logger = createDebugLogger('SESSION_START');
