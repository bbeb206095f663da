/**
 * What the first frame does without. It would wait a good part of its time for the code behind these,
 * which is loaded right after it instead.
 */
import { useEffect, useState } from 'react';
import type { InterfaceScreen } from './renderer/holdTerminal.tsx';

export type LateViews = typeof import('./lateViewModules.ts').lateViews &
  Partial<typeof import('./components/history/ScrollingHistory.tsx')>;

/** Those for a screen of its own are only loaded with one. */
export function useLateViews({
  buffer,
  views: ownViews,
}: Pick<InterfaceScreen, 'buffer' | 'views'>): LateViews | undefined {
  const [views, setViews] = useState<LateViews>();
  const hasBuffer = buffer !== undefined;
  useEffect(() => {
    void Promise.all([
      import('./lateViewModules.ts'),
      hasBuffer ? import('./components/history/ScrollingHistory.tsx') : {},
    ]).then(([{ lateViews }, scrolling]) => setViews({ ...lateViews, ...scrolling, ...ownViews }));
  }, [hasBuffer, ownViews]);
  return views;
}
