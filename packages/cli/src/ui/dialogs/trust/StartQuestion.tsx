/*
 * Draws a question with scrolling text above a list of answers, and decides which keys count as an
 * answer. A typing guard catches a prompt that was begun too early, and a shared `Reading` has a
 * say in whether anything but the refusal is accepted. Escape refuses at once, past both of them;
 * interrupt and end of input leave without an answer.
 */
import { type ReactNode, useState } from 'react';
import { Reading } from '../../../text/reading.ts';
import { FRAME_COLUMNS } from '../../components/shared/Frame.tsx';
import { applyLineInputKey } from '../../components/shared/lineInput.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keepForPrompt } from '../../input/earlyInputCapture.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { fitRows } from '../../markdown/fitRows.ts';
import { wrapRows, wrapText } from '../../markdown/wrapText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { MIN_QUESTION_COLUMNS, TooLow } from '../parts/TooLow.tsx';
import { describeTextAside } from '../parts/textAside.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';
import type { QuestionProps } from './askBeforeStart.tsx';

interface StartQuestionProps<Answer> extends QuestionProps<Answer> {
  title: string;
  /** What it is about, with nothing hidden in it, and then what follows from the answers. */
  texts: readonly string[];
  /**
   * The labels also serve as keys in the list, so they must differ from each other.
   */
  options: ReadonlyArray<{ value: Answer; label: string }>;
  /** What Escape stands for. */
  refusal: Answer;
}

/** Asked before anything of the project counts. */
export function StartQuestion<Answer>(props: StartQuestionProps<Answer>): ReactNode {
  const { title, texts, options, refusal, width, height, onAnswer, onLeave } = props;
  /** The beginning of a prompt that waits for the answer. */
  const [aside, setAside] = useState('');
  const guard = useTypingGuard({
    isActive: true,
    takesText: false,
    onPromptKey: key => {
      // The key is kept for the later prompt and also applied to the text shown in the status
      // line. A call without a key empties that text.
      if (key) keepForPrompt(key);
      setAside(text => (key && applyLineInputKey(text, key)) ?? '');
    },
  });
  // Created once and handed to both views, so it outlasts a switch between the question and
  // `TooLow`.
  const [reading] = useState(() => new Reading());
  // Stands before the early return below, so refusing and leaving also work in a window too small
  // for the question.
  useKeypress(
    key => {
      if (keyMatchers.interrupt(key) || keyMatchers.endOfInput(key)) onLeave();
      else if (keyMatchers.escape(key)) onAnswer(refusal);
    },
    { isActive: true },
  );
  const choose = (answer: Answer) => {
    // Refusing from the list needs only the open guard; any other answer needs the consent of
    // `reading` as well.
    if (guard.isOpen() && (answer === refusal || reading.takesYes())) onAnswer(answer);
  };
  // The title and a row of what it is about.
  if (height < options.length + 2 || width < MIN_QUESTION_COLUMNS)
    return <TooLow reading={reading} />;
  return (
    <DialogFrame
      title={title}
      width={width}
      height={height}
      borderColor={theme.status.warning}
      minBodyRows={options.length + 3}
      status={aside ? { text: describeTextAside(aside, width - FRAME_COLUMNS) } : undefined}
    >
      {room => {
        // Wrapped here and not further down, because the number of finished rows decides whether a
        // blank one fits.
        const lines = texts.flatMap(text => wrapText(text, room.width));
        const rows = fitRows(
          lines.flatMap(line => wrapRows(line, room.width, { hard: true })),
          room.width,
        );
        // The options get their rows first: with 10 rows and 3 options, 7 are left for the text.
        // The blank row follows only if the text needs fewer than that.
        const free = Math.max(1, room.rows - options.length);
        return (
          <>
            <ScrolledRows rows={rows} height={free} isFocused reading={reading} />
            {rows.length < free && <Text> </Text>}
            <RadioButtonSelect
              items={options.map(option => ({ key: option.label, ...option }))}
              isFocused={guard.takesKeys}
              onSelect={choose}
              leavesPageKeys
            />
          </>
        );
      }}
    </DialogFrame>
  );
}
