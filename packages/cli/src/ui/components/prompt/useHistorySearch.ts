/*
 * Offers earlier prompts in the shape of a command completion, so that a search can be moved
 * through, accepted and closed like one. The text of the input is the search term, and a change of
 * it makes a new list. Accepting and closing both end the search on the controller.
 */
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { useMemo } from 'react';
import { useActiveRow } from '../../hooks/completion/useActiveRow.ts';
import type { CommandCompletion } from '../../hooks/completion/useCommandCompletion.ts';
import type { PromptController } from '../../prompt/promptController.ts';
import { namePictures, takeOutPictures } from '../../prompt/submitPrompt.ts';

type HistorySearch = Pick<
  CommandCompletion,
  'suggestions' | 'activeIndex' | 'takesReturn' | 'select' | 'accept' | 'close'
>;

/** Earlier prompts that hold what stands in the input. */
export function useHistorySearch(controller: PromptController, isActive: boolean): HistorySearch {
  const { buffer, targetDir } = controller.options;
  const { text } = buffer;
  const suggestions = useMemo(() => {
    if (!isActive) return [];
    return controller.earlier
      .findPrompts(text)
      .slice(0, MAX_FOUND)
      .map(entry => {
        // Only the label has its pictures replaced by names and is cut; the value keeps the whole
        // entry, which is what accept hands on.
        const { text: words, attachments } = takeOutPictures(entry, targetDir);
        const label = [namePictures(attachments), words].filter(Boolean).join(' ');
        return { label: cutText(label, MAX_LABEL_LENGTH), value: entry };
      });
  }, [controller, isActive, text, targetDir]);
  const active = useActiveRow(text, suggestions.length);
  return {
    suggestions,
    activeIndex: active.get().index,
    // Also when nothing was found.
    takesReturn: () => true,
    select: active.move,
    // Without an index the active row is taken. If there is no such row, the search ends with
    // undefined, just as close ends it.
    accept: (index = active.get().index) => {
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
