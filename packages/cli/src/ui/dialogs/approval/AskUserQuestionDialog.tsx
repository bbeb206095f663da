/*
 * Leads the user through questions, one page each, with a summary behind them when there are
 * several. `handleKey` works on the state in `current`, and `shown` is its copy for drawing. The
 * functions of `questionAnswers` change the answers, and `collectAnswers` makes the result from
 * them at the end. Two waits protect against hasty keys: a number rests before it chooses, and an
 * Enter that follows another too closely is ignored. A question's page is left by an answer only
 * if `reading` agrees, which the scrolled question text shares.
 */
import type { UserQuestion } from '@tarn-code/core/tools/base/toolTypes';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Reading } from '../../../text/reading.ts';
import { DrawnRows } from '../../components/messages/DrawnRows.tsx';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { applyLineInputKey } from '../../components/shared/lineInput.ts';
import { findNextEnabledIndex } from '../../components/shared/listSelection.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { applyStyle, colorize } from '../../markdown/colorCarry.ts';
import { wrapToFit } from '../../markdown/fitRows.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { followBlock } from '../parts/dialogLayout.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import {
  changeCustomInput,
  chooseCustomInput,
  chooseOption,
  collectAnswers,
  NO_ANSWERS,
  type QuestionAnswers,
} from './questionAnswers.ts';

interface AskUserQuestionDialogProps {
  questions: readonly UserQuestion[];
  width: number;
  /** All rows that it may take. */
  height: number;
  isFocused: boolean;
  /** The answers by the place of their question. */
  onSubmit: (answers: Record<string, string | string[]>) => void;
}

interface DialogState {
  /** Behind the last question stands the summary. */
  page: number;
  /**
   * Counts from 0 through the options, then the user's own text, then the way on if several
   * answers are allowed. With two options, 2 is the text and 3 the way on.
   */
  row: number;
  answers: QuestionAnswers;
}

