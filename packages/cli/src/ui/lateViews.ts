/**
 * What the first frame does without. It would wait a good part of its time for the code behind these,
 * which is loaded right after it instead.
 */
import { useEffect, useState } from 'react';

export type LateViews = typeof import('./lateViewModules.ts').lateViews;

export function useLateViews(): LateViews | undefined {
  const [views, setViews] = useState<LateViews>();
  useEffect(() => {
    void import('./lateViewModules.ts').then(({ lateViews }) => setViews(lateViews));
  }, []);
  return views;
}
