/*
 * Pins down what a fork is given of a conversation and what it may ask for: the part of the
 * history, the opening messages, the list of tools and the paths found in arguments. Small
 * histories are built from the helpers below and compared as whole values. The last test differs
 * in that it works on state kept between calls, so the order of its saves and reads matters.
 */
import { expect, test } from 'vitest';
import type { Content } from '../../engine/content/contentTypes.ts';
import { wrapSystemReminder } from '../../engine/content/systemReminderTags.ts';
import {
  getCacheSafeParams,
  saveCacheSafeParams,
} from '../../engine/conversation/cacheSafeParams.ts';
import { selectForkHistory, takeRecentHistory, writeOutCalls } from './forkHistory.ts';
import { buildForkedMessages } from './forkMessages.ts';
import { validateForkToolList } from './forkToolList.ts';
import { extractFilePathsFromArgs } from './writtenPaths.ts';

const user = (text: string): Content => ({ role: 'user', parts: [{ text }] });
const model = (text: string): Content => ({ role: 'model', parts: [{ text }] });
/**
 * Has the role of the user but holds a result, so it must not count as the beginning of a turn.
 */
const response: Content = {
  role: 'user',
  parts: [{ functionResponse: { name: 'a', response: { output: 'b' } } }],
};

test('a fork takes over whole turns of the user', () => {
  const start = user(wrapSystemReminder('start'));
  // The user speaks at index 1 and 3; the entry at 0 is only a reminder.
  const history = [start, user('one'), model('1'), user('two'), model('2'), response, model('3')];
  expect(selectForkHistory(history)).toEqual(history);
  // One turn back from the end begins at index 3.
  expect(selectForkHistory(history, 1)).toEqual(history.slice(3));
  // More turns than there are: it falls back to the first one at index 1, which leaves out the
  // reminder.
  expect(selectForkHistory(history, 9)).toEqual(history.slice(1));
  // Neither a reminder, a result nor blank text begins a turn, so nothing is left.
  expect(selectForkHistory([start, response, user(' ')], 1)).toEqual([]);
  expect(selectForkHistory(history)[1]).not.toBe(history[1]);
});

test('a question gets the end of the conversation, from a prompt or at least from an answer on', () => {
  const history = [user('one'), model('1'), user('two'), model('2'), response, model('3')];
  expect(takeRecentHistory(history, 9)).toEqual(history);
  // The last five entries begin with the answer "1", which is dropped because a prompt follows it.
  expect(takeRecentHistory(history, 5)).toEqual(history.slice(2));
  // The last three hold no prompt. They are kept from the answer "2" on, and an added user entry
  // comes first.
  const [first, ...rest] = takeRecentHistory(history, 3);
  expect(first?.role).toBe('user');
  expect(rest).toEqual(history.slice(3));
  expect(takeRecentHistory([response], 3)).toEqual([]);
});

test('a model without tools reads what the calls have brought', () => {
  const call = { functionCall: { id: '1', name: 'a', args: { x: 1 } } };
  // The result is text already, so it appears as b and not as "b" in quotes.
  expect(writeOutCalls([user('one'), { role: 'model', parts: [call] }, response])).toEqual([
    user('one'),
    model('[Call of a: {"x":1}]'),
    user('[Result of a]\nb'),
  ]);
});

test('a fork finds each call of the last answer answered, and knows nothing of the other tasks', () => {
  const call = (id: string) => ({ functionCall: { id, name: 'agent', args: { prompt: id } } });
  const [answer, task] = buildForkedMessages(
    'look',
    { role: 'model', parts: [call('1'), call('2')] },
    ['glob'],
    'Be quick.',
  );
  // The prompts "1" and "2" are emptied, for they are the tasks of the forks.
  expect(answer?.parts?.map(part => part.functionCall?.args)).toEqual([{}, {}]);
  // The undefined at the end belongs to the text part with the task, which follows the two
  // results.
  expect(task?.parts?.map(part => part.functionResponse?.id)).toEqual(['1', '2', undefined]);
  expect(task?.parts?.at(-1)?.text).toMatch(/glob[\s\S]*Be quick\.[\s\S]*look$/);
  expect(buildForkedMessages('look', model('x'), undefined, undefined)).toEqual([]);
});

// Undefined stands for an accepted list. Of the refused patterns, "mcp____x*" has an empty server
// name, "mcp__github*" lacks the second "__", and "mcp__a__*b*" has a star before its end.
test.each([
  [['edit', 'mcp__*', 'mcp__github__read_*', 'mcp__github__*'], undefined],
  ['edit', 'must be an array'],
  [[' edit'], 'must be an array'],
  [['*'], 'does not accept'],
  [['read_*'], 'wildcard entries'],
  [['mcp____x*'], 'wildcard entries'],
  [['mcp__github*'], 'wildcard entries'],
  [['mcp__a__*b*'], 'wildcard entries'],
])('the tools %j of a fork: %s', (tools, fault) => {
  const found = validateForkToolList(tools);
  if (fault) expect(found).toContain(fault);
  else expect(found).toBeUndefined();
});

test('files are found in arguments of any shape', () => {
  const args = {
    file_path: 'a',
    edits: [{ target: 'b', text: 'no' }, { target: 'a' }],
    content: 'c',
  };
  // The names of the keys decide: "text" and "content" don't match. The second "a" is dropped as a
  // duplicate.
  expect(extractFilePathsFromArgs(args)).toEqual(['a', 'b']);
});

test('who asks beside the conversation gets a copy of its beginning, and only of the own session', () => {
  const settings = { systemInstruction: 'Help.', tools: [{ functionDeclarations: [] }] };
  saveCacheSafeParams(settings, [user('one')], 'm', 's');
  const first = getCacheSafeParams('s');
  // A new array with equal content must not raise the version; only the changed instruction
  // further down does, by one.
  saveCacheSafeParams({ ...settings, tools: [{ functionDeclarations: [] }] }, [], 'm', 's');
  expect(getCacheSafeParams()?.version).toBe(first?.version);
  saveCacheSafeParams({ ...settings, systemInstruction: 'Rest.' }, [], 'm', 's');
  expect(getCacheSafeParams()?.version).toBe(first!.version + 1);
  expect(getCacheSafeParams('other')).toBeNull();
  expect(first?.generationConfig.tools).not.toBe(settings.tools);
});
