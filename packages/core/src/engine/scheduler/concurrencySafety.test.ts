/*
 * Checks which calls may run side by side, judged by name, kind and shell command, and how a list
 * is cut into batches.
 */
import { expect, test } from 'vitest';
import type { Kind } from '../../tools/base/toolTypes.ts';
import { isToolCallConcurrencySafe, partitionByConcurrencySafety } from './concurrencySafety.ts';

// `agent` passes by name whatever its kind; a command that is no string fails unread.
test.each<[string, Kind | undefined, object, boolean]>([
  ['read_file', 'read', {}, true],
  ['web_fetch', 'fetch', {}, true],
  ['todo_write', 'think', {}, false],
  ['agent', 'other', {}, true],
  ['run_shell_command', 'execute', { command: 'git status' }, true],
  ['run_shell_command', 'execute', { command: 'git status && rm x' }, false],
  ['run_shell_command', 'execute', { command: ['ls'] }, false],
  ['anything', undefined, {}, false],
])('%s of kind %s with %j: %s', (name, kind, args, isSafe) => {
  expect(isToolCallConcurrencySafe(name, kind, { ...args })).toBe(isSafe);
});

test('safe neighbours form one batch, every other call its own', () => {
  // Capitals sort before 'a', so X and Y are unsafe and stay apart though neighbours.
  const batches = partitionByConcurrencySafety(['a', 'b', 'X', 'Y', 'c'], call => call >= 'a');
  expect(batches.map(({ calls }) => calls.join(''))).toEqual(['ab', 'X', 'Y', 'c']);
});
