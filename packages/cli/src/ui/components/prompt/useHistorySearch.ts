import { cutText } from '@tarn-code/core/utils/text/formatters';
import { useMemo, useRef, useState } from 'react';
import type { CommandCompletion } from '../../hooks/completion/useCommandCompletion.ts';
import type { PromptController } from '../../prompt/promptController.ts';

type HistorySearch = Pick<
  CommandCompletion,
  'suggestions' | 'activeIndex' | 'takesReturn' | 'select' | 'accept' | 'close'
>;

/** Earlier prompts that hold what stands in the input. */
export function useHistorySearch(controller: PromptController, isActive: boolean): HistorySearch {
  const { buffer } = controller.options;
  const { text } = buffer;
  const [selection, setSelection] = useState({ text: '', index: 0 });
  const suggestions = useMemo(() => {
    if (!isActive) return [];
    return controller.earlier
      .findPrompts(text)
      .slice(0, MAX_FOUND)
      .map(entry => ({ label: cutText(entry, MAX_LABEL_LENGTH), value: entry }));
  }, [controller, isActive, text]);
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const newest = useRef(selection);
  newest.current = selection;
  const getActiveIndex = () => (newest.current.text === text ? newest.current.index : 0);
  return {
    suggestions,
    activeIndex: getActiveIndex(),
    takesReturn: () => true,
    select: step => {
      const count = suggestions.length;
      if (count === 0) return;
      newest.current = { text, index: (getActiveIndex() + step + count) % count };
      setSelection(newest.current);
    },
    accept: (index = getActiveIndex()) => {
      const found = suggestions[index];
      controller.earlier.endSearch(found?.value);
      return found;
    },
    close: () => controller.earlier.endSearch(),
  };
}

const MAX_FOUND = 100;
/** More than fits on a row, and quickly measured. */
const MAX_LABEL_LENGTH = 500;