/** Puts the questions of the agent to the user, one on each page. */
export function AskUserQuestionDialog({
  questions,
  width,
  height,
  isFocused,
  onSubmit,
}: AskUserQuestionDialogProps): ReactNode {
  const [shown, setShown] = useState<DialogState>({ page: 0, row: 0, answers: NO_ANSWERS });
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(shown);
  // The ref is written first and the state copied from it. A handler that read `shown` would lose
  // what an earlier key did before the next drawing.
  const change = (next: Partial<DialogState>) => {
    current.current = { ...current.current, ...next };
    setShown(current.current);
  };
  // Reads the ref, so an answer that was chosen in the same key press is part of the result.
  const submit = () => onSubmit(collectAnswers(questions, current.current.answers));
  const turnPage = (step: number) => {
    // A single question has no summary. Three questions have the pages 0 to 3, and 3 is the
    // summary. Steps beyond either end do nothing, and each new page starts at its first row.
    const pageCount = questions.length === 1 ? 1 : questions.length + 1;
    const page = current.current.page + step;
    if (page >= 0 && page < pageCount) change({ page, row: 0 });
  };
  // Made once by the initializer, so one object lives as long as the dialog.
  const [reading] = useState(() => new Reading());
  const finishPage = () => {
    // A refusal keeps the page, but the choice that led here is already recorded and stays marked.
    if (!reading.takesYes()) return;
    if (questions.length === 1) submit();
    else turnPage(1);
  };

  const choose = (question: UserQuestion, row: number) => {
    const { page, answers } = current.current;
    // A row behind the options has no entry here, so undefined means the own text or the way on.
    const option = question.options[row];
    if (option) {
      change({ row, answers: chooseOption(answers, page, option.label, question.multiSelect) });
      // With one answer allowed, the choice ends the page. With several, it changes the ticks, and
      // the rows behind the options lead on.
      if (!question.multiSelect) finishPage();
    } else if (question.multiSelect) {
      // The typed text is ticked as soon as there is one.
      finishPage();
    } else if (answers.customInputValues[page]?.trim()) {
      // Reached only with text that is more than blanks; an empty own answer does nothing on
      // Enter.
      change({ answers: chooseCustomInput(answers, page) });
      finishPage();
    }
  };

  /** The number of an option, or the beginning of "30 seconds": the next moment tells. */
  const number = useRef<{ key: KeypressEvent; timer: NodeJS.Timeout }>(undefined);
  // Without this, a resting number could still choose after the dialog is gone.
  useEffect(() => () => clearTimeout(number.current?.timer), []);
  // Stops the timer and empties the ref together, so a number is used either by the next key or by
  // its timer, not by both.
  const takeNumber = (): KeypressEvent | undefined => {
    const held = number.current;
    clearTimeout(held?.timer);
    number.current = undefined;
    return held?.key;
  };

  /** Pressed twice, or held down, it would answer the next question before that could be read. */
  const lastEnter = useRef(Number.NEGATIVE_INFINITY);
  // A repeated Enter renews the time as well, so a key held down stays ignored for as long as it
  // repeats quickly. Any other key sets it back to minus infinity: Enter, Down, Enter in quick
  // order counts twice.
  const repeatsEnter = (key: KeypressEvent) => {
    const now = performance.now();
    const isEnter = keyMatchers.submit(key);
    const isRepeated = isEnter && now - lastEnter.current < ENTER_REST_MS;
    lastEnter.current = isEnter ? now : Number.NEGATIVE_INFINITY;
    return isRepeated;
  };

  const handleKey = (key: KeypressEvent) => {
    if (repeatsEnter(key)) return;
    const { page, row, answers } = current.current;
    const question = questions[page];
    // Each key that gets this far takes the resting number. Enter then chooses the row that the
    // number marked, text is joined to the number, and a key such as Left lets it go.
    const digit = takeNumber();
    const goesOn = key.name === 'right' || (key.name === 'tab' && !key.shift);
    // Right or Tab just after a number confirms that option first, where turning the page would
    // leave the question unanswered.
    if (digit && question && goesOn) return choose(question, row);
    if (key.name === 'tab') return turnPage(key.shift ? -1 : 1);
    if (key.name === 'left') return turnPage(-1);
    if (key.name === 'right') return turnPage(1);
    // No question at this place means the summary, where Enter submits and other keys that are
    // left do nothing.
    if (!question) {
      if (keyMatchers.submit(key)) submit();
      return;
    }
    const rows = getRows(question);
    // Feeds the keys one by one into the typed text; a key that the line input does not take
    // leaves it as it is. If the text changes, the mark moves to the own answer. A resting "3" and
    // a "0" become "30".
    const write = (...keys: KeypressEvent[]) => {
      const typed = answers.customInputValues[page] ?? '';
      const text = keys.reduce((value, each) => applyLineInputKey(value, each) ?? value, typed);
      if (text === typed) return;
      change({ row: question.options.length, answers: changeCustomInput(answers, page, text) });
    };
    // The order of these branches matters. Text after a resting number comes before the test for
    // digits, or "20" would be two choices. On the own row, digits and blanks are written, while
    // elsewhere they choose.
    if (keyMatchers.selectionUp(key)) change({ row: findNextEnabledIndex(rows, row, 'up') });
    else if (keyMatchers.selectionDown(key)) {
      change({ row: findNextEnabledIndex(rows, row, 'down') });
    } else if (keyMatchers.submit(key)) choose(question, row);
    else if (digit && isText(key)) write(digit, key);
    // Who writes "no" does not mean the option that is marked.
    else if (row === question.options.length || beginsOwnAnswer(key, question)) write(key);
    else if (key.sequence === ' ') choose(question, row);
    else if (/^[1-9]$/.test(key.sequence)) {
      // The key "1" is row 0. With two options, "4" to "9" have already begun an own answer above,
      // so the target is at most the own row.
      const target = Number(key.sequence) - 1;
      change({ row: target });
      // The number of the own answer only moves there, since the text is still to be typed.
      if (target === question.options.length) return;
      // A tick is seen, and can be taken away.
      if (question.multiSelect) return choose(question, target);
      // The timer empties the ref before it chooses, so the next key is not joined to a number
      // that has been used.
      const timer = setTimeout(() => {
        takeNumber();
        choose(question, target);
      }, NUMBER_REST_MS);
      number.current = { key, timer };
    }
  };
  useKeypress(handleKey, { isActive: isFocused });

  const question = questions[shown.page];
  const titleRows = questions.length > 1 ? 1 : 0;
  // Two rows at the least: one for the question and one for the answers.
  const room = { width, height: Math.max(2, height - titleRows) };
  return (
    <Box flexDirection="column" width={width}>
      {titleRows > 0 && <PageTitles questions={questions} page={shown.page} />}
      {question ? (
        <QuestionPage
          question={question}
          {...shown}
          {...room}
          isFocused={isFocused}
          reading={reading}
          questionCount={questions.length}
        />
      ) : (
        <Summary questions={questions} answers={shown.answers} {...room} isFocused={isFocused} />
      )}
    </Box>
  );
}

