/*
 * Draws the prompt form and joins what feeds it: typing, dictated words, completions, a
 * suggestion, words offered by other parts of the page, and files. All text goes through the
 * draft, which also keeps it in the session storage; files and the last trouble are state of the
 * component. Enter and the send button both end in `send`, which runs a command of the page itself
 * or hands words and files to the conversation. The box is emptied before the answer is awaited,
 * and a failure puts words and files back.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import type { OpenConversation } from '../conversation/openConversation.ts';
import { TroubleNotice } from '../panels/TroubleNotice.tsx';
import { IconButton } from '../parts/IconButton.tsx';
import { useWatched } from '../parts/useWatched.ts';
import { AttachedFiles } from './AttachedFiles.tsx';
import { type Attached, attachFile } from './attachments.ts';
import { CompletionList, useCompletions } from './CompletionList.tsx';
import { ContextShare } from './ContextShare.tsx';
import { insertWords } from './insertWords.ts';
import { OptionMenus } from './OptionMenus.tsx';
import { offeredText } from './offeredText.ts';
import { findPageCommand } from './pageCommands.ts';
import { HeardWords, SpeakButton } from './SpeakButton.tsx';
import { useDraft } from './useDraft.ts';
import { useMicrophone } from './useMicrophone.ts';

export function PromptBox({ conversation }: { conversation: OpenConversation }) {
  const shell = useShell();
  const field = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const draft = useDraft(conversation);
  // The text of this drawing. Code that runs later reads `draft.text` instead, because the draft
  // is one lasting object and has the newest text.
  const { text } = draft;
  const [files, setFiles] = useState<readonly Attached[]>([]);
  const [trouble, setTrouble] = useState<unknown>();
  const isWorking = useWatched(conversation, () => conversation.view?.facts.isWorking ?? false);
  const suggestion = useWatched(conversation, () => conversation.view?.facts.suggestion);
  const completions = useCompletions(field, conversation);

  // Words whose sending was not answered came back into the box. They leave it when they have arrived after all.
  const doubtful = useWatched(conversation, () => conversation.view?.unanswered.at(-1)?.text);
  // Keeps the value of the previous run, since the effect has to notice the step from some words
  // to none.
  const lastDoubtful = useRef(doubtful);
  useEffect(() => {
    const arrived = lastDoubtful.current;
    lastDoubtful.current = doubtful;
    // Goes on only when there were doubtful words and now there are none.
    if (arrived === undefined || doubtful !== undefined) return;
    // Only an untouched text is removed. If 'mend it' came back and the user made it 'mend it
    // now', it stays.
    if (draft.text === arrived) draft.change('');
    setTrouble(undefined);
  }, [doubtful, draft]);

  const modelChanges = useWatched(conversation, () => conversation.modelChanges);
  // Another model may make the last trouble pointless, so its notice goes. `void` lets the effect
  // return nothing, as a returned value is meant for its cleanup.
  useEffect(() => void (modelChanges > 0 && setTrouble(undefined)), [modelChanges]);

  const replaceText = (next: string) => {
    draft.change(next);
    field.current?.focus();
  };

  const speech = useMicrophone(conversation, {
    onText: words => {
      // Without a field the words go to the end: `start` is the length of the text, and an
      // undefined `end` makes `insertWords` use `start` for both.
      const { selectionStart: start = draft.text.length, selectionEnd: end } = field.current ?? {};
      const inserted = insertWords(draft.text, words, start, end);
      replaceText(inserted.text);
      // Behind the words, once the field has them.
      queueMicrotask(() => field.current?.setSelectionRange(inserted.cursor, inserted.cursor));
    },
    onTrouble: setTrouble,
  });

  // Has no list of dependencies on purpose: the height is measured after each drawing and before
  // the browser paints, so the field does not jump.
  useLayoutEffect(() => fitHeight(field.current));
  // On a phone the keyboard would cover what the user came to read.
  useEffect(() => {
    if (!hasTouchKeyboard()) field.current?.focus();
  }, []);
  useEffect(() => {
    const take = () => {
      const offered = offeredText.take();
      if (offered === undefined) return;
      // An empty draft is filtered out, so the offered words then stand alone, without blank lines
      // before them.
      draft.change([draft.text, offered].filter(Boolean).join('\n\n'));
      // The user may be typing into the app that offers the words. His next Enter would send them.
      if (!(document.activeElement instanceof HTMLIFrameElement)) field.current?.focus();
    };
    // Fetches what was offered before this box was listening. Taking empties the store, so the
    // same words are not put in twice.
    take();
    return offeredText.onChange(take);
  }, [draft]);

  const isEmpty = !text.trim() && files.length === 0;
  const send = async () => {
    if (isEmpty) return;
    // Must be read before sending, because a new conversation gets its id with the first prompt.
    const isFirst = !conversation.sessionId;
    // With files attached, even the words of a page command go to the agent, as a page command has
    // no use for files.
    const ownCommand = files.length === 0 ? findPageCommand(shell, text) : undefined;
    const words = draft.send();
    setTrouble(undefined);
    setFiles([]);
    try {
      if (ownCommand) {
        // Before the command runs, since it may lead to another session; the stored draft should
        // not keep a command that was carried out.
        draft.noteArrived();
        // The `await` matters: without it a rejected command would pass by the `catch` below, and
        // its words would not come back.
        return await ownCommand();
      }
      await conversation.send(words, files);
      draft.noteArrived();
      if (isFirst) shell.noteBegun(conversation);
    } catch (error) {
      draft.takeBack(words);
      setFiles(files);
      setTrouble(error);
    }
  };

  // Reads the files one after another. One that fails shows its trouble and does not stop the
  // rest; of several failures the last is shown.
  const attach = async (given: Iterable<File>) => {
    setTrouble(undefined);
    for (const file of given) {
      try {
        const attached = await attachFile(file);
        // Adds to the list as it is now. `files` from this closure may be outdated after the wait
        // and would drop files added before.
        setFiles(known => [...known, attached]);
      } catch (error) {
        setTrouble(error);
      }
    }
  };

  const pressKey = (event: KeyboardEvent) => {
    // While an input method composes, Enter accepts its proposal and must not send. The completion
    // list comes next, so a key that it uses does nothing else here.
    if (event.isComposing || completions.pressKey(event, replaceText)) return;
    if (event.key === 'Escape' && speech && speech.microphone.state !== 'off') {
      event.preventDefault();
      speech.microphone.abort();
    }
    // Only in an empty box. Otherwise Tab moves the focus as usual, and Shift+Tab does so even
    // here.
    if (event.key === 'Tab' && !text && suggestion && !event.shiftKey) {
      event.preventDefault();
      replaceText(suggestion);
    }
    if (event.key !== 'Enter' || event.shiftKey || hasTouchKeyboard()) return;
    // Keeps the browser from also putting a line break into the field.
    event.preventDefault();
    void send();
  };

  return (
    <form
      class="prompt"
      onSubmit={event => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void send();
      }}
      onDragOver={event => event.preventDefault()}
      onDrop={event => {
        event.preventDefault();
        void attach(event.dataTransfer?.files ?? []);
      }}
    >
      {trouble !== undefined && <TroubleNotice error={trouble} />}
      <CompletionList completions={completions} onChoose={replaceText} />
      <div class="box">
        <AttachedFiles files={files} onChange={setFiles} />
        <textarea
          ref={field}
          rows={1}
          value={text}
          aria-label={t('Message')}
          placeholder={
            suggestion ??
            (isWorking ? t('Say something meanwhile') : t('Ask something, or say what to do'))
          }
          enterkeyhint={hasTouchKeyboard() ? 'enter' : 'send'}
          onInput={event => draft.change(event.currentTarget.value)}
          onKeyDown={pressKey}
          onPaste={event => {
            const pasted = [...(event.clipboardData?.files ?? [])];
            // Plain text is left to the browser. Only a paste with files is taken over.
            if (pasted.length === 0) return;
            event.preventDefault();
            void attach(pasted);
          }}
          {...completions.attributes}
        />
        {speech && <HeardWords microphone={speech.microphone} />}
        <div class="tools">
          <IconButton
            icon="clip"
            label={t('Attach files')}
            onClick={() => picker.current?.click()}
          />
          <input
            ref={picker}
            type="file"
            multiple
            hidden
            onChange={event => {
              // Copied into an array first, because the next line empties the input and with it
              // its list.
              void attach([...(event.currentTarget.files ?? [])]);
              // Without this, choosing the same file again would be no change and raise no event.
              event.currentTarget.value = '';
            }}
          />
          {speech && <SpeakButton {...speech} />}
          <OptionMenus conversation={conversation} onTrouble={setTrouble} />
          <ContextShare conversation={conversation} />
          {suggestion && !text && (
            <IconButton
              class="take"
              icon="check"
              label={t('Take the suggestion')}
              onClick={() => replaceText(suggestion)}
            />
          )}
          <IconButton class="send" type="submit" icon="send" label={t('Send')} disabled={isEmpty} />
        </div>
      </div>
    </form>
  );
}

/** Browsers that grow the field by themselves need no help. */
function fitHeight(field: HTMLTextAreaElement | null): void {
  if (!field || CSS.supports('field-sizing', 'content')) return;
  // `scrollHeight` is never less than the field's own height. Without going back to `auto`, the
  // field would grow with the text but not shrink.
  field.style.height = 'auto';
  field.style.height = `${field.scrollHeight}px`;
}

/** Its Enter makes a new line: there is no other key for one. */
function hasTouchKeyboard(): boolean {
  // Asks for the main pointing device, so a laptop with a mouse and a touch screen normally still
  // sends with Enter.
  return matchMedia('(pointer: coarse)').matches;
}
