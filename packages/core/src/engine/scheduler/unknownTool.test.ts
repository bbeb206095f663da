/*
 * Checks what a model is told when it calls a tool that is not there: similar names, the tool
 * meant by a foreign name, or the skill behind the name. `registryOf` stands in for the registry
 * and knows just the names it is given.
 */
import { expect, test } from 'vitest';
import { TestTool } from '../../tools/base/testTools.ts';
import type { DeclarativeTool } from '../../tools/base/toolBase.ts';
import { getToolNotFoundMessage, getToolSuggestion } from './unknownTool.ts';

/**
 * Every tool made here lists the skill `pptx`, whatever its own name.
 */
const registryOf = (...names: string[]) => ({
  getAllToolNames: () => names,
  ensureTool: async (name: string): Promise<DeclarativeTool | undefined> =>
    names.includes(name)
      ? Object.assign(new TestTool(name), { getAvailableSkillNames: () => ['pptx'] })
      : undefined,
});

test('the nearest names are suggested, those registered first before others', () => {
  expect(getToolSuggestion('glop', registryOf())).toBe('');
  expect(getToolSuggestion('x', registryOf('glob'))).toBe(' Did you mean "glob"?');
  // `glob` is one edit away from `glop` and `lsp` two; the limit of 2 cuts off the rest.
  expect(getToolSuggestion('glop', registryOf('edit', 'glob', 'lsp', 'grep_search'), 2)).toBe(
    ' Did you mean one of: "glob", "lsp"?',
  );
  expect(getToolSuggestion('bash', registryOf('glob', 'lsp', 'run_shell_command'), 1)).toBe(
    ' Did you mean "run_shell_command"?',
  );
});

test('what other programs call a tool leads to ours, and to no other', () => {
  const registry = registryOf('web_fetch', 'send_message', 'edit');
  for (const name of ['apply_patch', 'str_replace']) {
    expect(getToolSuggestion(name, registry)).toBe(' Did you mean "edit"?');
  }
});

test('the name of a skill leads to the skill tool', async () => {
  expect(await getToolNotFoundMessage('pptx', registryOf('skill'))).toBe(
    '"pptx" is a skill name, not a tool name. To use this skill, invoke the "skill" tool with parameter: skill: "pptx"',
  );
  // A skill must match exactly; a near miss gets the general message.
  expect(await getToolNotFoundMessage('ppt', registryOf('skill'))).toContain(
    'not found in registry',
  );
});
