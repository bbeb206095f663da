import { useCallback, useLayoutEffect, useRef } from 'react';

/** Lets several relative steps between two drawings add up, instead of each beginning at the same place. */
export function useBatchedScroll(scrollTop: number): {
  getScrollTop: () => number;
  setPendingScrollTop: (scrollTop: number) => void;
} {
  const drawn = useRef(scrollTop);
  const pending = useRef<number>(undefined);
  useLayoutEffect(() => {
    drawn.current = scrollTop;
    pending.current = undefined;
  });
  const getScrollTop = useCallback(() => pending.current ?? drawn.current, []);
  const setPendingScrollTop = useCallback((next: number) => {
    pending.current = next;
  }, []);
  return { getScrollTop, setPendingScrollTop };
}
