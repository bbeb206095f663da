/** Questions of the agent that want a choice or own words, and no yes. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { sanitizeDisplayText } from '../text/guards.ts';

export interface UserQuestion {
  header: string;
  question: string;
  /** Under this key the answer goes back. */
  answerKey: string;
  options: ReadonlyArray<{ label: string; description: string }>;
  isMultiple: boolean;
}

/** Nothing when the request asks for a permission. */
export function readUserQuestions(toolCall: unknown): UserQuestion[] | undefined {
  if (readText(readMember(toolCall, '_meta'), 'tarnInteractionKind') !== 'user_question') {
    return undefined;
  }
  const given = readMember(readMember(toolCall, 'rawInput'), 'questions');
  if (!Array.isArray(given)) return [];
  return given.filter(isRecord).map((question, index) => {
    const options = question['options'];
    return {
      header: readText(question, 'header') ?? '',
      question: readText(question, 'question') ?? '',
      answerKey: String(index),
      options: (Array.isArray(options) ? options : []).flatMap(option => {
        const label = readText(option, 'label');
        return label ? [{ label, description: readText(option, 'description') ?? '' }] : [];
      }),
      isMultiple: question['multiSelect'] === true,
    };
  });
}

export function describeUserQuestion({ question, options, isMultiple }: UserQuestion): string {
  const lines = options.map(({ label, description }, index) => {
    const text = description ? `${label}: ${description}` : label;
    return `${index + 1}. ${sanitizeDisplayText(text, 500).replaceAll('\n', ' ')}`;
  });
  const hint = isMultiple
    ? 'Answer with one or more numbers ("1, 3"), or in your own words.'
    : 'Answer with a number, or in your own words.';
  const asked = sanitizeDisplayText(question, 2_000);
  return options.length > 0 ? [asked, lines.join('\n'), hint].join('\n\n') : asked;
}

/** The chosen labels. Nothing for own words. */
export function readChoice(
  text: string,
  { options, isMultiple }: UserQuestion,
): string | undefined {
  const words = text.trim();
  const named = options.find(({ label }) => label.toLowerCase() === words.toLowerCase());
  if (named) return named.label;
  if (!/^\d{1,2}(?:[\s,，、]+\d{1,2})*[.]?$/.test(words)) return undefined;
  const numbers = [...new Set(words.match(/\d+/g)?.map(Number))];
  const chosen = numbers.flatMap(number => options[number - 1]?.label ?? []);
  const isValid = chosen.length === numbers.length && (isMultiple || chosen.length === 1);
  return isValid ? chosen.join(', ') : undefined;
}
