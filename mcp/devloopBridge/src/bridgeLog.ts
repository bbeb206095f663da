import { writeLogLine } from '@tarn-code/mcp-shared/jsonLinesLog';

/** Event names are in snake case. Tokens and secrets never stand in the fields. */
export function logEvent(event: string, fields: object = {}): void {
  writeLogLine({ ts: new Date().toISOString(), event, ...fields });
}
