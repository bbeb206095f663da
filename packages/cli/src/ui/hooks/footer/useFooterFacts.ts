/*
 * Mirrors the facts followed for a session in React state. The effect copies the current value at
 * once and then at each notification; its cleanup unsubscribes before it stops the following, and
 * the last facts stay in state.
 */
import { useEffect, useState } from 'react';
import { type FooterFacts, followFooterFacts, NO_FACTS } from '../../conversation/footerFacts.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';

/** Nothing of it is read before the session has its services. */
export function useFooterFacts(session: InterfaceSession, isReady: boolean): FooterFacts {
  const [facts, setFacts] = useState(NO_FACTS);
  useEffect(() => {
    if (!isReady) return undefined;
    const { state, stop } = followFooterFacts(session);
    setFacts(state.get());
    const unsubscribe = state.subscribe(() => setFacts(state.get()));
    return () => {
      unsubscribe();
      stop();
    };
  }, [session, isReady]);
  return facts;
}
