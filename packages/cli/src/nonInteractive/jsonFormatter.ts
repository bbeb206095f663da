/*
 * Builds indented JSON from whichever of response, statistics and error it is given, with terminal
 * control sequences taken out of the response and of a formatted error's message.
 */
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';

export interface JsonError {
  type: string;
  message: string;
  code?: string | number;
}

/** The document that a run in the "json" format leaves on standard error when it fails. */
export class JsonFormatter {
  format(response?: string, stats?: SessionMetrics, error?: JsonError): string {
    // Parts not given leave no key, while an empty response is kept as "".
    const document = {
      ...(response !== undefined && { response: stripTerminalControlSequences(response) }),
      ...(stats && { stats }),
      ...(error && { error }),
    };
    return JSON.stringify(document, null, 2);
  }

  formatError(error: Error, code?: string | number): string {
    // A code of 0 or "" is left out like a missing one.
    return this.format(undefined, undefined, {
      type: error.constructor.name,
      message: stripTerminalControlSequences(error.message),
      ...(code && { code }),
    });
  }
}
