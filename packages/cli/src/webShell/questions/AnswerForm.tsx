/*
 * Draws the form in which the user answers questions of the agent, and turns the input into one
 * text for each question. The questions come from the call's raw input, and the state holds one
 * Answer for each, found by its place in the list. A single question that takes one answer becomes
 * a row of buttons, each of which sends at once. Otherwise OneQuestion draws each question and
 * reports partial changes, which the form merges into its state until the submit button sends the
 * whole.
 */
import { readMember } from '@tarn-code/core/utils/json/members';
import { useState } from 'preact/hooks';
import {
  extractAskUserQuestions,
  type UserQuestion,
} from '../../daemonClient/previews/askUserQuestions.ts';
import type { PermissionBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { makeVisible, makeVisibleLine } from '../../text/visibleText.ts';

interface Props {
  question: PermissionBlock;
  /**
   * While true it locks the buttons. What was typed stays in the state, so the user can send again
   * if the parent sets this back after a failure.
   */
  isSent: boolean;
  onAnswer: (optionId?: string, answers?: Record<string, string>) => void;
}

/** Questions to which the agent wants an answer, and not a yes. */
export function AnswerForm({ question, isSent, onAnswer }: Props) {
  const questions = extractAskUserQuestions(readMember(question.toolCall, 'rawInput'));
  // One entry for each question in the same order, because the index is what ties an answer to its
  // question later.
  const [answers, setAnswers] = useState<readonly Answer[]>(() => questions.map(() => NO_ANSWER));
  const change = (index: number, changes: Partial<Answer>) =>
    setAnswers(answers.map((answer, at) => (at === index ? { ...answer, ...changes } : answer)));
  // Each question needs a choice or own words. Spaces alone don't count, as they are trimmed away
  // on sending.
  const isWhole = answers.every(({ chosen, own }) => chosen.length > 0 || own.trim() !== '');
  // The place decides here: the first option carries the answers, the second one declines. If one
  // is missing, its id goes out as undefined.
  const [yes, no] = question.options;
  const answer = (given: readonly Answer[]) => {
    const entries = given.map(({ chosen, own }, index) => {
      // The user's own words stand last. With "A" and "B" chosen and " C " typed, a multiple
      // question sends "A, B, C". A single one takes the last entry alone, so typed words win over
      // a choice, and nothing at all gives "".
      const all = [...chosen, ...(own.trim() ? [own.trim()] : [])];
      // The daemon passes on texts alone.
      return [String(index), isMultiple(questions[index]) ? all.join(', ') : (all.at(-1) ?? '')];
    });
    onAnswer(yes?.optionId, Object.fromEntries(entries));
  };
  // Enter in a text field leads here too. Without preventDefault the browser would submit the form
  // itself and load the page anew.
  const send = (event: Event) => {
    event.preventDefault();
    answer(answers);
  };
  const [only] = questions;
  // A touch passes its own list to answer() and doesn't wait for the state. Words typed into the
  // field still need the submit button.
  const isOneTouch = questions.length === 1 && only && !isMultiple(only);
  return (
    <form onSubmit={send}>
      <div class="matter">
        {isOneTouch && (
          <>
            <p class="asked">{makeVisible(only.question)}</p>
            {only.options.map(({ label, description }) => (
              <button
                key={label}
                type="button"
                class="choice"
                disabled={isSent}
                onClick={() => answer([{ chosen: [label], own: '' }])}
              >
                <span>
                  {makeVisibleLine(label)}
                  {description && <small>{makeVisible(description)}</small>}
                </span>
              </button>
            ))}
            <OwnAnswer answer={answers[0] ?? NO_ANSWER} onChange={changes => change(0, changes)} />
          </>
        )}
        {(isOneTouch ? [] : questions).map((each, index) => (
          <OneQuestion
            // biome-ignore lint/suspicious/noArrayIndexKey: answers go by the place of their question.
            key={index}
            name={`${question.id}-${index}`}
            question={each}
            answer={answers[index] ?? NO_ANSWER}
            onChange={changes => change(index, changes)}
          />
        ))}
      </div>
      <div class="buttons">
        <button type="submit" class="main" disabled={isSent || !isWhole}>
          {t('Answer')}
        </button>
        <button type="button" disabled={isSent} onClick={() => onAnswer(no?.optionId)}>
          {t('Do not answer')}
        </button>
      </div>
    </form>
  );
}

/**
 * For a single question OneQuestion keeps just one of the two filled: choosing empties own, and
 * typing empties chosen.
 */
interface Answer {
  chosen: readonly string[];
  /** In the user's own words. */
  own: string;
}

/**
 * Shared by all questions that have no answer yet. Changes go into copies, so this object must
 * never be written to.
 */
const NO_ANSWER: Answer = { chosen: [], own: '' };

interface QuestionProps {
  /**
   * Ties the radio buttons of one question together. It has to differ between questions, or a
   * choice in one would clear the choice in another.
   */
  name: string;
  question: UserQuestion;
  answer: Answer;
  onChange: (changes: Partial<Answer>) => void;
}

function OneQuestion({ name, question, answer, onChange }: QuestionProps) {
  const { chosen } = answer;
  const isMany = isMultiple(question);
  const choose = (label: string, isOn: boolean) => {
    // Labels stand in the order in which they were ticked: with A and B on, taking A off and on
    // again gives B, A. A radio button starts from an empty list, so its label replaces the one
    // before.
    const others = isMany ? chosen.filter(each => each !== label) : [];
    onChange({ chosen: isOn ? [...others, label] : others, ...(isMany ? {} : { own: '' }) });
  };
  return (
    <fieldset>
      <legend>{makeVisible(question.question)}</legend>
      {question.options.map(({ label, description }) => (
        <label key={label} class="choice">
          <input
            type={isMany ? 'checkbox' : 'radio'}
            name={name}
            checked={chosen.includes(label)}
            onChange={event => choose(label, event.currentTarget.checked)}
          />
          <span>
            {makeVisibleLine(label)}
            {description && <small>{makeVisible(description)}</small>}
          </span>
        </label>
      ))}
      <OwnAnswer
        answer={answer}
        onChange={changes => onChange({ ...changes, ...(isMany ? {} : { chosen: [] }) })}
      />
    </fieldset>
  );
}

/**
 * Reports the typed words alone. What becomes of the chosen labels is up to the caller.
 */
function OwnAnswer({ answer, onChange }: Pick<QuestionProps, 'answer' | 'onChange'>) {
  return (
    <input
      type="text"
      class="own"
      placeholder={t('Something else')}
      aria-label={t('Something else')}
      value={answer.own}
      onInput={event => onChange({ own: event.currentTarget.value })}
    />
  );
}

/**
 * Anything but a real true, and also a missing question, counts as single.
 */
function isMultiple(question: UserQuestion | undefined): boolean {
  return question?.raw['multiSelect'] === true;
}
