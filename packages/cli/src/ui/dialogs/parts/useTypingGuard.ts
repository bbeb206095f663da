import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { useCallback, useEffect, useRef, useState } from 'react';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeyFilter } from '../../input/useKeypress.ts';

interface TypingGuardOptions {
  isActive: boolean;
  /** Whether the box has a place for text of its own. */
  takesText: boolean;
  /** Gets the keys that were meant for the prompt, and nothing once the user is back at the question. */
  onPromptKey: (key: KeypressEvent | undefined) => void;
}

export interface TypingGuard {
  takesKeys: boolean;
  /** Several keys may arrive before the next drawing; this already counts the earlier ones. */
  isOpen: () => boolean;
}

/**
 * Whoever is typing a prompt while a question appears, or stands there, does not mean to answer it.
 * His keys go on to the prompt, and the question takes none before the keyboard rests. A single letter
 * is no text yet: many answer "y" and Enter. What he writes in front of the question is finished by Enter,
 * however long he thinks before it, or left with an arrow, with Escape, or by deleting it. That Escape
 * refuses nothing.
 */
export function useTypingGuard(options: TypingGuardOptions): TypingGuard {
  const { isActive, takesText, onPromptKey } = options;
  const [takesKeys, setTakesKeys] = useState(false);
  const isOpen = useRef(false);
  const isTyping = useRef(false);
  /** How much of the prompt was written in front of the question and not sent yet. */
  const unsentLength = useRef(0);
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

  const returnToQuestion = () => {
    unsentLength.current = 0;
    isTyping.current = false;
    onPromptKey(undefined);
    if (!isOpen.current) awaitRest(KEY_REST_MS);
  };
  useKeyFilter(
    key => {
      const isText = key.paste || (!key.ctrl && !key.meta && PRINTABLE.test(key.sequence));
      if (isOpen.current && takesText) return false;
      const isAnswering = !isTyping.current && unsentLength.current === 0;
      if (isAnswering && (!isText || isChoice(key))) {
        firstLetter.current = undefined;
        return false;
      }
      if (!isText && key.name !== 'return' && key.name !== 'backspace') {
        const leavesText = unsentLength.current > 0;
        if (leavesText) returnToQuestion();
        return leavesText && keyMatchers.escape(key);
      }
      if (isAnswering && !key.paste && !firstLetter.current) {
        firstLetter.current = key;
        return false;
      }
      if (firstLetter.current) {
        onPromptKey(firstLetter.current);
        unsentLength.current++;
      }
      firstLetter.current = undefined;
      isTyping.current = true;
      onPromptKey(key);
      awaitRest(isText ? TEXT_REST_MS : KEY_REST_MS);
      if (isText) unsentLength.current += splitGraphemes(key.sequence).length;
      else if (key.name === 'return') unsentLength.current = 0;
      else if (--unsentLength.current <= 0) returnToQuestion();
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
