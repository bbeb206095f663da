/*
 * Checks that a rule or list entry naming no recognisable tool yields a message with a hint, and
 * that accepted names yield none.
 */
import { expect, test } from 'vitest';
import { describeFaultyRules, describeUnknownTools } from './unknownTools.ts';

test.each([
  ['Raed(./secrets/**)', 'no tool is called Raed. Did you mean Read?'],
  ['globb', 'Did you mean Glob?'],
  ['Read(./secrets/**', 'its parentheses are wrong'],
  ['ReadFile', undefined],
  ['run_shell_command', undefined],
  ['mcp__files__read', undefined],
])('to forbid %s forbids what is meant, or is named: %s', (rule, fault) => {
  // The rule stands twice, yet one message is expected: repeated texts are reported once.
  const rules = { permissionsAllow: [], permissionsAsk: [], permissionsDeny: [rule, rule] };
  const expected = fault ? [expect.stringContaining(fault)] : [];
  expect(describeFaultyRules(rules)).toEqual(expected);
});

test('lists of names are looked at, too', () => {
  // `Bash(git *)` is judged by `Bash` alone.
  const settings = { tools: { disabled: ['globb', 'Grep'] }, coreTools: ['Bash(git *)'] };
  expect(describeUnknownTools(settings)).toEqual([
    expect.stringContaining('tools.disabled: "globb" does not count'),
  ]);
});
