import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import type { DaemonLog } from '../log/daemonLog.ts';

/** By it, an end in the middle of the start is told from a failure. */
export const RUNTIME_STARTUP_CANCELLED_MESSAGE =
  'Daemon runtime cancelled: server closed before startup.';

/** How long the start may take; 0 means any time. */
export function resolveRuntimeStartupTimeoutMs(
  override: number | undefined,
  env: NodeJS.ProcessEnv,
): number {
  if (override !== undefined) return Number.isFinite(override) && override > 0 ? override : 0;
  const text = env['TARN_SERVE_STARTUP_TIMEOUT_MS']?.trim();
  if (text === '0') return 0;
  const value = Number(text || Number.NaN);
  return Number.isSafeInteger(value) && value > 0 ? value : DEFAULT_RUNTIME_STARTUP_TIMEOUT_MS;
}

/** Gives up a start that takes too long. What it still does is of no use to anyone. */
export async function boundRuntimeStartup<Result>(
  starting: Promise<Result>,
  timeoutMs: number,
): Promise<Result> {
  if (timeoutMs === 0) return starting;
  const makeError = () => new Error(`The daemon was not ready within ${timeoutMs}ms.`);
  return withTimeLimit(starting, timeoutMs, makeError);
}

/** An end that comes during the start lets it come to a state that can be ended. */
export async function waitForRuntimeStartingForShutdown(
  starting: Promise<unknown> | undefined,
  log: Pick<DaemonLog, 'warn'>,
  timeoutMs = SHUTDOWN_FORCE_CLOSE_MS,
): Promise<void> {
  if (!starting) return;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>(resolve => {
    timer = setTimeout(() => {
      log.warn(
        `${timeoutMs}ms runtime-startup wait reached during shutdown; continuing listener close`,
      );
      resolve();
    }, timeoutMs).unref();
  });
  try {
    await Promise.race([starting, late]);
  } finally {
    clearTimeout(timer);
  }
}

const DEFAULT_RUNTIME_STARTUP_TIMEOUT_MS = 120_000;
const SHUTDOWN_FORCE_CLOSE_MS = 10_000;
