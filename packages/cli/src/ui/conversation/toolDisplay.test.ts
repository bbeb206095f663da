/*
 * Checks the texts that rows of tool calls show: descriptions, results, repeated prompts and
 * elapsed times. Rows of calls that ran ahead and of ordinary calls are built by different
 * functions, so both are covered here.
 */
import { expect, test } from 'vitest';
import { isDescriptionRepeatedInPrompt } from '../components/messages/repeatedDescription.ts';
import { elapsedLabel } from '../components/messages/workStatus.ts';
import { buildSpeculativeToolDisplays } from './speculativeToolDisplays.ts';
import { mapToDisplay } from './toolDisplay.ts';

test('calls that ran ahead are described like others', () => {
  const path = '/'.padEnd(100, 'x');
  const calls = [{ name: 'read_file', args: { file_path: path } }, { name: 'list' }, {}];
  // The third call has neither name nor response, which leads to "unknown" and an empty result.
  const results = [{ response: { output: 'text' } }, { response: { error: 'No.' } }, undefined];
  expect(buildSpeculativeToolDisplays(calls, results)).toMatchObject([
    {
      callId: 'spec-read_file-0',
      description: `file_path: ${path.slice(0, 80)}`,
      status: 'Success',
      resultDisplay: 'text',
    },
    { callId: 'spec-list-1', description: 'list', status: 'Error', resultDisplay: 'No.' },
    { name: 'unknown', resultDisplay: '' },
  ]);
});

test.each([
  [{ command: 'sleep 30', timeout: 2_000 }, 'sleep 30'],
  [{ file_path: 'a.txt', old_string: 'x' }, 'a.txt'],
  [{ command: 7, n: 1 }, 'command: 7, n: 1'],
])('a call that its tool refused, %o, is shown as %j', (args, description) => {
  const request = { callId: '1', name: 'tool', args, prompt_id: '', isClientInitiated: false };
  // There is no invocation in the record, so the description has to come from the raw arguments.
  const { tools } = mapToDisplay([{ status: 'validating', request }]);
  expect(tools).toMatchObject([{ description }]);
});

// The values must be strings and stand in the prompt in quotes, in whatever order; a bare x or a
// number is not enough.
test.each([
  ['{}', '', false],
  ['{"a":"x"}', '"x"', true],
  ['{"a":"x","b":"y"}', '"y"\nrest\n"x"', true],
  ['{"a":1}', '1', false],
  ['{"a":"x"}', 'x', false],
  ['["x"]', '"x"', false],
  ['plain', '"plain"', false],
])('%s only repeats %j: %s', (description, prompt, expected) => {
  expect(isDescriptionRepeatedInPrompt(description, prompt)).toBe(expected);
});

test.each([
  [{ startTime: 1000 }, '1s'],
  [{ startTime: 5000 }, '0s'],
  [{ startTime: 0, endTime: 61_500 }, '1m 1s'],
  [{ fallbackElapsedMs: 3_600_000 }, '1h'],
  [{}, ''],
])('%o took %s', (row, label) => {
  // Now is 2999: a start at 1000 gives 1999 ms, shown as 1s, and a start in the future gives 0s.
  // An end time takes the place of now.
  expect(elapsedLabel({ status: 'running', ...row }, 2999)).toBe(label);
});
