/*
 * Checks `isToolEnabled` with a tool name, `coreTools`, `excludeTools` and the expected answer.
 */
import { expect, test } from 'vitest';
import { isToolEnabled } from './toolEnablement.ts';

// `Bash(rm *)` as a whole is no alias, so it excludes nothing. In `coreTools` the part before the
// bracket counts too, so `Bash(git *)` admits the shell.
test.each([
  ['run_shell_command', [], [], true],
  ['run_shell_command', [], ['Bash'], false],
  ['run_shell_command', [], ['BashTool'], false],
  ['run_shell_command', [], ['Bash(rm *)'], true],
  ['run_shell_command', ['Bash(git *)'], [], true],
  ['run_shell_command', ['read_file'], [], false],
  ['run_shell_command', ['  '], [], true],
  ['run_shell_command', ['run-shell-command'], ['run_shell_command'], false],
  ['mcp__db__query', ['mcp__db__query'], [], true],
  ['mcp__db__query', [], ['mcp__db__query'], false],
])('%s with coreTools %j and excludeTools %j: %s', (name, core, exclude, enabled) => {
  expect(isToolEnabled(name, core, exclude)).toBe(enabled);
});
