import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Reading } from '../../../text/reading.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapToFit } from '../../markdown/fitRows.ts';
import { ScrolledRows } from './ScrolledRows.tsx';

interface ConfirmStepProps {
  width: number;
  /** How many rows of the screen it may take, all in all. */
  height: number;
  /** What is going to happen, with the names of what is lost. */
  question: string;
  /** What the user says yes to: "Delete the session". */
  yesLabel: string;
  onAnswer: (isConfirmed: boolean) => void;
}

/** Stands before anything is deleted or overwritten. Return alone changes nothing, nor does Escape. */
export function ConfirmStep({
  width,
  height,
  question,
  yesLabel,
  onAnswer,
}: ConfirmStepProps): ReactNode {
  const [reading] = useState(() => new Reading());
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onAnswer(false);
    },
    { isActive: true },
  );
  const answers = [
    { key: 'yes', value: true, label: yesLabel },
    { key: 'no', value: false, label: t('No') },
  ];
  return (
    <>
      <ScrolledRows
        rows={wrapToFit(makeVisible(question), width)}
        height={Math.max(1, height - answers.length)}
        isFocused
        reading={reading}
      />
      <RadioButtonSelect
        items={answers}
        initialIndex={1}
        onSelect={isYes => (!isYes || reading.takesYes()) && onAnswer(isYes)}
        leavesPageKeys
      />
    </>
  );
}
