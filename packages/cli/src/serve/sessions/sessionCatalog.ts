/*
 * Builds one page of a workspace's session list out of two sources: the transcripts on disk and
 * the sessions that the bridge holds live. The cursor is decoded first, then the transcript list
 * and, for the organized view, the user's arrangement are read. A generator yields candidates in
 * list order, and the page loop opens, filters and completes them until the page is full. Cursor,
 * generator and next cursor share the order of compareSessionPlaces and one readAt, so a session
 * that becomes active between two pages can still be found at its old place.
 */
import type { SessionSummary as LiveSummary } from '@tarn-code/acp-bridge/bridge/sessions/sessionSummary';
import type { StoredTranscript } from '@tarn-code/core/sessions/store/sessionList';
import type { SessionOrganization } from '@tarn-code/core/sessions/store/sessionOrganization';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { sessionOrganization } from './sessionArrangement.ts';
import {
  compareSessionPlaces,
  encodeMetadataSessionCursor,
  encodeOrganizedCursor,
  nextEmittedSessionIds,
  parseMetadataSessionCursor,
  parseOrganizedCursor,
  type SessionCursor,
  type SessionListFilter,
  type SessionPlace,
} from './sessionCursors.ts';
import { type SessionFiles, sessionFiles, type TranscriptList } from './sessionFiles.ts';
import {
  addSidecars,
  liveOnlySummary,
  mergeLiveSessionSummary,
  type SessionSummary,
  toSummary,
} from './sessionSummaries.ts';
import { storedSessions } from './storedSessions.ts';

export interface SessionListRequest extends SessionListFilter {
  size: number;
  /**
   * Empty for the first page, otherwise the nextCursor of the page before. It has to come with the
   * same filters, or parsing throws.
   */
  cursor: string;
  /** "organized" puts pinned sessions first and tells how the user has arranged them. */
  view?: 'organized' | undefined;
}

export interface SessionListPage {
  sessions: Array<SessionSummary & Partial<OrganizationView>>;
  /**
   * Set only when one more wanted session was found beyond this page.
   */
  nextCursor?: string;
}

type OrganizationView = Omit<SessionOrganization, 'updatedAt'>;

/** Live and stored sessions of a workspace in one list. Only the transcripts of the page are opened. */
export async function listWorkspaceSessionsForResponse(
  runtime: WorkspaceRuntime,
  request: SessionListRequest,
  signal: AbortSignal,
): Promise<SessionListPage> {
  const { size, archiveState } = request;
  const isOrganized = request.view === 'organized';
  // The plain list ignores the group: its cursor doesn't carry one, and the arrangement isn't read
  // for it.
  const group = isOrganized ? request.group : undefined;
  const cursor = isOrganized
    ? parseOrganizedCursor(request.cursor, request)
    : parseMetadataSessionCursor(request.cursor, request);
  const files = sessionFiles(runtime);
  const store = storedSessions(runtime);
  const [list, organization] = await Promise.all([
    files.list(archiveState),
    isOrganized ? sessionOrganization(runtime).readSnapshot() : undefined,
  ]);
  const arranged = organization?.sessions ?? new Map<string, SessionOrganization>();
  const live = listLiveSessions(runtime, archiveState);
  const places = placeSessions({ list, live, files, cursor, arranged });

  const rows: Array<{ place: SessionPlace; summary: SessionListPage['sessions'][number] }> = [];
  let hasMore = false;
  for (const { candidate, place } of places) {
    signal.throwIfAborted();
    // Checked first because it needs no transcript; the other filters need the summary.
    if (!isInGroup(arranged.get(place.sessionId), group)) continue;
    const summary = await summarize(files, candidate);
    if (!summary || !isWanted(summary, request)) continue;
    // The loop goes one wanted session too far. With size 20, the 21st sets hasMore and ends the
    // loop before its sidecars are read.
    hasMore = rows.length >= size;
    if (hasMore) break;
    const complete = await addSidecars(store, summary, archiveState);
    const view = isOrganized && describeOrganization(arranged.get(place.sessionId));
    rows.push({ place, summary: { ...complete, ...view } });
  }
  signal.throwIfAborted();
  const last = rows.at(-1)?.place;
  const sessions = rows.map(({ summary }) => summary);
  if (!hasMore || !last) return { sessions };

  // The time of the first page's list is handed on from cursor to cursor. A newer one would hide
  // the moves made in between, and sessions that went up would be missing from the later pages.
  const readAt = cursor?.readAt ?? list.readAt;
  // A live session can be shown above the place of its transcript. Shown at 500 with a transcript
  // of 300, it would come again after a last row of 400 once it is no longer live, so its id
  // travels in the cursor.
  const emitted = nextEmittedSessionIds({
    carried: cursor?.emitted ?? [],
    shown: sessions.flatMap(({ sessionId }) => (live.has(sessionId) ? [sessionId] : [])),
    getStoredTime: sessionId => {
      const file = list.byId.get(sessionId);
      return file && files.timeInList(file, readAt);
    },
    reenters: (sessionId, activityTime) =>
      compareSessionPlaces(last, {
        sessionId,
        activityTime,
        isPinned: arranged.get(sessionId)?.isPinned ?? false,
      }) < 0,
  });
  const encode = isOrganized ? encodeOrganizedCursor : encodeMetadataSessionCursor;
  return { sessions, nextCursor: encode({ last, emitted, readAt }, request) };
}

/** Archived sessions are never live. */
export function listLiveSessions(
  { bridge, workspaceCwd }: WorkspaceRuntime,
  archiveState: SessionListFilter['archiveState'],
): Map<string, LiveSummary> {
  const live = archiveState === 'active' ? bridge.listWorkspaceSessions(workspaceCwd) : [];
  return new Map(live.map(summary => [summary.sessionId, summary]));
}

