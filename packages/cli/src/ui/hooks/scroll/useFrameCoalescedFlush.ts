import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';

/** How long one drawing of a scrolled list lasts at least. */
export const SCROLL_FRAME_MS = 16;

/** However often `schedule` is called within a frame, the newest `flush` runs once at its end. */
export function useFrameCoalescedFlush(
  flush: () => void,
  frameMs = SCROLL_FRAME_MS,
): { schedule: () => void; cancel: () => void } {
  const latest = useRef(flush);
  useLayoutEffect(() => {
    latest.current = flush;
  });
  const timer = useRef<NodeJS.Timeout>(undefined);
  const cancel = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = undefined;
  }, []);
  const schedule = useCallback(() => {
    timer.current ??= setTimeout(() => {
      timer.current = undefined;
      latest.current();
    }, frameMs);
  }, [frameMs]);
  useEffect(() => cancel, [cancel]);
  return { schedule, cancel };
}
