/*
 * Draws a select for each option of the conversation. A pick goes to `conversation.choose`, and
 * what is shown follows the watched `configOptions`; no choice is kept here. If choosing fails,
 * the caller gets the error through `onTrouble`.
 */
import { t } from '../../i18n/translate.ts';
import type { OpenConversation } from '../conversation/openConversation.ts';
import { useWatched } from '../parts/useWatched.ts';

interface Props {
  conversation: OpenConversation;
  onTrouble: (error: unknown) => void;
}

/** Mode, model and effort. The system's own menus know each kind of device best. */
export function OptionMenus({ conversation, onTrouble }: Props) {
  const options = useWatched(conversation, () => conversation.configOptions);
  return (
    <>
      {options.map(({ id, name, currentValue, options: choices }) => (
        <label key={id} class={`option ${id}`} data-value={currentValue}>
          <span class="hidden">{NAMES[id]?.() ?? name}</span>
          <select
            value={currentValue}
            onChange={event => conversation.choose(id, event.currentTarget.value).catch(onTrouble)}
          >
            {choices.map(choice => (
              <option key={choice.value} value={choice.value} title={choice.description}>
                {choice.name}
              </option>
            ))}
          </select>
        </label>
      ))}
    </>
  );
}

/**
 * Functions, so that the words are translated when a label is drawn and not when the module loads.
 * An id without an entry keeps the name that came with the option.
 */
const NAMES: Readonly<Record<string, () => string>> = {
  mode: () => t('Mode'),
  model: () => t('Model'),
};
