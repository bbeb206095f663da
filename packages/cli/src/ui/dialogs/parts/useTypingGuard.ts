import { useCallback, useEffect, useRef, useState } from 'react';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeyFilter } from '../../input/useKeypress.ts';

interface TypingGuardOptions {
  isActive: boolean;
  /** Whether the box has a place for text of its own. */
  takesText: boolean;
  /** Gets the keys that were meant for the prompt. */
  onPromptKey: (key: KeypressEvent) => void;
}

export interface TypingGuard {
  takesKeys: boolean;
  /** Several keys may arrive before the next drawing; this already counts the earlier ones. */
  isOpen: () => boolean;
}

/**
 * Whoever is typing a prompt while a question appears, or stands there, does not mean to answer it.
 * His keys go on to the prompt, and the question takes none before the keyboard rests. A single letter
 * is no text yet: many answer "y" and Enter. What he has begun in front of the question is finished by
 * Enter, however long he thinks before it, or left with an arrow or Escape.
 */
export function useTypingGuard(options: TypingGuardOptions): TypingGuard {
  const { isActive, takesText, onPromptKey } = options;
  const [takesKeys, setTakesKeys] = useState(false);
  const isOpen = useRef(false);
  const isTyping = useRef(false);
  /** Whether the prompt holds text that was begun while the question could be answered. */
  const isUnsent = useRef(false);
  const firstLetter = useRef<KeypressEvent>(undefined);
  const timer = useRef<NodeJS.Timeout>(undefined);
  const awaitRest = useCallback((ms: number) => {
    const change = (value: boolean) => {
      isOpen.current = value;
      setTakesKeys(value);
    };
    change(false);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      isTyping.current = false;
      change(true);
    }, ms);
  }, []);
  useEffect(() => {
    awaitRest(KEY_REST_MS);
    return () => clearTimeout(timer.current);
  }, [awaitRest]);

  useKeyFilter(
    key => {
      const isText = key.paste || (!key.ctrl && !key.meta && PRINTABLE.test(key.sequence));
      if (isOpen.current && takesText) return false;
      const isAnswering = !isTyping.current && !isUnsent.current;
      if (isAnswering && (!isText || isChoice(key))) {
        firstLetter.current = undefined;
        return false;
      }
      if (!isText && key.name !== 'return' && key.name !== 'backspace') {
        if (isOpen.current) isUnsent.current = false;
        return false;
      }
      if (isAnswering && !key.paste && !firstLetter.current) {
        firstLetter.current = key;
        return false;
      }
      if (firstLetter.current) onPromptKey(firstLetter.current);
      firstLetter.current = undefined;
      isTyping.current = true;
      isUnsent.current = key.name !== 'return' && (isUnsent.current || isOpen.current);
      onPromptKey(key);
      awaitRest(isText ? TEXT_REST_MS : KEY_REST_MS);
      return true;
    },
    { isActive },
  );
  return { takesKeys, isOpen: () => isOpen.current };
}

const KEY_REST_MS = 300;
/** Between two words, and before the Enter that sends them. */
const TEXT_REST_MS = 1_000;
const PRINTABLE = /^[^\x00-\x1f\x7f-\x9f]+$/;

function isChoice({ paste, sequence }: KeypressEvent): boolean {
  return !paste && /^\d$/.test(sequence);
}
