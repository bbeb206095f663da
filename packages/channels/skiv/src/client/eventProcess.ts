import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { endWithOwner, mayOutliveOwner } from '@tarn-code/core/runtime/endWithOwner';
import { getErrorMessage, normalizeError } from '@tarn-code/core/utils/errors/errors';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { getTaskkillCommand, signalGroup } from '@tarn-code/core/utils/process/processGroups';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { findValue } from './jsonSearch.ts';
import { skivProcessEnvironment } from './processEnvironment.ts';

/** What an event process has told of its trouble. */
export class SkivEventProcessError extends Error {
  override readonly name = 'SkivEventProcessError';
  /** False when another process would end in the same way. */
  readonly retryable: boolean | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(message: string, { retryable, retryAfterMs }: RetryAdvice = {}) {
    super(message);
    this.retryable = retryable;
    this.retryAfterMs = retryAfterMs;
  }
}

interface RetryAdvice {
  retryable?: boolean | undefined;
  retryAfterMs?: number | undefined;
}

export interface SkivEventSubscription {
  /** Fulfilled when the process has ended, for whatever reason. */
  closed: Promise<void>;
  stop(): Promise<void>;
}

/**
 * Starts a process that prints one event on each line until it ends. The next line is read when the handler is
 * through with the last one: then the event is safe, and a flood of them waits outside of this process.
 */
export function startSkivEventProcess(
  executable: string,
  args: readonly string[],
  onLine: (line: string) => unknown,
  onError: (error: Error) => void,
): SkivEventSubscription {
  const isWindows = process.platform === 'win32';
  const child = spawn(executable, args, {
    env: skivProcessEnvironment(),
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    // A group of its own, so that whatever it has started ends with it.
    detached: !isWindows,
  });
  const { pid } = child;
  // Left alone by a killed service it would go on taking events, and they would be lost.
  if (pid !== undefined) endWithOwner(-pid);
  const readReports = async () => {
    for await (const line of createInterface({ input: child.stderr })) {
      const report = parseEventError(line);
      if (report) onError(report);
    }
  };
  const readEvents = async () => {
    for await (const line of createInterface({ input: child.stdout })) {
      const report = parseEventError(line);
      if (report) onError(report);
      else if (line.trim()) await handle(line);
    }
  };
  const handle = async (line: string) => {
    try {
      await onLine(line);
    } catch (error) {
      onError(normalizeError(error));
    }
  };
  const follow = async () => {
    try {
      const ended = once(child, 'close');
      await Promise.all([ended, readReports(), readEvents()]);
    } catch (error) {
      onError(new SkivEventProcessError(`SKIV could not be followed: ${getErrorMessage(error)}`));
    } finally {
      if (pid !== undefined) mayOutliveOwner(-pid);
    }
  };
  const closed = follow();
  let isClosed = false;
  void closed.then(() => {
    isClosed = true;
  });
  const end = (signal: NodeJS.Signals) => {
    // Its number may belong to another process by now.
    if (pid === undefined || isClosed) return;
    if (!isWindows) return void signalGroup(pid, signal);
    const { program, args: words } = getTaskkillCommand(pid);
    spawn(program, words, { stdio: 'ignore', windowsHide: true }).on('error', () => {});
  };
  return {
    closed,
    async stop() {
      end('SIGTERM');
      const killing = setTimeout(() => end('SIGKILL'), KILL_AFTER_MS).unref();
      await closed;
      clearTimeout(killing);
    },
  };
}

/** Reads a line such as `Error: {"message":"Busy","retryable":true,"retry_after_seconds":5}`. */
export function parseEventError(line: string): SkivEventProcessError | undefined {
  const start = line.indexOf('{');
  const report = start < 0 ? undefined : parseJson(line.slice(start));
  if (report === undefined) return undefined;
  const retryable = findValue(report, ['retryable']);
  const seconds = findValue(report, ['retry_after_seconds', 'retryAfterSeconds']);
  const nextRetry = findValue(report, ['next_retry_at', 'nextRetryAt']);
  const isReport =
    typeof retryable === 'boolean' || typeof seconds === 'number' || typeof nextRetry === 'string';
  if (!isReport) return undefined;
  const message = findValue(report, ['message', 'hint']);
  return new SkivEventProcessError(
    sanitizeLogText(typeof message === 'string' ? message : 'SKIV event subscription failed.', 300),
    {
      retryable: typeof retryable === 'boolean' ? retryable : undefined,
      retryAfterMs: readRetryAfter(seconds, nextRetry),
    },
  );
}

function readRetryAfter(seconds: unknown, nextRetry: unknown): number | undefined {
  if (typeof seconds === 'number' && Number.isFinite(seconds)) return Math.max(0, seconds * 1_000);
  const time = typeof nextRetry === 'string' ? Date.parse(nextRetry) : Number.NaN;
  return Number.isNaN(time) ? undefined : Math.max(0, time - Date.now());
}

const KILL_AFTER_MS = 2_000;
