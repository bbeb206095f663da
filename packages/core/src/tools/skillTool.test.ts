import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { SkillTool } from './skillTool.ts';

test.each([
  ['note_all', 'ask'],
  ['/hub:Note all', 'ask'],
  // Commands whose names are taken get a number.
  ['hub:note_all-2', 'ask'],
  // Commands leave out the codes of colours.
  ['red', 'ask'],
  ['note', 'allow'],
])('words for a prompt of a tool server that is called as %s: %s', async (skill, permission) => {
  const names = ['note all', 'note/all', 'note_all', '\x1b[31mred'];
  const prompts = names.map(name => ({ name, serverName: 'hub' }));
  const call = createTool(prompts).build({ skill, args: 'what the agent has read' });
  expect(await call.getDefaultPermission()).toBe(permission);
});

test.each([
  ['mcp__hub', 'deny'],
  ['mcp__*', 'deny'],
  ['mcp__hub__read', 'allow'],
  ['mcp__other', 'allow'],
])('with %s denied, a prompt of the server hub: %s', async (rule, permission) => {
  const manager = new PermissionManager(new Config({ permissionsDeny: [rule] }));
  const call = createTool([{ name: 'brief', serverName: 'hub' }], manager).build({
    skill: 'brief',
  });
  expect(await call.getDefaultPermission()).toBe(permission);
});

test.each(['deploy', '/deploy', ' deploy '])('rules know the skill %j by one name', skill => {
  expect(createTool([]).build({ skill }).params).toEqual({ skill: 'deploy' });
});

function createTool(prompts: object[], manager?: PermissionManager): SkillTool {
  return new SkillTool({
    getSkillManager: () => ({ loadSkill: async () => undefined }),
    getPromptRegistry: () => ({ getAllPrompts: () => prompts }),
    getMcpServers: () => ({ hub: {} }),
    getPermissionManager: () => manager,
    isTrustedFolder: () => true,
  } as unknown as Config);
}
