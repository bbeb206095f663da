/*
 * Suggests commands and files for the word at the cursor of a text field. The hook follows the
 * cursor, looks up what fits and keeps the active row; the list only draws that. The focus stays
 * in the field, so its owner must pass key events to `pressKey` first and spread `attributes` on
 * it. Neither part changes the text: both hand the completed one to `onChoose`.
 */
import { useEffect, useId, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import type { OpenConversation } from '../conversation/openConversation.ts';
import { type Completion, findCommands, findOpenWord, type OpenWord } from './completions.ts';
import { findFiles } from './findFiles.ts';
import { listCommands } from './pageCommands.ts';

interface Completions {
  id: string;
  found: readonly Completion[];
  active: number;
  /** The whole text with the word completed. */
  complete: (completion: Completion) => string;
  /** True when the key was for the list. */
  pressKey: (event: KeyboardEvent, onChoose: (text: string) => void) => boolean;
  attributes: object;
}

/** What fits the word at the cursor. */
export function useCompletions(
  field: { current: HTMLTextAreaElement | null },
  conversation: OpenConversation,
): Completions {
  const { link } = useShell();
  const id = useId();
  const [word, setWord] = useState<OpenWord>();
  const [found, setFound] = useState<readonly Completion[]>([]);
  const [active, setActive] = useState(0);

  useEffect(() => {
    const look = () => {
      const element = field.current;
      const isHere = element && document.activeElement === element;
      const open = isHere ? findOpenWord(element.value, element.selectionStart) : undefined;
      // The old object is kept while kind and text are the same. Otherwise each look would start
      // the search below again, reset the active row and reopen a list that Escape has closed.
      setWord(last => (last?.kind === open?.kind && last?.text === open?.text ? last : open));
    };
    const element = field.current;
    element?.addEventListener('input', look);
    // The cursor also moves without input, by arrow keys or pointer.
    document.addEventListener('selectionchange', look);
    return () => {
      element?.removeEventListener('input', look);
      document.removeEventListener('selectionchange', look);
    };
  }, [field]);

  useEffect(() => {
    setActive(0);
    if (word?.kind !== 'file') {
      return setFound(word ? findCommands(listCommands(conversation.commands), word.text) : []);
    }
    // Answers may come out of order; one for an earlier word is dropped. Until the new one comes,
    // the former rows stay.
    let isCurrent = true;
    findFiles(link, conversation.workspaceCwd, word.text).then(
      files => isCurrent && setFound(files),
      () => isCurrent && setFound([]),
    );
    return () => {
      isCurrent = false;
    };
  }, [word, conversation, link]);

  const complete = ({ value }: Completion) => {
    const element = field.current;
    const text = element?.value ?? '';
    // The word is replaced from its start to the cursor, and a space follows: "fix /he" with start
    // 4, cursor 7 and "/help" becomes "fix /help ".
    return `${text.slice(0, word?.start ?? 0)}${value} ${text.slice(element?.selectionStart ?? 0)}`;
  };

  const pressKey: Completions['pressKey'] = (event, onChoose) => {
    const chosen = found[active];
    if (!word || !chosen) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // When a command is already typed in full, Enter is left to the field instead of completing it
    // once more.
    const isWhole = chosen.value === `/${word.text}`;
    // The length is added because `%` keeps the minus sign: up from row 0 of 3 gives (0 - 1 + 3) %
    // 3 = 2.
    if (step) setActive((active + step + found.length) % found.length);
    else if (event.key === 'Escape') setFound([]);
    else if (event.key === 'Tab' || (event.key === 'Enter' && !isWhole)) onChoose(complete(chosen));
    else return false;
    event.preventDefault();
    return true;
  };

  const isOpen = found.length > 0;
  // Since the focus never enters the list, screen readers learn the active row from its id, which
  // must match the ids that `CompletionList` gives its rows.
  const attributes = {
    'aria-autocomplete': 'list',
    ...(isOpen && { 'aria-controls': id, 'aria-activedescendant': `${id}-${active}` }),
  };
  return { id, found, active, complete, pressKey, attributes };
}

interface Props {
  completions: Completions;
  onChoose: (text: string) => void;
}

export function CompletionList({ completions, onChoose }: Props) {
  const { id, found, active, complete } = completions;
  useEffect(() => {
    // "nearest" scrolls only when the row is not fully in view.
    document.getElementById(`${id}-${active}`)?.scrollIntoView({ block: 'nearest' });
  }, [id, active]);
  // Pressing on a row must not take the focus from the field, as `look` would then find no word
  // and empty the list.
  return (
    <div
      id={id}
      role="listbox"
      aria-label={t('Completions')}
      class="completions"
      hidden={!found.length}
    >
      {found.map((completion, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the keys belong to the text field.
        <div
          key={completion.value}
          id={`${id}-${index}`}
          role="option"
          tabIndex={-1}
          aria-selected={index === active}
          onPointerDown={event => event.preventDefault()}
          onClick={() => onChoose(complete(completion))}
        >
          <b>{completion.value}</b>
          {completion.description && <span>{completion.description}</span>}
        </div>
      ))}
    </div>
  );
}
