import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import {
  createContext,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react';
import { isPageKey } from '../../components/shared/listSelection.ts';
import { useKeypressContext } from '../../input/KeypressProvider.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeyFilter } from '../../input/useKeypress.ts';
import { useStdin } from '../../renderer/elements.ts';
import { whenShown } from '../../terminal/shownOutput.ts';

interface TypingGuardOptions {
  isActive: boolean;
  /** Whether the box has a place for text of its own. */
  takesText: boolean;
  /** Gets the keys that were meant for the prompt, and nothing once the user is back at the question. */
  onPromptKey: (key: KeypressEvent | undefined) => void;
  /** Where several questions follow each other: the number by which the last one was answered. */
  lastNumber?: RefObject<AnswerNumber | undefined>;
}

export interface AnswerNumber {
  digit: string;
  time: number;
}

export interface TypingGuard {
  takesKeys: boolean;
  /** Several keys may arrive before the next drawing; this already counts the earlier ones. */
  isOpen: () => boolean;
}

/**
 * What the user was at when the question came: a prompt that he has begun, or a dialog, a list or a command
 * that took his keys. The first key then only brings him to the question.
 */
export type InterruptedWork = 'prompt' | 'elsewhere' | undefined;

export const InterruptedWorkContext = createContext<RefObject<InterruptedWork>>({
  current: undefined,
});

/**
 * A user who is typing while a question appears, or stands there, does not mean to answer it.
 * His text goes on to the prompt, and the question takes no key before the keyboard rests. A single letter
 * is no text yet: many answer "y" and Enter, or "n" and Enter. What he writes in front of the question is
 * finished by Enter, however long he thinks before it, or left with an arrow, with Escape, or by deleting
 * it. That Escape refuses nothing.
 */
export function useTypingGuard(options: TypingGuardOptions): TypingGuard {
  const { isActive, takesText, onPromptKey, lastNumber } = options;
  const { broadcast } = useKeypressContext();
  const interrupted = useContext(InterruptedWorkContext);
  const [takesKeys, setTakesKeys] = useState(false);
  const isOpen = useRef(false);
  const isResting = useRef(false);
  const isTyping = useRef(false);
  /** An arrow was pressed too early: what the user believes to have chosen is not what the screen shows. */
  const hasLostMove = useRef(false);
  /** How much of the prompt was written in front of the question and not sent yet. */
  const unsentLength = useRef(0);
  /**
   * A letter that is no text yet. A digit is one too, or the same digit several times: had it been the number
   * of an answer, the question would be gone.
   */
  const firstLetters = useRef<readonly KeypressEvent[]>([]);
  /** When an Enter that stood for no answer was pressed last. */
  const ignoredEnter = useRef(Number.NEGATIVE_INFINITY);
  /** The number of an answer, or the beginning of "3 tests fail": the next moment tells. */
  const heldChoice = useRef<{ key: KeypressEvent; timer: NodeJS.Timeout }>(undefined);
  const isChoosing = useRef(false);
  const timer = useRef<NodeJS.Timeout>(undefined);
  const awaitShown = useShownScreen();
  const awaitRest = useCallback(
    (ms: number) => {
      const change = (value: boolean) => {
        isOpen.current = value;
        setTakesKeys(value);
      };
      change(false);
      isResting.current = false;
      clearTimeout(timer.current);
      const own = setTimeout(() => {
        // Keys that a busy program has not read yet are older than this moment.
        setImmediate(() => {
          if (timer.current !== own) return;
          awaitShown(isLate => {
            if (timer.current !== own) return;
            // He may be pressing a key just when it appears.
            if (isLate) return awaitRest(ARRIVAL_REST_MS);
            isResting.current = true;
            isTyping.current = false;
            hasLostMove.current = false;
            if (!interrupted.current) change(true);
          });
        });
      }, ms);
      timer.current = own;
    },
    [interrupted, awaitShown],
  );
  useEffect(() => {
    awaitRest(KEY_REST_MS);
    return () => {
      clearTimeout(timer.current);
      timer.current = undefined;
      clearTimeout(heldChoice.current?.timer);
    };
  }, [awaitRest]);

  const returnToQuestion = () => {
    unsentLength.current = 0;
    isTyping.current = false;
    interrupted.current = undefined;
    onPromptKey(undefined);
    if (!isOpen.current) awaitRest(KEY_REST_MS);
  };
  /** A key that is not for the prompt, and came before the question takes any. */
  const takeEarlyKey = (key: KeypressEvent) => {
    if (isResting.current) {
      interrupted.current = undefined;
      awaitRest(ARRIVAL_REST_MS);
      return;
    }
    hasLostMove.current ||= keyMatchers.selectionUp(key) || keyMatchers.selectionDown(key);
    awaitRest(hasLostMove.current ? TEXT_REST_MS : KEY_REST_MS);
  };
  const noteNumber = ({ sequence }: KeypressEvent) => {
    if (lastNumber) lastNumber.current = { digit: sequence, time: performance.now() };
  };
  const choose = (key: KeypressEvent) => {
    heldChoice.current = undefined;
    noteNumber(key);
    isChoosing.current = true;
    broadcast({ ...key });
    isChoosing.current = false;
  };
  /** Enter behind a single letter stands for that letter, and not for the answer that is marked. */
  const finishLetter = ({ sequence }: KeypressEvent): boolean => {
    if (/^y$/i.test(sequence)) return false;
    if (/^n$/i.test(sequence)) broadcast(ESCAPE);
    else ignoredEnter.current = performance.now();
    // The list of answers has had the number, and knows that it has none.
    return !/^\d$/.test(sequence);
  };
  /** The key was still held down, or pressed twice. */
  const repeatsIgnoredEnter = () => {
    const now = performance.now();
    const isRepeated = now - ignoredEnter.current < KEY_REST_MS;
    if (isRepeated) ignoredEnter.current = now;
    return isRepeated;
  };
  const writePrompt = (key: KeypressEvent, isText: boolean) => {
    isTyping.current = true;
    onPromptKey(key);
    awaitRest(isText ? TEXT_REST_MS : KEY_REST_MS);
    if (isText) {
      unsentLength.current += splitGraphemes(key.sequence).length;
    } else if (key.name === 'return') {
      unsentLength.current = 0;
      interrupted.current = undefined;
    } else {
      unsentLength.current = Math.max(0, unsentLength.current - 1);
      if (unsentLength.current === 0 && !interrupted.current) returnToQuestion();
    }
  };
  useKeyFilter(
    key => {
      const isText = key.paste || (!key.ctrl && !key.meta && PRINTABLE.test(key.sequence));
      if (isChoosing.current || (isOpen.current && takesText)) return false;
      const held = heldChoice.current;
      // Reading on takes nothing back.
      if (held && isPageKey(key)) return false;
      clearTimeout(held?.timer);
      heldChoice.current = undefined;
      if (held && keyMatchers.submit(key)) {
        choose(held.key);
        return true;
      }
      const isAnswering = !isTyping.current && unsentLength.current === 0;
      if (isAnswering && interrupted.current) {
        // Reading on answers nothing.
        if (isPageKey(key)) return false;
        const isSentAtOnce = key.name === 'return' && !isResting.current && !hasLostMove.current;
        const isForPrompt = isText || key.name === 'backspace' || isSentAtOnce;
        if (interrupted.current === 'prompt' && isForPrompt) writePrompt(key, isText);
        else {
          takeEarlyKey(key);
          if (isText && !key.paste) firstLetters.current = [key];
        }
        return isText || isForPrompt;
      }
      const letters = firstLetters.current;
      const [letter] = letters;
      // Pressed twice, or held down.
      const isRepeated = held !== undefined && held.key.sequence === key.sequence;
      const isNumber = isChoice(key) && (held ? isRepeated : !beginsText(letter));
      if (isAnswering && (!isText || isNumber)) {
        if (isPageKey(key) || (isOpen.current && leavesAnswer(key))) return false;
        const endsLetter = letter !== undefined && keyMatchers.submit(key);
        if (!isOpen.current) {
          takeEarlyKey(key);
          if (!endsLetter) firstLetters.current = [];
          return false;
        }
        firstLetters.current = isText ? [...(isRepeated ? letters : []), key] : [];
        if (isText) {
          // "1", "1", "1" goes through a row of questions, and each of them could be read.
          const { digit, time = 0 } = lastNumber?.current ?? {};
          if (digit === key.sequence && performance.now() - time < ROW_OF_ANSWERS_MS) {
            noteNumber(key);
            return false;
          }
          heldChoice.current = { key, timer: setTimeout(() => choose(key), KEY_REST_MS) };
          return true;
        }
        if (endsLetter) return finishLetter(letter);
        return keyMatchers.submit(key) && repeatsIgnoredEnter();
      }
      if (!isText && key.name !== 'return' && key.name !== 'backspace') {
        const leavesText = unsentLength.current > 0;
        if (leavesText) returnToQuestion();
        return leavesText && keyMatchers.escape(key);
      }
      if (isAnswering && !key.paste && !letter) {
        firstLetters.current = [key];
        if (!isOpen.current) awaitRest(KEY_REST_MS);
        // In lists "j" and "k" move, and this may be the beginning of a prompt.
        return true;
      }
      for (const each of letters) {
        onPromptKey(each);
        unsentLength.current++;
      }
      firstLetters.current = [];
      writePrompt(key, isText);
      return true;
    },
    { isActive },
  );
  return { takesKeys, isOpen: () => isOpen.current };
}

/** Gives a function that waits until the question is on the user's screen. */
function useShownScreen(): (onShown: (isLate: boolean) => void) => void {
  const { stdin } = useStdin();
  const isShown = useRef(false);
  const firstAsked = useRef<number>(undefined);
  const stopWaiting = useRef(() => {});
  useEffect(() => () => stopWaiting.current(), []);
  return useCallback(
    onShown => {
      stopWaiting.current();
      const start = performance.now();
      firstAsked.current ??= start;
      // Another program may have taken the answer, and a question must not be locked for ever.
      isShown.current ||= start - firstAsked.current > ANSWER_LIMIT_MS;
      if (isShown.current) return onShown(false);
      stopWaiting.current = whenShown(stdin, () => {
        isShown.current = true;
        onShown(performance.now() - start > KEY_REST_MS);
      });
    },
    [stdin],
  );
}

const ANSWER_LIMIT_MS = 30_000;
const KEY_REST_MS = 300;
/** Between two words, and before the Enter that sends them. */
const TEXT_REST_MS = 1_000;
/** For a look at the question, and longer than between two presses of the same key. */
const ARRIVAL_REST_MS = 500;
const ROW_OF_ANSWERS_MS = 2_000;
const ESCAPE: KeypressEvent = {
  name: 'escape',
  ctrl: false,
  meta: false,
  shift: false,
  paste: false,
  sequence: '\x1b',
};
const PRINTABLE = /^[^\x00-\x1f\x7f-\x9f]+$/;

/** "e2e tests": the digit goes on with a text. "y" and "n" are answers already. */
function beginsText(letter: KeypressEvent | undefined): boolean {
  return letter !== undefined && !/^[yn\d]$/i.test(letter.sequence);
}

/** Keys such as Ctrl+L and Tab say nothing about the answer. */
function leavesAnswer(key: KeypressEvent): boolean {
  const moves = keyMatchers.selectionUp(key) || keyMatchers.selectionDown(key);
  return !moves && (key.ctrl || key.meta || key.name === 'tab');
}

function isChoice({ paste, sequence }: KeypressEvent): boolean {
  return !paste && /^\d$/.test(sequence);
}
