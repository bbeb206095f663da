/*
 * Pins down which values and tools a matcher covers, and which matchers are refused because they
 * could never work as meant. The tables go from plain patterns through tool names with their
 * aliases to the check for mistakes.
 */
import { expect, test } from 'vitest';
import { findMatcherFault, matchesPattern, matchesToolPattern } from './hookMatchers.ts';

// A pattern that starts with `^` isn't split, so `^Bash|Read` means "begins with Bash or ends with
// Read". An unclosed `[` is compared as plain text, and an escaped bar doesn't separate.
test.each([
  ['*', 'startup', true],
  ['startup', 'startup', true],
  ['start', 'startup', false],
  ['clear|startup', 'startup', true],
  ['^Bash|Read', 'BashTool', true],
  ['^Bash|Read', 'ListRead', true],
  ['^Bash|Read', 'MyBash', false],
  ['[', '[', true],
  ['[', 'x', false],
  ['[|x', 'x', true],
  ['a\\|b|c', 'a|b', true],
])('%s and the value %s: %s', (pattern, target, isMatch) => {
  expect(matchesPattern(pattern, target)).toBe(isMatch);
});

// Aliases work one way: `Bash` covers the monitor tool, while `Monitor` doesn't cover the shell.
// Capitals are ignored for MCP tools only.
test.each([
  ['Write', 'write_file', true],
  ['write_file', 'write_file', true],
  ['Write | Edit', 'edit', true],
  ['(Write|Edit)', 'write_file', true],
  ['^(Write|Edit)$', 'run_shell_command', false],
  ['Bash.*', 'run_shell_command', true],
  ['mcp__(a|b)__.*', 'mcp__b__send', true],
  ['mcp__(a|b)__.*|Write', 'mcp__c__send', false],
  ['mcp__(a|b)__.*|Write', 'write_file', true],
  ['mcp__mail__send', 'mcp__Mail__Send', true],
  ['mcp__Mail__.*', 'mcp__mail__send', true],
  ['mcp__My_Mail__send', 'mcp__my_mail_0a1b2c3d__send', true],
  ['mcp__mail__send', 'mcp__gmail__send', false],
  ['bash', 'run_shell_command', false],
  ['Bash', 'monitor', true],
  ['Monitor', 'run_shell_command', false],
])('%s and the tool %s: %s', (pattern, tool, isMatch) => {
  expect(matchesToolPattern(pattern, tool)).toBe(isMatch);
});

test.each([
  ['[(', true],
  ['Bash(git *', true],
  ['Bash(git *)', true],
  ['Read(/etc/**)|Edit', true],
  ['mcp__(a|b)__.*|Write', false],
  ['Edit(File)?', false],
  ['bash', true],
  ['Write|run_shell_command|Bash', false],
  ['*', false],
])('a guard with the matcher %s may never run: %s', (pattern, isFaulty) => {
  // Only the presence of a message is compared, so its wording can change freely.
  expect(findMatcherFault(pattern) !== undefined).toBe(isFaulty);
});
