import { readText } from '@tarn-code/core/utils/json/members';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { PermissionOption } from '../../daemonClient/events/uiEvents.ts';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import type { PermissionBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { Reading } from '../../text/reading.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { findOpenQuestions, isUserQuestion } from '../conversation/turns.ts';
import { describeTrouble } from '../parts/troubles.ts';
import { useWatched } from '../parts/useWatched.ts';
import { AnswerForm } from './AnswerForm.tsx';
import { describeQuestion } from './describeQuestion.ts';
import { MoreBelow } from './MoreBelow.tsx';
import { isForSkimming, QuestionContent } from './QuestionContent.tsx';

/** What the agent asks stands above the prompt box, where it can't scroll away. */
export function QuestionBox({ view }: { view: SessionView }) {
  const blocks = useWatched(view, () => view.blocks);
  const [question, ...others] = findOpenQuestions(blocks);
  return question ? (
    <OneQuestion key={question.requestId} question={question} waiting={others.length} view={view} />
  ) : null;
}

interface Props {
  question: PermissionBlock;
  waiting: number;
  view: SessionView;
}

function OneQuestion({ question, waiting, view }: Props) {
  const [failure, setFailure] = useState<unknown>();
  const [isSent, setSent] = useState(false);
  const box = useRef<HTMLElement>(null);
  const matter = useRef<HTMLDivElement>(null);
  const [reading] = useState(() => new Reading());
  useQuietBeginning(box);
  const mayVote = (option: PermissionOption) =>
    isRefusal(option) || isForSkimming(question) || reading.takesYes();
  const vote = (optionId?: string, answers?: Readonly<Record<string, string>>) => {
    setSent(true);
    setFailure(undefined);
    view.vote(question.requestId, optionId, answers).catch(error => {
      setSent(false);
      setFailure(error);
    });
  };
  const titleId = `title-${question.id}`;
  const { options } = question;
  const drawOption = (option: PermissionOption) => {
    const keys = `${MODIFIERS}+${options.indexOf(option) + 1}`;
    return (
      <button
        key={option.optionId}
        type="button"
        class={isLong(option) ? 'choice' : option === options[0] ? 'main' : ''}
        disabled={isSent}
        aria-keyshortcuts={keys}
        title={keys}
        onClick={() => mayVote(option) && vote(option.optionId)}
      >
        {makeVisibleLine(option.label)}
      </button>
    );
  };
  return (
    <section class="question" ref={box} aria-labelledby={titleId}>
      <h2 id={titleId}>
        {describeQuestion(question, view.workspaceCwd)}
        {waiting > 0 && (
          <span class="soft"> {t('{{count}} more after this', { count: String(waiting) })}</span>
        )}
      </h2>
      {failure !== undefined && (
        <p class="notice bad" role="alert">
          {describeTrouble(failure).text}
        </p>
      )}
      {isUserQuestion(question) ? (
        <AnswerForm question={question} isSent={isSent} onAnswer={vote} />
      ) : (
        <>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard. */}
          <div class="matter" tabIndex={0} ref={matter}>
            <QuestionContent question={question} folder={view.workspaceCwd} />
            {options.filter(isLong).map(drawOption)}
          </div>
          <MoreBelow matter={matter} reading={reading} />
          <div class="buttons">{options.filter(option => !isLong(option)).map(drawOption)}</div>
        </>
      )}
    </section>
  );
}

/** Such an answer says what will be allowed from now on. It must not push the question itself out of sight. */
function isLong({ label }: PermissionOption): boolean {
  return label.length > 30;
}

function isRefusal({ raw }: PermissionOption): boolean {
  return readText(raw, 'kind')?.startsWith('reject') === true;
}

/** The user may be typing or touching something else at the moment in which the question appears. */
function useQuietBeginning(box: { current: HTMLElement | null }): void {
  // Before it is drawn: the second click of two may come with the first picture.
  useLayoutEffect(() => {
    const shownAt = performance.now();
    const isQuiet = () => performance.now() - shownAt < QUIET_MS;
    const refuse = (event: Event) => {
      if (!isQuiet()) return;
      event.preventDefault();
      event.stopPropagation();
    };
    const choose = (event: KeyboardEvent) => {
      const place = /^Digit([1-9])$/.exec(event.code)?.[1];
      if (!event.altKey || event.ctrlKey !== IS_LINUX || event.metaKey || !place) return;
      // On a Mac these keys write signs, such as "¡" before a Spanish word.
      if (event.key !== place && takesText(event.composedPath()[0])) return;
      const keys = `${MODIFIERS}+${place}`;
      const button = box.current?.querySelector<HTMLElement>(`[aria-keyshortcuts="${keys}"]`);
      if (!button) return;
      event.preventDefault();
      // A key that is held down has answered the question before this one.
      if (!event.repeat && !isQuiet() && showMatter(box.current)) button.click();
    };
    const element = box.current;
    for (const type of HELD_BACK) element?.addEventListener(type, refuse, true);
    document.addEventListener('keydown', choose);
    return () => {
      for (const type of HELD_BACK) element?.removeEventListener(type, refuse, true);
      document.removeEventListener('keydown', choose);
    };
  }, [box]);
}

/** False: it was out of sight, as in a very low window. Now it can be read, and the key pressed again. */
function showMatter(box: HTMLElement | null): boolean {
  const matter = box?.querySelector('.matter:not(:empty)');
  if (!box || !matter) return true;
  const { top, bottom } = matter.getBoundingClientRect();
  const frame = box.getBoundingClientRect();
  const isSeen = Math.min(bottom, frame.bottom) - Math.max(top, frame.top) >= LINE_HEIGHT;
  if (!isSeen) matter.scrollIntoView({ block: 'start' });
  return isSeen;
}

function takesText(target: EventTarget | undefined): boolean {
  return target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement;
}

const IS_LINUX = navigator.platform.startsWith('Linux');
/** On Linux, Alt and a digit lead to another tab of the browser. Who wants to go there has allowed nothing. */
const MODIFIERS = IS_LINUX ? 'Control+Alt' : 'Alt';
const LINE_HEIGHT = 20;
const HELD_BACK = ['click', 'keydown', 'submit'];
const QUIET_MS = 400;
