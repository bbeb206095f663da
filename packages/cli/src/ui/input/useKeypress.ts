import { useInsertionEffect, useLayoutEffect, useRef } from 'react';
import { TAKEN } from './eventChannel.ts';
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

/**
 * Asks for each key before the components inside of this one hear it. They don't hear those for which the
 * answer is true.
 */
export function useKeyFilter(
  takesKey: (key: KeypressEvent) => boolean,
  { isActive }: { isActive: boolean },
): void {
  const { subscribe, unsubscribe } = useKeypressContext();
  const latest = useRef(takesKey);

  useLayoutEffect(() => {
    latest.current = takesKey;
  });

  // Keys go round in the order of subscription, and the components inside run their layout effects first.
  useInsertionEffect(() => {
    if (!isActive) return undefined;
    const filter = (key: KeypressEvent) => (latest.current(key) ? TAKEN : undefined);
    subscribe(filter);
    return () => unsubscribe(filter);
  }, [isActive, subscribe, unsubscribe]);
}

/**
 * Keeps the keys for what takes the place of this component. `takesKey` is asked first, and what it takes
 * is for nobody else; it also ends the wait, so that nothing is kept any more.
 */
export function useKeysForLater(takesKey: (key: KeypressEvent) => boolean): void {
  const { subscribe, unsubscribe, broadcast } = useKeypressContext();
  const latest = useRef(takesKey);

  useLayoutEffect(() => {
    latest.current = takesKey;
  });

  useLayoutEffect(() => {
    let kept: KeypressEvent[] = [];
    let isOver = false;
    const keep = (key: KeypressEvent) => {
      if (!isOver && latest.current(key)) kept = [];
      // Those with Ctrl or Alt work everywhere, and have done so by now.
      else if (!key.ctrl && !key.meta) {
        kept.push(key);
        // The newcomer is there already, and must not hear this key before the others.
        if (isOver) return TAKEN;
      }
      return undefined;
    };
    subscribe(keep);
    return () => {
      isOver = true;
      // The newcomer subscribes with the same drawing.
      setImmediate(() => {
        unsubscribe(keep);
        for (const key of kept) broadcast({ ...key });
      });
    };
  }, [subscribe, unsubscribe, broadcast]);
}
