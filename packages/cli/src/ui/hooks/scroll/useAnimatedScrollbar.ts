/*
 * Each flash shows the bar and restarts one shared timer, so it hides only after `idleHideMs`
 * without another flash.
 */
import { useCallback, useEffect, useRef, useState } from 'react';

/** Shows the scrollbar while the user scrolls, and a moment longer. */
export function useAnimatedScrollbar({ idleHideMs = 1500 }: { idleHideMs?: number } = {}): {
  isVisible: boolean;
  flashScrollbar: () => void;
} {
  const [isVisible, setIsVisible] = useState(false);
  const timer = useRef<NodeJS.Timeout>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const flashScrollbar = useCallback(() => {
    clearTimeout(timer.current);
    setIsVisible(true);
    // With zero no timer starts, and the bar stays visible after a flash.
    if (idleHideMs > 0) timer.current = setTimeout(() => setIsVisible(false), idleHideMs);
  }, [idleHideMs]);
  return { isVisible, flashScrollbar };
}
