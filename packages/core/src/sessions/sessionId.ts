// Sessions are named by UUIDs. Only the system itself names sub-sessions, with an agent's name after
// the UUID of their parent.

/** Whether a text is the id of a session or sub-session. */
export function isValidSessionId(text: string): boolean {
  return INTERNAL_ID.test(text);
}

/** Ids are compared in lower case; any other text stays as it is. */
export function normalizeSessionIdForLookup(text: string): string {
  return PLAIN_ID.test(text) ? text.toLowerCase() : text;
}

export type ParsedSessionId =
  { kind: 'absent' } | { kind: 'invalid' } | { kind: 'valid'; sessionId: string };

/** Reads an id from a command line, a request or an argument, where only plain UUIDs are accepted. */
export function parseCallerSuppliedSessionId(value: unknown): ParsedSessionId {
  if (value === undefined || value === null) return { kind: 'absent' };
  if (typeof value !== 'string' || !PLAIN_ID.test(value)) return { kind: 'invalid' };
  return { kind: 'valid', sessionId: value.toLowerCase() };
}

const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}';
const PLAIN_ID = new RegExp(`^${UUID}$`, 'i');
const INTERNAL_ID = new RegExp(`^${UUID}(-agent-[\\w.-]+)?$`, 'i');
