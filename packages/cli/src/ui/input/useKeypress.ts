import { useLayoutEffect, useRef } from 'react';
import { useKeypressContext } from './KeypressProvider.tsx';
import type { KeypressEvent, KeypressHandler } from './keypressEvent.ts';

/** Calls the component's newest `onKeypress` for each key and paste while it is active. */
export function useKeypress(
  onKeypress: KeypressHandler,
  { isActive }: { isActive: boolean },
): void {
  const { subscribe, unsubscribe } = useKeypressContext();
  const latest = useRef(onKeypress);

  useLayoutEffect(() => {
    latest.current = onKeypress;
  });

  useLayoutEffect(() => {
    if (!isActive) return undefined;
    const forward = (key: KeypressEvent) => latest.current(key);
    subscribe(forward);
    return () => unsubscribe(forward);
  }, [isActive, subscribe, unsubscribe]);
}
