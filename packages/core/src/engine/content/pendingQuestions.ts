/** A question that was open when a session ended can be shown again when it goes on. */
import { ToolNames } from '../../tools/base/toolNames.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { isFilledText } from '../../utils/text/isFilledText.ts';
import type { Content, FunctionCall } from './contentTypes.ts';

/** Gives the arguments back unchanged when the question tool can work with them. */
export function parseAskUserQuestionParams(
  args: Record<string, unknown> | undefined,
): Record<string, unknown> | undefined {
  const questions = args?.['questions'];
  return isListOf(questions, 1, 4, isQuestion) ? args : undefined;
}

/** The calls of the last entry, when it does nothing but ask the user. */
export function findRestorableAskUserQuestion(
  lastEntry: Content | undefined,
): FunctionCall[] | undefined {
  if (lastEntry?.role !== 'model') return undefined;
  const calls = (lastEntry.parts ?? [])
    .map(part => part.functionCall)
    .filter(call => call !== undefined)
    .filter(call => call.id);
  const areQuestions = calls.every(
    ({ name, args }) => name === ToolNames.ASK_USER_QUESTION && parseAskUserQuestionParams(args),
  );
  return calls.length > 0 && areQuestions ? calls : undefined;
}

function isQuestion(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { question, header, options, multiSelect } = value;
  return (
    isFilledText(question) &&
    isFilledText(header) &&
    isListOf(options, 2, 4, isOption) &&
    (multiSelect === undefined || typeof multiSelect === 'boolean')
  );
}

function isOption(value: unknown): boolean {
  return isRecord(value) && isFilledText(value['label']) && isFilledText(value['description']);
}

function isListOf(
  value: unknown,
  min: number,
  max: number,
  isMember: (member: unknown) => boolean,
): boolean {
  return (
    Array.isArray(value) && value.length >= min && value.length <= max && value.every(isMember)
  );
}
