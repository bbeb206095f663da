/** What the user has chosen and typed so far, each list by the place of the question. */
import type { UserQuestion } from '@tarn-code/core/tools/base/toolTypes';

export interface QuestionAnswers {
  /** The answer to a question that takes only one. */
  selectedOptions: Readonly<Record<number, string>>;
  multiSelectedOptions: Readonly<Record<number, readonly string[]>>;
  customInputValues: Readonly<Record<number, string>>;
  /** Whether the typed text is one of several answers. */
  isCustomTicked: Readonly<Record<number, boolean>>;
}

export const NO_ANSWERS: QuestionAnswers = {
  selectedOptions: {},
  multiSelectedOptions: {},
  customInputValues: {},
  isCustomTicked: {},
};

/** Chooses an option, or takes one of several back. */
export function chooseOption(
  answers: QuestionAnswers,
  question: number,
  label: string,
  isMulti: boolean,
): QuestionAnswers {
  if (!isMulti) {
    return { ...answers, selectedOptions: { ...answers.selectedOptions, [question]: label } };
  }
  const ticked = answers.multiSelectedOptions[question] ?? [];
  const changed = ticked.includes(label) ? ticked.filter(it => it !== label) : [...ticked, label];
  return {
    ...answers,
    multiSelectedOptions: { ...answers.multiSelectedOptions, [question]: changed },
  };
}

export function changeCustomInput(
  answers: QuestionAnswers,
  question: number,
  text: string,
): QuestionAnswers {
  if (text === (answers.customInputValues[question] ?? '')) return answers;
  return {
    ...answers,
    customInputValues: { ...answers.customInputValues, [question]: text },
    isCustomTicked: { ...answers.isCustomTicked, [question]: text.trim() !== '' },
  };
}

/** The typed text is the only answer. */
export function chooseCustomInput(answers: QuestionAnswers, question: number): QuestionAnswers {
  const { [question]: _, ...selectedOptions } = answers.selectedOptions;
  return { ...answers, selectedOptions };
}

/** In the form that the tool takes. Questions without an answer are left out. */
export function collectAnswers(
  questions: readonly UserQuestion[],
  answers: QuestionAnswers,
): Record<string, string | string[]> {
  const collected: Record<string, string | string[]> = {};
  for (const [index, { multiSelect, options }] of questions.entries()) {
    const typed = answers.customInputValues[index]?.trim() ?? '';
    if (multiSelect) {
      const ticked = answers.multiSelectedOptions[index] ?? [];
      const chosen = options.map(({ label }) => label).filter(label => ticked.includes(label));
      if (typed && answers.isCustomTicked[index]) chosen.push(typed);
      if (chosen.length > 0) collected[index] = chosen;
    } else {
      const answer = answers.selectedOptions[index] ?? typed;
      if (answer) collected[index] = answer;
    }
  }
  return collected;
}