/** Long enough to go on with a number that is typed. Who does not want to wait presses Enter. */
const NUMBER_REST_MS = 400;
/**
 * Two presses of Enter in less than this many milliseconds count as one.
 */
const ENTER_REST_MS = 300;

/**
 * A paste is text whatever it holds. Otherwise the first character must not be a control
 * character, which rules out escape sequences and an empty sequence.
 */
function isText({ ctrl, meta, paste, sequence }: KeypressEvent): boolean {
  return paste || (!ctrl && !meta && /^[^\x00-\x1f\x7f-\x9f]/.test(sequence));
}

/** Blanks and the numbers of the rows choose among these. */
function beginsOwnAnswer(key: KeypressEvent, { options }: UserQuestion): boolean {
  const { paste, sequence } = key;
  // With two options the rows 1 to 3 can be chosen, so "3" is a row and "4" begins a text.
  const isRow = /^[1-9]$/.test(sequence) && Number(sequence) <= options.length + 1;
  return paste || (isText(key) && !isRow && !/^\s/.test(sequence));
}

/** The options, the text of one's own, and for several answers the way on. */
function getRows({ options, multiSelect }: UserQuestion): Array<{ disabled?: boolean }> {
  // One more row than options, or two with several answers. The objects are empty because no row
  // is disabled; the search for the next row needs just their number.
  return Array.from({ length: options.length + (multiSelect ? 2 : 1) }, () => ({}));
}

function PageTitles({
  questions,
  page,
}: {
  questions: readonly UserQuestion[];
  page: number;
}): ReactNode {
  // The last title has the index `questions.length`, which is the page of the summary, so the same
  // comparison marks it.
  const titles = [...questions.map(({ header }) => sanitizeLine(header)), t('Submit')];
  return (
    <Box>
      <Text wrap="truncate">
        {titles.map((title, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two questions may have the same title.
          <Text key={index} {...(index === page && { bold: true, color: theme.text.accent })}>
            {`${index > 0 ? ' · ' : ''}${title}`}
          </Text>
        ))}
      </Text>
    </Box>
  );
}

interface Room {
  width: number;
  height: number;
  isFocused: boolean;
}

/** The question stays in sight, and so does the chosen row with all of its text. */
function QuestionPage({
  question,
  width,
  height,
  isFocused,
  reading,
  ...state
}: DialogState &
  Room & { question: UserQuestion; questionCount: number; reading: Reading }): ReactNode {
  const asked = wrapToFit(sanitizeLine(question.question), width);
  const blocks = drawAnswers(question, state, width);
  const rows = blocks.flat();
  // One that is taller than its room has it for itself, and its text scrolls below its first row.
  const active = blocks[state.row] ?? [];
  // The question gets what the answers leave, but at least half of the height, and no more than it
  // needs. With 12 rows, 20 of question and 3 of answers, it gets 9; with 10 rows of answers it
  // gets 6.
  const askedRows = Math.min(
    asked.length,
    Math.max(1, height - rows.length, Math.floor(height / 2)),
  );
  const visibleRows = Math.max(1, height - askedRows);
  // Kept between drawings, so the list scrolls on from where it stood. The start of the active
  // block is the count of rows above it: behind blocks of two and one rows it is 3.
  const offset = useRef(0);
  offset.current = followBlock(
    offset.current,
    {
      start: blocks.slice(0, state.row).flat().length,
      length: active.length,
    },
    rows.length,
    visibleRows,
  );
  // The keys make new scrolled rows for another question or answer, so each begins at its top.
  // Only the question gets `reading`: the text of a long answer does not count towards it.
  return (
    <>
      <ScrolledRows
        key={`question ${state.page}`}
        rows={asked.map(({ text }) => ({ text: applyStyle(text, 'bold') }))}
        height={askedRows}
        isFocused={isFocused}
        reading={reading}
      />
      {active.length > visibleRows && visibleRows > 1 ? (
        <>
          <DrawnRows rows={active.slice(0, 1)} />
          <ScrolledRows
            key={state.row}
            rows={active.slice(1)}
            height={visibleRows - 1}
            isFocused={isFocused}
          />
        </>
      ) : (
        <DrawnRows rows={rows.slice(offset.current, offset.current + visibleRows)} />
      )}
    </>
  );
}

