/*
 * Checks when the last entry of a history holds questions that can be put to the user again. Each
 * row's calls are wrapped as parts and tried twice: as a model's entry, where the number of calls
 * returned must match, and as a user's entry, which must give nothing.
 */
import { expect, test } from 'vitest';
import type { FunctionCall } from './contentTypes.ts';
import { findRestorableAskUserQuestion } from './pendingQuestions.ts';

const option = { label: 'Yes', description: 'Do it' };
const question = { question: 'Now?', header: 'When', options: [option, option] };
const ask = (questions: unknown[], id: string | undefined = 'q'): FunctionCall => ({
  ...(id && { id }),
  name: 'ask_user_question',
  args: { questions },
});
/**
 * Calls without an id are dropped before tool names are compared, so this one neither spoils a
 * question beside it nor counts itself.
 */
const withoutId: FunctionCall = { name: 'edit', args: {} };

test.each<[string, FunctionCall[], number]>([
  ['one question', [ask([question])], 1],
  ['a call without an id beside it', [ask([question]), withoutId], 1],
  ['another tool beside it', [ask([question]), { ...withoutId, id: 'e' }], 0],
  ['five questions', [ask(Array.from({ length: 5 }, () => question))], 0],
  ['one option', [ask([{ ...question, options: [option] }])], 0],
  ['a switch that is none', [ask([{ ...question, multiSelect: 'yes' }])], 0],
  ['no call with an id', [withoutId], 0],
])('%s', (_name, calls, count) => {
  const parts = calls.map(functionCall => ({ functionCall }));
  expect(findRestorableAskUserQuestion({ role: 'model', parts })?.length ?? 0).toBe(count);
  expect(findRestorableAskUserQuestion({ role: 'user', parts })).toBeUndefined();
});
