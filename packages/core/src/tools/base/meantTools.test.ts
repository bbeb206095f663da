/*
 * Checks which offered tool `findCalledTool` finds for a name, and that it finds none where
 * arguments differ.
 */
import { expect, test } from 'vitest';
import { findCalledTool } from './meantTools.ts';

/**
 * Without `grep_search` in this set, `Grep` has nothing to lead to.
 */
const OFFERED = new Set(['run_shell_command', 'read_file', 'edit', 'mcp__files__read']);

test.each([
  ['read_file', 'read_file'],
  ['Read', 'read_file'],
  ['functions.read_file', 'read_file'],
  ['execute_bash', 'run_shell_command'],
  ['edit_file', 'edit'],
  // Its arguments are others, and the tool is not offered.
  ['apply_patch', undefined],
  ['Grep', undefined],
  ['mcp__other__read', undefined],
])('%s -> %s', (name, tool) => {
  expect(findCalledTool(name, OFFERED)).toBe(tool);
});