/** The rows of each answer that can be chosen, in their order. */
function drawAnswers(
  { options, multiSelect }: UserQuestion,
  { page, row: activeRow, answers, questionCount }: DialogState & { questionCount: number },
  width: number,
): DrawnRow[][] {
  // A page without answers yet has no entry in these lists.
  const ticked = answers.multiSelectedOptions[page] ?? [];
  const typed = answers.customInputValues[page] ?? '';
  const isTyping = activeRow === options.length;
  const isCustomTicked = multiSelect && answers.isCustomTicked[page] === true;
  // The prefix stands on the first line, and later lines get as many blanks, so wrapped text stays
  // aligned. The width is reduced by the same length.
  const draw = (index: number, text: string, isChosen: boolean, prefix: string) => {
    const isStrong = index === activeRow || isChosen;
    const emphasize = (text: string) => (isStrong ? applyStyle(text, 'bold') : text);
    const color = isStrong ? theme.text.accent : theme.text.primary;
    return wrapToFit(text, width - prefix.length).map(({ text: line }, lineIndex) => ({
      text: emphasize(
        colorize((lineIndex === 0 ? prefix : ' '.repeat(prefix.length)) + line, color),
      ),
    }));
  };
  const prefixOf = (index: number, isTicked: boolean) =>
    getOptionPrefix(index + 1, index === activeRow, multiSelect, isTicked);
  const choices = options.map(({ label, description }, index) => {
    const isTicked = multiSelect && ticked.includes(label);
    // Marks the earlier choice when the user comes back to a page with a single answer.
    const isAnswer = !multiSelect && answers.selectedOptions[page] === label;
    const indent = getDescriptionIndent(index + 1, multiSelect);
    return [
      ...draw(
        index,
        sanitizeLine(label) + (isAnswer ? ' ✓' : ''),
        isTicked || isAnswer,
        prefixOf(index, isTicked),
      ),
      ...(description
        ? wrapToFit(sanitizeLine(description), width - indent).map(({ text: line }) => ({
            text: colorize(' '.repeat(indent) + line, theme.text.secondary),
          }))
        : []),
    ];
  });
  // An empty own answer shows its hint until it is marked; then the cursor stands alone, as the
  // hint would look like typed text.
  const cursor = isTyping ? '█' : '';
  const own = (typed || (isTyping ? '' : t('Something else'))) + cursor;
  // The way on has no number, because digits reach the options and the own answer but not this
  // row.
  return [
    ...choices,
    draw(options.length, own, isCustomTicked, prefixOf(options.length, isCustomTicked)),
    ...(multiSelect
      ? [
          draw(
            options.length + 1,
            describeWayOn(page, questionCount),
            false,
            activeRow > options.length ? '❯ ' : '  ',
          ),
        ]
      : []),
  ];
}

/**
 * Of three questions, pages 0 and 1 lead to the next question and page 2 to the summary. A single
 * question is submitted at once.
 */
function describeWayOn(page: number, questionCount: number): string {
  if (questionCount === 1) return t('Submit');
  return page < questionCount - 1 ? t('Next question') : t('Look over the answers');
}

export function getOptionPrefix(
  number: number,
  isActive: boolean,
  isMulti: boolean,
  isTicked: boolean,
): string {
  const box = isMulti ? (isTicked ? '[✓] ' : '[ ] ') : '';
  return `${isActive ? '❯ ' : '  '}${box}${number}. `;
}

/**
 * Must give the length of what `getOptionPrefix` returns, or descriptions no longer stand below
 * their labels. For option 3 with boxes: 2 for the mark, 4 for the box, 1 digit and 2 for the dot
 * and blank make 9.
 */
export function getDescriptionIndent(number: number, isMulti: boolean): number {
  return 2 + (isMulti ? 4 : 0) + String(number).length + 2;
}

function Summary({
  questions,
  answers,
  width,
  height,
  isFocused,
}: Room & { questions: readonly UserQuestion[]; answers: QuestionAnswers }): ReactNode {
  const collected = collectAnswers(questions, answers);
  const rows = questions.flatMap(({ question }, index) => {
    const answer = collected[index];
    // Several answers are joined into one text. A missing answer and an empty one both read as
    // "not answered".
    const text = typeof answer === 'string' ? answer : answer?.join(', ');
    return [
      ...wrapToFit(sanitizeLine(question), width).map(line => ({
        text: colorize(line.text, theme.text.secondary),
      })),
      ...wrapToFit(`  ${text ? sanitizeLine(text) : t('not answered')}`, width),
    ];
  });
  // One row is kept for "Submit", which is always marked because Enter has nothing else to choose
  // here.
  return (
    <>
      <ScrolledRows rows={rows} height={Math.max(1, height - 1)} isFocused={isFocused} />
      <Text bold color={theme.text.accent}>
        {`❯ ${t('Submit')}`}
      </Text>
    </>
  );
}
