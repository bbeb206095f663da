/*
 * Runs rows of finished calls through the failure guard and checks both of its outcomes: the loop
 * type after the fifth equal failure and the advice that is due from the third. All calls of a row
 * share one state, which `noteFinishedToolCall` updates and the other two functions then read.
 */
import { expect, test } from 'vitest';
import {
  createRepeatedToolFailureGuardState,
  findRepeatedFailureLoop,
  noteFinishedToolCall,
  type ToolFailure,
  takeRepeatedFailureAdvice,
} from './repeatedToolCalls.ts';

/**
 * Has to begin like the guard's own advice, which is how the guard recognizes it and cuts it off
 * before comparing reasons.
 */
const ADVICE = 'The same call has now failed 3 times in the same way.';
const badArguments = (message: string): ToolFailure => ({ type: 'invalid_tool_params', message });

test.each<[string, Array<[at: number, failure?: ToolFailure]>, string | undefined, boolean]>([
  [
    'the same invalid arguments, in different calls',
    [1, 2, 3, 4, 5].map(at => [at, badArguments('path is missing')]),
    'invalid_tool_params_stagnation',
    true,
  ],
  [
    'the same, when the answers have given the advice already',
    [1, 2, 3, 4, 5].map(at => [at, badArguments(`path is missing\n\n${at > 2 ? ADVICE : ''}`)]),
    'invalid_tool_params_stagnation',
    false,
  ],
  [
    'one call that fails with ever new texts',
    [1, 2, 3, 4, 5].map(at => [0, { message: `after ${at} ms` }]),
    'repeated_tool_execution_failure',
    true,
  ],
  [
    'different calls that fail',
    [1, 2, 3, 4, 5].map(at => [at, { message: 'no' }]),
    undefined,
    false,
  ],
  [
    'a success in between',
    [[0, { message: 'no' }], [0, { message: 'no' }], [1], [0, { message: 'no' }]],
    undefined,
    false,
  ],
])('%s', (_name, calls, loop, isAdvised) => {
  const state = createRepeatedToolFailureGuardState();
  // `at` becomes the argument, so equal numbers mean the same call. Invalid arguments are matched
  // by their reason instead, other failures by the call and not by the message.
  for (const [at, failure] of calls) noteFinishedToolCall(state, 'edit', { at }, failure);
  expect(findRepeatedFailureLoop(state)).toBe(loop);
  expect(takeRepeatedFailureAdvice(state) !== undefined).toBe(isAdvised);
  // Taking the advice clears it until another failure is noted.
  expect(takeRepeatedFailureAdvice(state)).toBeUndefined();
});
