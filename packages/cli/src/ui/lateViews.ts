/**
 * What the first frame does without. It would wait a good part of its time for the code behind these,
 * which is loaded right after it instead.
 */
import { useEffect, useState } from 'react';

export type LateViews = typeof import('./lateViewModules.ts').lateViews &
  Partial<typeof import('./components/history/ScrollingHistory.tsx')>;

/** Those for a screen of its own are only loaded with one. */
export function useLateViews(hasOwnScreen: boolean): LateViews | undefined {
  const [views, setViews] = useState<LateViews>();
  useEffect(() => {
    void Promise.all([
      import('./lateViewModules.ts'),
      hasOwnScreen ? import('./components/history/ScrollingHistory.tsx') : {},
    ]).then(([{ lateViews }, scrolling]) => setViews({ ...lateViews, ...scrolling }));
  }, [hasOwnScreen]);
  return views;
}