/** A session of which there is a transcript, a live session, or both. */
interface Candidate {
  sessionId: string;
  file?: StoredTranscript | undefined;
  live?: LiveSummary | undefined;
}

/**
 * The place can be older than the candidate's latest activity, when the session has moved up
 * during the reading.
 */
interface PlacedSession {
  candidate: Candidate;
  place: SessionPlace;
}

interface ListState {
  list: TranscriptList;
  live: ReadonlyMap<string, LiveSummary>;
  files: SessionFiles;
  cursor: SessionCursor | undefined;
  arranged: ReadonlyMap<string, SessionOrganization>;
}

/**
 * All behind the cursor, in their order. Only the few whose place isn't that of their transcript have to
 * be sorted.
 */
function* placeSessions(state: ListState): Generator<PlacedSession> {
  const { list, live, files, cursor, arranged } = state;
  const emitted = new Set(cursor?.emitted);
  // Pinned sessions come before all others whatever their time, so the order of the transcripts
  // doesn't fit them.
  const pinned = [...arranged].flatMap(([id, { isPinned }]) => (isPinned ? [id] : []));
  const moved = cursor ? files.listMovedSince(cursor.readAt) : [];
  const special = new Set([...live.keys(), ...pinned, ...moved]);
  const sorted = [...special]
    .filter(sessionId => !emitted.has(sessionId))
    .flatMap(sessionId => placeSpecial(state, sessionId) ?? [])
    .sort((a, b) => compareSessionPlaces(a.place, b.place));
  // Merges two sorted sequences: the transcripts as listed, and the special sessions. This relies
  // on list.files having the order of compareSessionPlaces for unpinned sessions. Special ids are
  // skipped among the files, or they would come twice.
  let next = 0;
  for (const file of list.files) {
    const { sessionId, mtime: activityTime } = file;
    if (special.has(sessionId) || emitted.has(sessionId)) continue;
    const place = { isPinned: false, activityTime, sessionId };
    // Drops the cursor's own row and what stands before it. After a last row of 400, a file of 500
    // is skipped and one of 300 goes on.
    if (cursor && compareSessionPlaces(cursor.last, place) >= 0) continue;
    for (
      let it = sorted[next];
      it && compareSessionPlaces(it.place, place) < 0;
      it = sorted[next]
    ) {
      yield it;
      next++;
    }
    yield { candidate: { sessionId, file }, place };
  }
  yield* sorted.slice(next);
}

/**
 * A session that was active since the reading began has gone up to where the client has been. It comes at
 * its old place, unless that has been read as well.
 */
function placeSpecial(
  { list, live, files, cursor, arranged }: ListState,
  sessionId: string,
): PlacedSession | undefined {
  const candidate = { sessionId, file: list.byId.get(sessionId), live: live.get(sessionId) };
  // An arrangement or a move can name a session that isn't in this list, for example one of the
  // other archive state.
  if (!candidate.file && !candidate.live) return undefined;
  const isPinned = arranged.get(sessionId)?.isPinned ?? false;
  const at = (activityTime: number) => ({ isPinned, activityTime, sessionId });
  const now = at(getActivityTime(candidate));
  if (!cursor || compareSessionPlaces(cursor.last, now) < 0) return { candidate, place: now };
  // With a last row of 400, a session that stood at 300 and was then written to at 900 is now
  // ahead of the cursor. Its old place, 300, is still to come, so it is placed there. A session
  // without a transcript has no old place and is left out.
  const before = candidate.file && at(files.timeInList(candidate.file, cursor.readAt));
  const isAhead = before && compareSessionPlaces(cursor.last, before) < 0;
  return isAhead ? { candidate, place: before } : undefined;
}

function getActivityTime({ file, live }: Candidate): number {
  // The creation time counts only for a session that has neither a transcript nor an update time.
  // An unreadable date becomes 0, since NaN would spoil the sorting.
  const liveTime = Date.parse(live?.updatedAt ?? (file ? '' : (live?.createdAt ?? '')));
  return Math.max(file?.mtime ?? 0, Number.isNaN(liveTime) ? 0 : liveTime);
}

function isInGroup(arranged: SessionOrganization | undefined, group = 'all'): boolean {
  if (group === 'all') return true;
  // The group "none" selects the sessions that have no group.
  return (arranged?.groupId ?? 'none') === group;
}

function describeOrganization(arranged: SessionOrganization | undefined): OrganizationView {
  // Sessions that were never arranged get the same fields with neutral values; only pinnedAt may
  // be absent.
  const { groupId = null, color = null, isPinned = false, pinnedAt } = arranged ?? {};
  return { groupId, color, isPinned, ...(pinnedAt !== undefined && { pinnedAt }) };
}

async function summarize(
  files: SessionFiles,
  { file, live }: Candidate,
): Promise<SessionSummary | undefined> {
  // A transcript that can't be described leaves the live summary, if there is one. With neither,
  // the result is undefined and the page loop passes over the session.
  const item = file && (await files.describe(file));
  if (item) return live ? mergeLiveSessionSummary(toSummary(item), live) : toSummary(item);
  return live && liveOnlySummary(live);
}

/** Sessions from before their sources were noted count as the user's own. */
function isWanted(summary: SessionSummary, filter: SessionListFilter): boolean {
  const { parentSessionId, sourceType, sourceId } = filter;
  return (
    (parentSessionId === undefined || parentSessionId === summary.parentSessionId) &&
    (sourceType === undefined || sourceType === (summary.sourceType ?? 'default')) &&
    (sourceId === undefined || sourceId === summary.sourceId)
  );
}
