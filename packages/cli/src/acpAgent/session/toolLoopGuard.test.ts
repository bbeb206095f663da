/*
 * Feeds the guard a series of answers, each a list of call results, and checks its verdict after
 * the last one and the note it leaves.
 */
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';
import { expect, test } from 'vitest';
import { ToolLoopGuard } from './toolLoopGuard.ts';

const wrong = (name: string) => ({
  request: { name },
  response: { errorType: ToolErrorType.INVALID_TOOL_PARAMS, error: new Error('No such line') },
});
const right = (name: string) => ({ request: { name }, response: {} });

test.each([
  ['wrong calls in five answers', Array(5).fill([wrong('edit')]), true],
  ['many wrong calls in one answer', [Array(9).fill(wrong('edit'))], false],
  [
    'a call that works in between',
    [...Array(4).fill([wrong('edit')]), [right('edit')], ...Array(4).fill([wrong('edit')])],
    false,
  ],
  ['other tools that work', Array(5).fill([wrong('edit'), right('ls')]), true],
  ['mistakes with two tools', Array(4).fill([wrong('edit'), wrong('ls')]), false],
])('%s', (_name, answers, isStuck) => {
  const guard = new ToolLoopGuard({ getLlmClient: () => undefined });
  // isStuck is an arrow function held in a field, so map can call it without losing the guard.
  expect(answers.map(guard.isStuck).at(-1)).toBe(isStuck);
  // Without a stop the note is undefined, and so is the optional chain, never false.
  expect(guard.note?.includes('edit correctly: No such line')).toBe(isStuck || undefined);
});
