import { useEffect, useReducer } from 'react';
import { getLoadedHighlighter, type Highlighter, loadHighlighter } from './codeHighlighting.ts';
import { reportLateDrawing, useIsUnmounted } from './lateDrawings.ts';

/** Code is drawn at once and gets its colours when they are there. `drawn` is new after each drawing. */
export function useMissingColors(drawn: unknown, isComplete: boolean, drawAgain: () => void): void {
  const isPrinted = useIsUnmounted();
  // biome-ignore lint/correctness/useExhaustiveDependencies: once more after each drawing, which has only so much time for colours.
  useEffect(() => {
    if (isComplete) return undefined;
    const isLoaded = getLoadedHighlighter() !== undefined;
    let isGone = false;
    let timer: NodeJS.Immediate | undefined;
    loadHighlighter().then(
      () => {
        if (!isGone) timer = setImmediate(drawAgain);
        else if (isPrinted.current && !isLoaded) reportLateDrawing();
      },
      // It stays without colours; the loader has logged why.
      () => {},
    );
    return () => {
      isGone = true;
      clearImmediate(timer);
    };
  }, [drawn, isComplete, drawAgain, isPrinted]);
}

/** For what draws code by itself: has it drawn once more as soon as there can be colours. */
export function useHighlighter(): Highlighter | undefined {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const highlighter = getLoadedHighlighter();
  useMissingColors(highlighter, highlighter !== undefined, drawAgain);
  return highlighter;
}
