/*
 * Creates a suggester of prompts for the session while the input is ready, the setting is on, no
 * screen reader is in use and safe mode is off. Its class comes through a dynamic import, and the
 * instance lives in a ref that the key handler reads. Focus reports go into a second ref, which
 * the instance asks through a callback, so neither causes a drawing.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useRef } from 'react';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import type { PromptSuggestions } from '../../conversation/promptSuggestions.ts';
import { useFocusContext } from '../../input/KeypressProvider.tsx';
import { useKeypress } from '../../input/useKeypress.ts';
import { useIsScreenReaderEnabled } from '../../renderer/elements.ts';

/** Loads nothing unless the user wants to have prompts proposed. */
export function usePromptSuggestions(
  session: InterfaceSession,
  isReady: boolean,
  isInputFree: () => boolean,
): void {
  const { config, settings } = session.starting;
  // It would be read out as if it were the user's own text.
  const isRead = useIsScreenReaderEnabled();
  // An unset setting counts as off.
  const isWanted = settings.merged.ui?.promptSuggestions === true;
  const isActive = isReady && isWanted && !isRead && !config.isSafeMode();
  const suggestions = useRef<PromptSuggestions>(undefined);
  useKeypress(key => suggestions.current?.noteKey(key), { isActive });
  const { subscribe, unsubscribe } = useFocusContext();
  // Focus is assumed until the first report arrives.
  const isFocused = useRef(true);
  useEffect(() => {
    const noteFocus = (hasIt: boolean) => void (isFocused.current = hasIt);
    subscribe(noteFocus);
    return () => unsubscribe(noteFocus);
  }, [subscribe, unsubscribe]);
  useEffect(() => {
    if (!isActive) return undefined;
    let isOver = false;
    const follow = async () => {
      const { PromptSuggestions } = await import('../../conversation/promptSuggestions.ts');
      // The effect may end while the import is pending. Without this check an instance would be
      // created after the cleanup, and nothing would dispose of it.
      if (isOver) return;
      const hasFocus = () => isFocused.current;
      suggestions.current = new PromptSuggestions(session, { isInputFree, hasFocus });
      await suggestions.current.cleanUp();
    };
    follow().catch(error => logger.warn('No prompts are proposed:', error));
    return () => {
      isOver = true;
      suggestions.current?.dispose();
      suggestions.current = undefined;
    };
  }, [isActive, session, isInputFree]);
}

const logger = createDebugLogger('SUGGESTIONS');
