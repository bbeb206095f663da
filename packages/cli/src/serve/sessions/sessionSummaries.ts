/** A session as lists show it: what its transcript says, what is known of the live one, and both in one. */
import type { SessionSummary as LiveSummary } from '@tarn-code/acp-bridge/bridge/sessions/sessionSummary';
import {
  canonicalSessionPrUrl,
  SESSION_PR_LIST_LIMIT,
  type SessionPrInfo,
  sidecarToPrInfos,
} from '@tarn-code/core/git/platforms/pullRequestKeys';
import { readSessionPrs } from '@tarn-code/core/git/platforms/sessionPullRequests';
import { readWorktreeSession } from '@tarn-code/core/sessions/sidecars/worktreeSession';
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import type { ArchiveState } from '@tarn-code/core/sessions/store/sessionPaths';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';

export interface SessionSummary extends Partial<LiveSummary> {
  sessionId: string;
  workspaceCwd: string;
  createdAt: string;
  clientCount: number;
  hasActivePrompt: boolean;
  isArchived: boolean;
  titleSource?: string;
}

export function toSummary(item: SessionListItem): SessionSummary {
  const { sessionId, cwd, startTime, mtime, customTitle, prompt, titleSource } = item;
  const { parentSessionId, sourceType, sourceId, isArchived } = item;
  return {
    sessionId,
    workspaceCwd: cwd,
    createdAt: startTime,
    updatedAt: new Date(mtime).toISOString(),
    displayName: customTitle || prompt,
    ...(customTitle && titleSource && { titleSource }),
    ...(parentSessionId && { parentSessionId }),
    ...(sourceType && { sourceType }),
    ...(sourceId !== undefined && { sourceId }),
    clientCount: 0,
    hasActivePrompt: false,
    isArchived,
  };
}

/** From whom a session comes is in its transcript; the rest is newer where the session lives. */
export function mergeLiveSessionSummary(
  persisted: SessionSummary,
  live: LiveSummary,
): SessionSummary {
  const { createdAt } = persisted;
  const displayName = live.displayName ?? persisted.displayName;
  const updatedAt = laterActivityTimestamp(live.updatedAt, persisted.updatedAt);
  const parentSessionId = persisted.parentSessionId ?? live.parentSessionId;
  const sourceType = persisted.sourceType ?? live.sourceType;
  const { sourceId } = persisted.sourceType === undefined ? live : persisted;
  const { sourceId: _persistedId, ...others } = persisted;
  const { sourceId: _liveId, ...liveOthers } = live;
  return {
    ...others,
    ...liveOthers,
    createdAt,
    ...(displayName !== undefined && { displayName }),
    ...(updatedAt !== undefined && { updatedAt }),
    ...(parentSessionId !== undefined && { parentSessionId }),
    ...(sourceType !== undefined && { sourceType }),
    ...(sourceId !== undefined && { sourceId }),
    isArchived: false,
  };
}

/** A session that has no transcript yet. */
export function liveOnlySummary(live: LiveSummary): SessionSummary {
  return { ...live, isArchived: false };
}

export function laterActivityTimestamp(
  live: string | undefined,
  persisted: string | undefined,
): string | undefined {
  const [liveTime, persistedTime] = [live, persisted].map(text => Date.parse(text ?? ''));
  if (Number.isNaN(liveTime)) return Number.isNaN(persistedTime) ? (live ?? persisted) : persisted;
  return Number(persistedTime) > Number(liveTime) ? persisted : live;
}

/** By number. Where the two name different addresses, the one on the disk counts. */
export function mergeSummaryPrs(
  persisted: readonly SessionPrInfo[] = [],
  live: readonly SessionPrInfo[] = [],
): SessionPrInfo[] {
  const liveByNumber = new Map(live.map(entry => [entry.number, entry]));
  const known = new Set(persisted.map(({ number }) => number));
  const taken = new Set<number>();
  const merged: SessionPrInfo[] = [];
  for (const entry of persisted) {
    const { number, state, issues } = entry;
    const liveEntry = liveByNumber.get(number);
    if (!liveEntry) {
      merged.push(entry);
      continue;
    }
    const isSame = isSamePr(entry, liveEntry);
    const hasTwin = persisted.some(
      other => other !== entry && other.number === number && isSamePr(other, liveEntry),
    );
    if ((!isSame && hasTwin) || taken.has(number)) continue;
    taken.add(number);
    merged.push(
      isSame ? { ...liveEntry, ...(state && { state }), ...(issues && { issues }) } : entry,
    );
  }
  if (persisted.length < SESSION_PR_LIST_LIMIT) {
    merged.push(...live.filter(({ number }) => !known.has(number)));
  }
  return merged.slice(-SESSION_PR_LIST_LIMIT);
}

function isSamePr(one: SessionPrInfo, other: SessionPrInfo): boolean {
  return canonicalSessionPrUrl(one.url) === canonicalSessionPrUrl(other.url);
}

/** Adds what lies in files beside the transcript. One that can't be read leaves the session as it is. */
export async function addSidecars(
  store: SessionService,
  summary: SessionSummary,
  state: ArchiveState,
): Promise<SessionSummary> {
  const { sessionId } = summary;
  const [stored, pullRequests] = await Promise.all([
    readWorktreeSession(store.getWorktreeSessionPath(sessionId, state)).catch(() => null),
    readSessionPrs(store.getPrSessionPath(sessionId, state)).catch(() => null),
  ]);
  const worktree =
    summary.worktree ??
    (stored && { slug: stored.slug, path: stored.worktreePath, branch: stored.worktreeBranch });
  const prs = pullRequests
    ? mergeSummaryPrs(sidecarToPrInfos(pullRequests), summary.prs)
    : summary.prs;
  return { ...summary, ...(worktree && { worktree }), ...(prs && { prs }) };
}
