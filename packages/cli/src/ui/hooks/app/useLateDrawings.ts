import { useEffect, useState } from 'react';
import { loadHighlighter } from '../../markdown/codeHighlighting.ts';
import { onLateDrawing } from '../../markdown/lateDrawings.ts';

/** Prints the screen anew when colours or pictures came after their entry, but not below an answer. */
export function useLateDrawings(isIdle: boolean, redraw: () => void): void {
  const [isLate, setIsLate] = useState(false);
  useEffect(() => onLateDrawing(() => setIsLate(true)), []);
  useEffect(() => {
    if (!isLate || !isIdle) return;
    setIsLate(false);
    redraw();
  }, [isLate, isIdle, redraw]);

  // Most answers hold code, and while the model thinks there is time. One that comes sooner mostly has none:
  // its first code loads the colours itself.
  useEffect(() => {
    if (isIdle) return undefined;
    // Without its colours the code is only plain.
    const timer = setTimeout(() => loadHighlighter().catch(() => {}), THINKING_MS);
    return () => clearTimeout(timer);
  }, [isIdle]);
}

const THINKING_MS = 700;
