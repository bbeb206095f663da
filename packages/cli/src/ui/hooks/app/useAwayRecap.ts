import { useEffect } from 'react';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import { useKeypress } from '../../input/useKeypress.ts';

/** After a long break the first key brings a few sentences about the work, and the next prompt ends them. */
export function useAwayRecap(session: InterfaceSession, isReady: boolean): void {
  useKeypress(
    () => {
      const away = Date.now() - lastKeyAt;
      lastKeyAt = Date.now();
      if (!isReady || away < AWAY_MS) return;
      running?.abort();
      const controller = new AbortController();
      running = controller;
      void import('../../conversation/awayRecap.ts').then(({ addAwayRecap }) =>
        addAwayRecap(session, controller.signal),
      );
    },
    { isActive: true },
  );
  useEffect(
    () =>
      session.turns.screen.state.subscribe(() => {
        if (session.turns.screen.state.get().streamingState !== 'idle') running?.abort();
      }),
    [session],
  );
}

let lastKeyAt = Date.now();
let running: AbortController | undefined;

const AWAY_MS = 5 * 60_000;
