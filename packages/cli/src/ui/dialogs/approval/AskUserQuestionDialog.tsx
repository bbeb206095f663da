import type { UserQuestion } from '@tarn-code/core/tools/base/toolTypes';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { Box, Text } from 'ink';
import { type ReactNode, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { applyLineInputKey } from '../../components/shared/lineInput.ts';
import { findNextEnabledIndex } from '../../components/shared/listSelection.ts';
import { getSoftwareCursorBackground } from '../../components/shared/softwareCursor.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { theme } from '../../themes/semanticColors.ts';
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
  isFocused: boolean;
  /** The answers by the place of their question. */
  onSubmit: (answers: Record<string, string | string[]>) => void;
}

interface DialogState {
  /** Behind the last question stands the summary. */
  page: number;
  row: number;
  answers: QuestionAnswers;
}

/** Puts the questions of the agent to the user, one on each page. */
export function AskUserQuestionDialog({
  questions,
  width,
  isFocused,
  onSubmit,
}: AskUserQuestionDialogProps): ReactNode {
  const [shown, setShown] = useState<DialogState>({ page: 0, row: 0, answers: NO_ANSWERS });
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(shown);
  const change = (next: Partial<DialogState>) => {
    current.current = { ...current.current, ...next };
    setShown(current.current);
  };
  const submit = () => onSubmit(collectAnswers(questions, current.current.answers));
  const turnPage = (step: number) => {
    const pageCount = questions.length === 1 ? 1 : questions.length + 1;
    const page = current.current.page + step;
    if (page >= 0 && page < pageCount) change({ page, row: 0 });
  };
  const finishPage = () => (questions.length === 1 ? submit() : turnPage(1));

  const choose = (question: UserQuestion, row: number) => {
    const { page, answers } = current.current;
    const option = question.options[row];
    if (option) {
      change({ row, answers: chooseOption(answers, page, option.label, question.multiSelect) });
      if (!question.multiSelect) finishPage();
    } else if (question.multiSelect) {
      // The typed text is ticked as soon as there is one.
      finishPage();
    } else if (answers.customInputValues[page]?.trim()) {
      change({ answers: chooseCustomInput(answers, page) });
      finishPage();
    }
  };

  const handleKey = (key: KeypressEvent) => {
    const { page, row, answers } = current.current;
    const question = questions[page];
    if (key.name === 'tab') return turnPage(key.shift ? -1 : 1);
    if (key.name === 'left') return turnPage(-1);
    if (key.name === 'right') return turnPage(1);
    if (!question) {
      if (keyMatchers.submit(key)) submit();
      return;
    }
    const rows = getRows(question);
    if (keyMatchers.selectionUp(key)) change({ row: findNextEnabledIndex(rows, row, 'up') });
    else if (keyMatchers.selectionDown(key)) {
      change({ row: findNextEnabledIndex(rows, row, 'down') });
    } else if (keyMatchers.submit(key)) choose(question, row);
    else if (row === question.options.length) {
      const text = applyLineInputKey(answers.customInputValues[page] ?? '', key);
      if (text !== undefined) change({ answers: changeCustomInput(answers, page, text) });
    } else if (key.sequence === ' ') choose(question, row);
    else if (/^[1-9]$/.test(key.sequence)) {
      const target = Number(key.sequence) - 1;
      if (target < question.options.length) choose(question, target);
      else if (target === question.options.length) change({ row: target });
    }
  };
  useKeypress(handleKey, { isActive: isFocused });

  const question = questions[shown.page];
  return (
    <Box flexDirection="column" width={width}>
      {questions.length > 1 && <PageTitles questions={questions} page={shown.page} />}
      {question ? (
        <QuestionPage question={question} {...shown} isLast={questions.length === 1} />
      ) : (
        <Summary questions={questions} answers={shown.answers} />
      )}
    </Box>
  );
}

/** The options, the text of one's own, and for several answers the way on. */
function getRows({ options, multiSelect }: UserQuestion): Array<{ disabled?: boolean }> {
  return Array.from({ length: options.length + (multiSelect ? 2 : 1) }, () => ({}));
}

function PageTitles({
  questions,
  page,
}: {
  questions: readonly UserQuestion[];
  page: number;
}): ReactNode {
  const titles = [...questions.map(({ header }) => sanitizeLine(header)), t('Submit')];
  return (
    <Box marginBottom={1}>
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

function QuestionPage({
  question,
  page,
  row: activeRow,
  answers,
  isLast,
}: DialogState & { question: UserQuestion; isLast: boolean }): ReactNode {
  const { options, multiSelect } = question;
  const ticked = answers.multiSelectedOptions[page] ?? [];
  const typed = answers.customInputValues[page] ?? '';
  const isTyping = activeRow === options.length;
  return (
    <>
      <Box marginBottom={1}>
        <Text bold>{sanitizeLine(question.question)}</Text>
      </Box>
      {options.map(({ label, description }, index) => {
        const isTicked = multiSelect && ticked.includes(label);
        const isAnswer = !multiSelect && answers.selectedOptions[page] === label;
        const isActive = index === activeRow;
        return (
          <Box key={label} flexDirection="column">
            <OptionText isActive={isActive} isChosen={isTicked || isAnswer}>
              {getOptionPrefix(index + 1, isActive, multiSelect, isTicked)}
              {sanitizeLine(label)}
              {isAnswer ? ' ✓' : ''}
            </OptionText>
            {description && (
              <Box paddingLeft={getDescriptionIndent(index + 1, multiSelect)}>
                <Text dimColor>{sanitizeLine(description)}</Text>
              </Box>
            )}
          </Box>
        );
      })}
      <OptionText
        isActive={isTyping}
        isChosen={multiSelect && answers.isCustomTicked[page] === true}
      >
        {getOptionPrefix(
          options.length + 1,
          isTyping,
          multiSelect,
          answers.isCustomTicked[page] === true,
        )}
        {typed || (isTyping ? '' : t('Something else'))}
        {isTyping && <Text backgroundColor={getSoftwareCursorBackground()}> </Text>}
      </OptionText>
      {multiSelect && (
        <OptionText isActive={activeRow > options.length} isChosen={false}>
          {activeRow > options.length ? '❯ ' : '  '}
          {isLast ? t('Submit') : t('Next question')}
        </OptionText>
      )}
    </>
  );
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

export function getDescriptionIndent(number: number, isMulti: boolean): number {
  return 2 + (isMulti ? 4 : 0) + String(number).length + 2;
}

function OptionText({
  isActive,
  isChosen,
  children,
}: {
  isActive: boolean;
  isChosen: boolean;
  children: ReactNode;
}): ReactNode {
  const isStrong = isActive || isChosen;
  return (
    <Text bold={isStrong} color={isStrong ? theme.text.accent : theme.text.primary}>
      {children}
    </Text>
  );
}

function Summary({
  questions,
  answers,
}: {
  questions: readonly UserQuestion[];
  answers: QuestionAnswers;
}): ReactNode {
  const collected = collectAnswers(questions, answers);
  return (
    <>
      {questions.map(({ question }, index) => {
        const answer = collected[index];
        const text = typeof answer === 'string' ? answer : answer?.join(', ');
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a question may be asked twice.
          <Box key={index} flexDirection="column">
            <Text color={theme.text.secondary}>{sanitizeLine(question)}</Text>
            <Text>{`  ${text ? sanitizeLine(text) : t('not answered')}`}</Text>
          </Box>
        );
      })}
      <Box marginTop={1}>
        <Text bold color={theme.text.accent}>
          {`❯ ${t('Submit')}`}
        </Text>
      </Box>
    </>
  );
}
