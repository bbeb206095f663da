/*
 * Brings the questions in a call's arguments into one form, trying several member names for each
 * text. A question without words is kept under a fixed text, but an option without a label is
 * dropped.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getFirstString } from '../events/accessors.ts';

export interface UserQuestion {
  header?: string;
  question: string;
  options: { label: string; description?: string }[];
  /**
   * The record as given, where options that were dropped can still be found.
   */
  raw: Readonly<Record<string, unknown>>;
}

/** What the agent wants to know of its user, from the arguments of the call. */
export function extractAskUserQuestions(input: unknown): UserQuestion[] {
  const questions = readMember(input, 'questions');
  if (!Array.isArray(questions)) return [];
  return questions.filter(isRecord).map(raw => {
    const header = getFirstString(raw, ['header', 'title', 'label']);
    const options = raw['options'];
    return {
      ...(header && { header }),
      question: getFirstString(raw, ['question', 'prompt', 'text']) ?? 'Question',
      options: Array.isArray(options)
        ? options.filter(isRecord).flatMap(option => normalizeQuestionOption(option) ?? [])
        : [],
      raw,
    };
  });
}

/**
 * Gives undefined without a label, which the caller's `?? []` turns into no option at all. `{
 * value: 'yes' }` is enough for the label "yes".
 */
function normalizeQuestionOption(option: unknown) {
  const label = getFirstString(option, ['label', 'title', 'name', 'value']);
  const description = readText(option, 'description');
  return label === undefined ? undefined : { label, ...(description && { description }) };
}
