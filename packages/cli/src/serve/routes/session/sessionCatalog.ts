/*
 * Answers which sessions a workspace has, as a paged list, as a content search and as bare counts.
 * Stored sessions are combined with the ones now live in the bridge. The list carries an ETag
 * hashed from the state it depends on, so a client that polls gets an empty 304 until something
 * changes. Sizes from the query are parsed leniently and then clamped.
 */
import { createHash } from 'node:crypto';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import { sessionOrganization } from '../../sessions/sessionArrangement.ts';
import {
  listLiveSessions,
  listWorkspaceSessionsForResponse,
  type SessionListRequest,
} from '../../sessions/sessionCatalog.ts';
import { sessionFiles } from '../../sessions/sessionFiles.ts';
import { mergeLiveSessionSummary, toSummary } from '../../sessions/sessionSummaries.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import { type NamedWorkspaceCall, onNamedWorkspace } from './onNamedWorkspace.ts';

/** Which sessions a workspace has, live and stored. */
export function registerSessionCatalog(routes: ServeRoutes): void {
  onNamedWorkspace(routes, 'get', '/sessions', async call => {
    const { request, response, runtime, signal } = call;
    const wanted = parseListQuery(request.query);
    // The tag is made before the list is read. If something changes in between, the client holds
    // newer content under an older tag and simply fetches again; the other way round it would keep
    // an outdated list.
    const tag = await createListTag(call, wanted);
    response.set({ ETag: tag, 'Cache-Control': 'private, no-cache' });
    // Not `request.fresh`: with a tag of its own, `fetch` says "no-cache" as well.
    const isKnown = request.get('If-None-Match')?.split(/,\s*/).includes(tag);
    // `answering` checks `headersSent` before it sends JSON, so the response returned here isn't
    // serialised.
    if (isKnown) return response.status(304).end();
    return listWorkspaceSessionsForResponse(runtime, wanted, signal);
  });

  onNamedWorkspace(routes, 'get', '/sessions/search', async ({ request, runtime, signal }) => {
    const { q, maxResults } = request.query;
    // Blank text is refused, but the length is counted with surrounding spaces, and the query is
    // passed on untrimmed.
    if (typeof q !== 'string' || !q.trim() || q.length > MAX_QUERY_LENGTH) {
      throw new RequestError(
        `\`q\` is required, must be a non-empty string, and at most ${MAX_QUERY_LENGTH} characters`,
      );
    }
    const matches = await storedSessions(runtime).searchSessionContent(q, {
      maxResults: clamp(parseSessionPageSizeQuery(maxResults), MAX_SEARCH_RESULTS),
      signal,
    });
    const live = listLiveSessions(runtime, 'active');
    // A match that is also live gets its stored summary merged with the live one; the others keep
    // the stored one. The order of the matches stays.
    const sessions = matches.map(({ session, snippet }) => {
      const summary = toSummary(session);
      const running = live.get(session.sessionId);
      return { ...(running ? mergeLiveSessionSummary(summary, running) : summary), snippet };
    });
    return { sessions };
  });

  onNamedWorkspace(routes, 'get', '/session-info', async ({ request, runtime }) => {
    // `truncated` is taken out of the counts so that it appears in the answer only when it is set.
    const { truncated, ...counts } = await storedSessions(runtime).getSessionInfoCounts();
    return {
      ...counts,
      ...(request.query['includeLive'] !== 'false' && { live: runtime.bridge.sessionCount }),
      expensive: true,
      cost: 'disk_scan',
      ...(truncated && { truncated }),
    };
  });
}

/** The same as long as the answer is: clients ask every few seconds, and mostly nothing has happened. */
async function createListTag(
  { runtime, request }: NamedWorkspaceCall,
  { archiveState, view }: SessionListRequest,
): Promise<string> {
  // Without a `view` the second entry is just `undefined`, so the organization isn't read and
  // plays no part in the tag.
  const [{ version }, organization] = await Promise.all([
    sessionFiles(runtime).list(archiveState),
    view && sessionOrganization(runtime).readSnapshot(),
  ]);
  // Spread into arrays, because JSON turns a Map or Set into `{}` and a change in it would then
  // leave the tag as it was.
  const live = [...listLiveSessions(runtime, archiveState).values()];
  const arranged = organization ? [...organization.sessions] : [];
  // The URL includes the query, so another page or filter has another tag.
  const shown = JSON.stringify([request.url, version, live, arranged]);
  return `"${createHash('sha256').update(shown).digest('base64url')}"`;
}

function parseListQuery(query: ParsedBody): SessionListRequest {
  // An empty value such as `?group=` counts as not given. A repeated one arrives as an array and
  // is refused.
  const text = (name: string) => {
    const value = query[name];
    if (value === undefined || typeof value === 'string') return value || undefined;
    throw new RequestError(`\`${name}\` must be given once`);
  };
  const { archiveState = 'active', view } = query;
  if (archiveState !== 'active' && archiveState !== 'archived') {
    throw new RequestError(
      '`archiveState` must be "active" or "archived"',
      'invalid_archive_state',
    );
  }
  if (view !== undefined && view !== 'organized') {
    throw new RequestError('`view` must be "organized" when provided', 'invalid_view');
  }
  // With the limits below, a `size` of 5000 becomes 1000, 0 becomes 1, and a missing one becomes
  // 50.
  return {
    size: clamp(parseSessionPageSizeQuery(query['size']), MAX_PAGE_SIZE),
    cursor: text('cursor') ?? '',
    archiveState,
    view,
    group: text('group'),
    parentSessionId: text('parentSessionId'),
    sourceType: text('sourceType'),
    sourceId: text('sourceId'),
  };
}

/** As it was asked for, also when no page can have that size. */
export function parseSessionPageSizeQuery(given: unknown): number | undefined {
  const text = typeof given === 'string' ? given.trim() : '';
  // Text such as `1.5` or `12abc` isn't an error but counts as no size at all.
  if (!/^[+-]?\d+$/.test(text)) return undefined;
  const size = Number.parseInt(text, 10);
  // Some hundreds of digits overflow to infinity, which counts as not given.
  if (!Number.isFinite(size)) return undefined;
  if (Number.isSafeInteger(size)) return size;
  // A whole number too large to be exact goes to the nearer end of the range: twenty nines give
  // 1000, and the same with a minus gives 1.
  return text.startsWith('-') ? 1 : MAX_PAGE_SIZE;
}

/**
 * The default parameter replaces `undefined` before the limits apply, so a `max` below the default
 * still holds.
 */
function clamp(size = DEFAULT_PAGE_SIZE, max: number): number {
  return Math.min(Math.max(size, 1), max);
}

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 1_000;
const MAX_SEARCH_RESULTS = 50;
const MAX_QUERY_LENGTH = 1_000;
