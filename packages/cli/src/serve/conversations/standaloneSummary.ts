import type { SessionSummary } from '@tarn-code/acp-bridge/bridge/sessions/sessionSummary';
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import { isReservedLiveSessionSource } from '../live/liveSessionSource.ts';

/** As it stands in the list of conversations. */
export interface StandaloneSummary extends Partial<Omit<SessionSummary, 'sessionId'>> {
  sessionId: string;
  workspaceCwd: string;
  sourceType: 'standalone';
  context: { kind: 'standalone' };
  isArchived: boolean;
  titleSource?: string;
}

export const STANDALONE = { sourceType: 'standalone', context: { kind: 'standalone' } } as const;

/**
 * A copy that the user has made of one is one, too, and so is a spoken call. All others belong to the
 * session that has started them.
 */
export function isConversation({
  sourceType,
  sourceId,
}: Pick<SessionListItem, 'sourceType' | 'sourceId'>): boolean {
  return (
    sourceType === 'branch' ||
    isReservedLiveSessionSource({ sourceType }) ||
    (sourceType === STANDALONE.sourceType && !sourceId)
  );
}

export function toStandaloneSummary(
  item: SessionListItem,
  workspaceCwd: string,
): StandaloneSummary {
  const { customTitle, prompt, titleSource, startTime, mtime, parentSessionId, isArchived } = item;
  const displayName = customTitle || prompt;
  return {
    sessionId: item.sessionId.toLowerCase(),
    workspaceCwd,
    createdAt: startTime,
    updatedAt: new Date(mtime).toISOString(),
    ...(displayName && { displayName }),
    ...(customTitle && titleSource && { titleSource }),
    ...STANDALONE,
    ...(parentSessionId !== undefined && { parentSessionId }),
    clientCount: 0,
    hasActivePrompt: false,
    isArchived,
  };
}

/** What a live session says of itself is newer. Its pull requests replace stored ones of the same number. */
export function mergeLiveStandaloneSummary(
  stored: StandaloneSummary,
  { workspaceCwd: _cwd, sourceId: _source, createdAt: _created, ...live }: SessionSummary,
): StandaloneSummary {
  const times = [stored.updatedAt, live.updatedAt].filter(time => time !== undefined).sort();
  const livePrs = live.prs ?? [];
  const numbers = new Set(livePrs.map(({ number }) => number));
  const prs = [...(stored.prs ?? []).filter(({ number }) => !numbers.has(number)), ...livePrs];
  const updatedAt = times.at(-1);
  return {
    ...stored,
    ...live,
    sessionId: stored.sessionId,
    ...(updatedAt !== undefined && { updatedAt }),
    ...STANDALONE,
    ...(prs.length > 0 && { prs }),
    isArchived: false,
  };
}
