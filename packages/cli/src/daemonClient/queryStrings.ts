export type QueryValue = string | number | boolean | null | undefined;

/** `?a=1&b=x+y`, without what is not given; empty when nothing is. */
export function toQuerySuffix(parameters: Readonly<Record<string, QueryValue>>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) {
    if (value !== undefined && value !== null) query.append(name, String(value));
  }
  const text = query.toString();
  return text && `?${text}`;
}

export interface TranscriptPageOptions {
  cursor?: string | undefined;
  /** From the end towards the beginning. */
  direction?: 'backward' | undefined;
  atRecordId?: string | undefined;
  /** That of the first page: the transcript may grow while it is read. */
  snapshot?: string | undefined;
  beforeRecordId?: string | undefined;
  limit?: number | undefined;
}

export interface TurnIndexPageOptions {
  snapshot?: string | undefined;
  start?: number | undefined;
  limit?: number | undefined;
}

/** One part of a path. */
export function urlEncode(text: string): string {
  // `/session/../x` would be another route.
  if (text === '.' || text === '..') throw new TypeError(`"${text}" can't be part of an address`);
  return encodeURIComponent(text);
}
