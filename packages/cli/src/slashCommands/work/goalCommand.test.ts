/*
 * Checks `parseGoalCommand`: a keyword alone is a command, with more words after it the whole text
 * is an objective, and `set` makes even a keyword one.
 */
import { expect, test } from 'vitest';
import { parseGoalCommand } from './goalCommand.ts';

test.for([
  ['', { kind: 'status' }],
  ['stop', { kind: 'clear' }],
  ['stop the leaks', { kind: 'set', objective: 'stop the leaks' }],
  ['pause', { kind: 'pause' }],
  ['set pause', { kind: 'set', objective: 'pause' }],
  ['edit  all tests pass', { kind: 'edit', objective: 'all tests pass' }],
  ['edit', { kind: 'error', message: '`/goal edit` requires an objective.' }],
] as const)('"/goal %s"', ([args, expected]) => {
  expect(parseGoalCommand(args)).toEqual(expected);
});
