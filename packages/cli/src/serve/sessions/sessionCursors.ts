/** Where a client is in a list of sessions. A cursor holds for the filters of its list alone. */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

export interface SessionListFilter {
  archiveState: 'active' | 'archived';
  group?: string | undefined;
  parentSessionId?: string | undefined;
  sourceType?: string | undefined;
  sourceId?: string | undefined;
}

/** Sessions are in this order: pinned ones, then the newest, then by id. */
export interface SessionPlace {
  isPinned: boolean;
  activityTime: number;
  sessionId: string;
}

export interface SessionCursor {
  /** The last row that the client has. */
  last: SessionPlace;
  /** Sessions that it has as well, though their transcripts stand behind that row. */
  emitted: readonly string[];
  /** The list of transcripts with which the reading began. */
  readAt: number;
}

export function compareSessionPlaces(a: SessionPlace, b: SessionPlace): number {
  return (
    Number(b.isPinned) - Number(a.isPinned) ||
    b.activityTime - a.activityTime ||
    (a.sessionId === b.sessionId ? 0 : a.sessionId < b.sessionId ? -1 : 1)
  );
}

type CursorKind = 'organized' | 'parent' | 'metadata';

export function encodeOrganizedCursor(cursor: SessionCursor, filter: SessionListFilter): string {
  return encode(cursor, filter, ORGANIZED_FILTERS);
}

export function encodeMetadataSessionCursor(
  { last: { isPinned: _isPinned, ...last }, ...cursor }: SessionCursor,
  filter: SessionListFilter,
): string {
  return encode({ ...cursor, last }, filter, METADATA_FILTERS);
}

/** Nothing for the first page. */
export function parseOrganizedCursor(
  text: string,
  filter: SessionListFilter,
): SessionCursor | undefined {
  if (text === '') return undefined;
  const { last, ...rest } = parse(text, filter, ORGANIZED_FILTERS, 'organized');
  const { isPinned } = last;
  if (typeof isPinned !== 'boolean') throw new InvalidCursorError(text, 'organized');
  return { ...rest, last: { ...last, isPinned } };
}

export function parseMetadataSessionCursor(
  text: string,
  filter: SessionListFilter,
): SessionCursor | undefined {
  if (text === '') return undefined;
  const kind = filter.sourceType === undefined ? 'parent' : 'metadata';
  const { last, ...rest } = parse(text, filter, METADATA_FILTERS, kind);
  return { ...rest, last: { ...last, isPinned: false } };
}

const ORGANIZED_FILTERS = [
  'group',
  'parentSessionId',
  'archiveState',
  'sourceType',
  'sourceId',
] as const;
const METADATA_FILTERS = ['parentSessionId', 'sourceType', 'sourceId', 'archiveState'] as const;

function encode(
  { last, emitted, readAt }: Omit<SessionCursor, 'last'> & { last: object },
  filter: SessionListFilter,
  names: ReadonlyArray<keyof SessionListFilter>,
): string {
  const filters = Object.fromEntries(names.map(name => [name, filter[name]]));
  const cursor = { ...filters, last, ...(emitted.length > 0 && { emitted }), readAt };
  return Buffer.from(JSON.stringify(cursor)).toString('base64url');
}

function parse(
  text: string,
  filter: SessionListFilter,
  names: ReadonlyArray<keyof SessionListFilter>,
  kind: CursorKind,
) {
  const value = parseJson(Buffer.from(text, 'base64url').toString('utf8'));
  const last = isRecord(value) ? value['last'] : undefined;
  if (isRecord(value) && isRecord(last) && names.every(name => value[name] === filter[name])) {
    const { emitted = [], readAt = Number.MAX_SAFE_INTEGER } = value;
    const { isPinned, activityTime, sessionId } = last;
    const isWhole =
      typeof activityTime === 'number' &&
      Number.isFinite(activityTime) &&
      typeof sessionId === 'string' &&
      sessionId !== '' &&
      typeof readAt === 'number' &&
      isIdList(emitted);
    if (isWhole) return { last: { isPinned, activityTime, sessionId }, emitted, readAt };
  }
  throw new InvalidCursorError(text, kind);
}

function isIdList(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_EMITTED_IDS &&
    value.every(id => typeof id === 'string' && id !== '')
  );
}

interface EmittedOptions {
  /** Of the cursor with which this page was asked for. */
  carried: readonly string[];
  /** The sessions of this page that are live. */
  shown: readonly string[];
  /** Of its transcript, if it has one. */
  getStoredTime: (sessionId: string) => number | undefined;
  /** Whether the session would come once more, at the place of its transcript. */
  reenters: (sessionId: string, storedTime: number) => boolean;
}

/** The ids for the next cursor. When there are too many, those whose transcripts come last are kept. */
export function nextEmittedSessionIds(options: EmittedOptions): string[] {
  const { carried, shown, getStoredTime, reenters } = options;
  const kept = [...new Set([...carried, ...shown])].flatMap(sessionId => {
    const time = getStoredTime(sessionId);
    return time === undefined || reenters(sessionId, time) ? [{ sessionId, time }] : [];
  });
  if (kept.length > MAX_EMITTED_IDS) {
    kept.sort((a, b) => (a.time ?? -Infinity) - (b.time ?? -Infinity) || 0);
  }
  return kept.slice(0, MAX_EMITTED_IDS).map(({ sessionId }) => sessionId);
}

export class InvalidCursorError extends ServeError {
  override readonly name = 'InvalidCursorError';
  readonly cursor: string;
  readonly kind: CursorKind;

  constructor(cursor: string, kind: CursorKind) {
    super('The cursor does not belong to this list of sessions. Begin again with its first page.', {
      status: 400,
      code: 'invalid_cursor',
    });
    this.cursor = cursor;
    this.kind = kind;
  }
}

const MAX_EMITTED_IDS = 200;
