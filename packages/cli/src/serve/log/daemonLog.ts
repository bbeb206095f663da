import { getTraceContext } from '@tarn-code/core/log/debugLogger';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import {
  buildStderrLogLine,
  type DaemonLogLevel,
  type DaemonLogRecord,
  type LogFields,
} from './daemonLogRecord.ts';

/** What the daemon tells of itself, with the session or route that it is about. */
export interface DaemonLog {
  debug: (message: string, fields?: LogFields) => void;
  info: (message: string, fields?: LogFields) => void;
  warn: (message: string, fields?: LogFields) => void;
  error: (message: string, fields?: LogFields) => void;
  /** Missing where nothing is kept. */
  getStatus?: () => DaemonLogStatus;
}

export interface DaemonLogStatus {
  runId: string;
  /** "fallback": another daemon has the usual file. */
  mode: 'stderr-only' | 'active' | 'fallback';
  /** Empty without a file. */
  path: string;
  issues: readonly string[];
  writtenRecords: number;
  /** The disk was full, or too slow. */
  lostRecords: number;
}

/** Where records are kept. */
export interface DaemonLogSink {
  write: (record: DaemonLogRecord) => void;
  getStatus: () => DaemonLogStatus;
  /** Done when all has been written, or when that takes too long. */
  close: () => Promise<void>;
}

export interface ConnectableLog extends DaemonLog {
  connect: (sink: DaemonLogSink) => void;
  close: () => Promise<void> | undefined;
}

/**
 * Warnings and failures also go to the person who has started the daemon in a terminal. The sink takes time to open, and the address of the daemon must not wait for it: what is told before then is
 * kept for it.
 */
export function createDaemonLog(): ConnectableLog {
  let waiting: DaemonLogRecord[] | undefined = [];
  let connected: DaemonLogSink | undefined;
  const keep = (record: DaemonLogRecord) => {
    if (connected) connected.write(record);
    else if (waiting && waiting.length < MAX_WAITING) waiting.push(record);
  };
  const tell =
    (level: DaemonLogLevel) =>
    (message: string, fields?: LogFields): void => {
      const record = { level, message, fields, time: new Date(), trace: getTraceContext() };
      if (level !== 'INFO') writeStderrLineSafe(redactLogCredentials(buildStderrLogLine(record)));
      keep(record);
    };
  return {
    debug() {},
    info: tell('INFO'),
    warn: tell('WARN'),
    error: tell('ERROR'),
    getStatus: () => connected?.getStatus() ?? STDERR_ONLY,
    connect(sink) {
      connected = sink;
      for (const record of waiting ?? []) sink.write(record);
      waiting = undefined;
    },
    close: () => connected?.close(),
  };
}

const STDERR_ONLY: DaemonLogStatus = {
  runId: '',
  mode: 'stderr-only',
  path: '',
  issues: [],
  writtenRecords: 0,
  lostRecords: 0,
};
const MAX_WAITING = 1_000;
