import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { exitAfterCleanup, isExitCleanupRunning } from '@tarn-code/core/runtime/exitCleanup';
import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { appEvents } from '../runtime/appEvents.ts';
import { isExpectedRejection } from '../runtime/expectedRejections.ts';
import { reportCrash } from './crashReport.ts';
import { handleUncaughtException } from './earlyCrashHandler.ts';

let sessionHandler: ((error: unknown) => void) | undefined;

/** Takes the place of the handler from the start, and of the one of an earlier session. */
export function setupUncaughtExceptionHandler(session: { getSessionId(): string }): void {
  process.off('uncaughtException', handleUncaughtException);
  if (sessionHandler) process.off('uncaughtException', sessionHandler);
  sessionHandler = thrown => reportCrash(thrown, error => logCrash(session.getSessionId(), error));
  process.on('uncaughtException', sessionHandler);
}

/** At once and not through the logger, which writes later. */
function logCrash(sessionId: string, error: Error): boolean {
  try {
    const path = Storage.getDebugLogPath(sessionId);
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    const time = new Date().toISOString();
    appendFileSync(
      path,
      `${time} [ERROR] [STARTUP] [UNCAUGHT_EXCEPTION] ${hideUsedKeys(`${error.message}\n${error.stack ?? ''}`)}\n`,
      { mode: 0o600 },
    );
    return true;
  } catch {
    return false;
  }
}

/** The process goes on; a run without an interface still has to end as a failure. */
export function setupUnhandledRejectionHandler(): void {
  process.on('unhandledRejection', reason => {
    if (isExpectedRejection(reason)) return;
    const text = describeRejection(reason);
    logger.error(text);
    const isShown = appEvents.emit('log-error', text);
    if (!isShown) {
      writeStderrLineSafe(sanitizeTerminalText(text));
      process.exitCode = 1;
    }
    if (!wasConsoleOpened) appEvents.emit('open-debug-console');
    wasConsoleOpened = true;
  });
}

let wasConsoleOpened = false;

/**
 * A run that waits for what can't come any more lets the process end by itself, with the status of a
 * success.
 */
export function setupAbandonedRunHandler(): void {
  process.once('beforeExit', () => {
    if (isExitCleanupRunning()) return;
    writeStderrLineSafe('The run has stopped before it was done.');
    void exitAfterCleanup(1);
  });
}

function describeRejection(reason: unknown): string {
  const lines = [
    RULE,
    'This is an unexpected error. Please file a bug report using the /bug tool.',
    'CRITICAL: Unhandled Promise Rejection!',
    RULE,
    `Reason: ${reason instanceof Error ? reason : getErrorMessage(reason)}`,
  ];
  if (reason instanceof Error && reason.stack) lines.push('Stack trace:', reason.stack);
  return hideUsedKeys(lines.join('\n'));
}

const RULE = '='.repeat(41);
const logger = createDebugLogger('STARTUP');
