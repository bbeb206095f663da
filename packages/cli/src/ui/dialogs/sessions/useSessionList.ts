import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { SessionEntry, SessionSource } from './sessionSource.ts';

interface SessionList {
  sessions: readonly SessionEntry[];
  hasMore: boolean;
  nextCursor?: number;
}

interface LoadedSessions extends SessionList {
  isLoading: boolean;
  error?: string;
  loadMore: () => void;
}

const PAGE_SIZE = 20;
/** Each page costs a look at all files, so a search through thousands of sessions takes larger ones. */
const MAX_PAGE_SIZE = 500;
/** Who opens the list again soon finds it as it was, at once. */
const KEPT_MS = 30_000;
const keptLists = new WeakMap<SessionSource, { list: SessionList; time: number }>();

/** The sessions of the project, page by page. */
export function useSessionList(
  source: SessionSource,
  initialSessions: readonly SessionEntry[] | undefined,
): LoadedSessions {
  const [list, setList] = useState<SessionList>(() => {
    const kept = keptLists.get(source);
    if (initialSessions) return { sessions: initialSessions, hasMore: false };
    return kept && Date.now() - kept.time < KEPT_MS ? kept.list : { sessions: [], hasMore: true };
  });
  const [error, setError] = useState<string>();
  const [isLoading, setIsLoading] = useState(false);
  const isBusy = useRef(false);
  const isGone = useRef(false);

  useEffect(() => {
    isGone.current = false;
    return () => {
      isGone.current = true;
    };
  }, []);

  const loadMore = useCallback(() => {
    if (isBusy.current || !list.hasMore || error !== undefined) return;
    isBusy.current = true;
    setIsLoading(true);
    const { nextCursor: cursor } = list;
    const size = Math.min(MAX_PAGE_SIZE, Math.max(PAGE_SIZE, list.sessions.length));
    source
      .listSessions({ size, ...(cursor !== undefined && { cursor }) })
      .then(({ items, hasMore, nextCursor }) => {
        const next: SessionList = {
          sessions: [...list.sessions, ...items],
          // Without a place to go on from, the same page would come again and again.
          hasMore: hasMore && nextCursor !== undefined,
          ...(nextCursor !== undefined && { nextCursor }),
        };
        keptLists.set(source, { list: next, time: Date.now() });
        if (!isGone.current) setList(next);
      })
      .catch((failure: unknown) => {
        if (!isGone.current) setError(getErrorMessage(failure));
      })
      .finally(() => {
        isBusy.current = false;
        if (!isGone.current) setIsLoading(false);
      });
  }, [source, list, error]);

  return { ...list, isLoading, loadMore, ...(error !== undefined && { error }) };
}
