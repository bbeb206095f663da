import { useCallback, useLayoutEffect, useRef } from 'react';

/**
 * Lets several relative steps between two movements of a list add up, instead of each beginning at the
 * same place. Other drawings may come in between, so the list says itself when it has moved.
 */
export function useBatchedScroll(getDrawnScrollTop: () => number): {
  getScrollTop: () => number;
  /** Nothing once the list has moved there. */
  setPendingScrollTop: (scrollTop: number | undefined) => void;
} {
  const latest = useRef(getDrawnScrollTop);
  useLayoutEffect(() => {
    latest.current = getDrawnScrollTop;
  });
  const pending = useRef<number>(undefined);
  const getScrollTop = useCallback(() => pending.current ?? latest.current(), []);
  const setPendingScrollTop = useCallback((next: number | undefined) => {
    pending.current = next;
  }, []);
  return { getScrollTop, setPendingScrollTop };
}
