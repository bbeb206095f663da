import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

/** What the daemon tells of itself, with the session or route that it is about. */
export interface DaemonLog {
  debug: (message: string, fields?: LogFields) => void;
  info: (message: string, fields?: LogFields) => void;
  warn: (message: string, fields?: LogFields) => void;
  error: (message: string, fields?: LogFields) => void;
}

export type LogFields = Readonly<Record<string, unknown>>;

/** Warnings and failures, for whoever has started the daemon in a terminal. */
export function createStderrLog(): DaemonLog {
  const write = (message: string, { error, ...fields }: LogFields = {}) => {
    const more = Object.entries(fields)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}=${String(value)}`)
      .join(' ');
    const stack = error instanceof Error && error.stack ? `\n${error.stack}` : '';
    const line = `tarn serve: ${message}${more && ` (${more})`}${stack}`;
    writeStderrLineSafe(redactLogCredentials(line));
  };
  return { debug: () => {}, info: () => {}, warn: write, error: write };
}
