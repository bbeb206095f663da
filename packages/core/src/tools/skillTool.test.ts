import { expect, test } from 'vitest';
import type { Config } from '../config/config.ts';
import { SkillTool } from './skillTool.ts';

test.each([
  ['note_all', 'ask'],
  ['/hub:Note all', 'ask'],
  // Commands whose names are taken get a number.
  ['hub:note_all-2', 'ask'],
  ['note', 'allow'],
])('words for a prompt of a tool server that is called as %s: %s', async (skill, permission) => {
  const prompts = ['note all', 'note/all', 'note_all'].map(name => ({ name, serverName: 'hub' }));
  const config = {
    getSkillManager: () => ({ loadSkill: async () => undefined }),
    getPromptRegistry: () => ({ getAllPrompts: () => prompts }),
    getMcpServers: () => ({ hub: {} }),
    isTrustedFolder: () => true,
  } as unknown as Config;
  const call = new SkillTool(config).build({ skill, args: 'what the agent has read' });
  expect(await call.getDefaultPermission()).toBe(permission);
});
