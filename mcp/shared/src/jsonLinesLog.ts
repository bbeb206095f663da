/** Standard output belongs to the protocol, so everything that is logged goes to standard error. */

export type LogLevel = 'INFO' | 'WARN' | 'ERROR';

/** Writes one JSON object as a line. The fields of the event stand beside its name. */
export function log(level: LogLevel, event: string, fields: object = {}): void {
  writeLogLine({ ts: new Date().toISOString(), level, event, ...fields });
}

export function writeLogLine(entry: object): void {
  process.stderr.write(`${JSON.stringify(entry)}\n`);
}

/** What the text of a failure is, whatever was thrown. */
export function describeError(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
