import { isDebugLogFileEnabled } from '@tarn-code/core/log/debugLogger';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';

/** What went wrong while drawing, for the line that is printed after the interface has ended. */
let lastRenderError: Error | undefined;

export function recordLastRenderError(error: Error): void {
  lastRenderError = error;
}

/** Gives it once. */
export function consumeLastRenderError(): Error | undefined {
  const error = lastRenderError;
  lastRenderError = undefined;
  return error;
}

/** Once the terminal is as it was. */
export function reportRenderError(): void {
  const error = consumeLastRenderError();
  if (!error) return;
  const logged = isDebugLogFileEnabled() ? ' (logged to debug file)' : '';
  writeStderrLine(`\nRendering error${logged}: ${sanitizeTerminalText(error.message)}`);
}
