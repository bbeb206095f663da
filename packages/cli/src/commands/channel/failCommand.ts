/*
 * Ends a channel command in failure: one sanitized line goes to stderr, and the exit code is set
 * without cutting off cleanup.
 */
import { sanitizeChannelCommandValue } from '@tarn-code/channel-base/text/guards';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

export function failChannelCommand(error: unknown): void {
  writeStderrLine(
    `Error: ${sanitizeChannelCommandValue(getErrorMessage(error)) || 'Unknown error'}`,
  );
  process.exitCode = 1;
}
