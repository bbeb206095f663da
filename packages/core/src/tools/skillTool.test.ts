/*
 * Checks what the skill tool answers when asked for permission, and that what runs afterwards is
 * what was judged. The tools are built on a real `Config` with a few getters replaced, so the
 * rules themselves are not mocked. `createTool` serves the cases without a skill, where the name
 * falls to a prompt of a tool server.
 */
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import type { ModelCommandFinder } from '../config/valueTypes.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { SkillTool } from './skillTool.ts';

// `hub` is not trusted and `own` is. Blank arguments count as none, so even `hub` is allowed when
// there is nothing to send.
test.each([
  ['hub', 'what the agent has read', 'ask'],
  ['hub', ' ', 'allow'],
  ['own', 'what the agent has read', 'allow'],
])('a prompt of the server %s that gets %j: %s', async (serverName, args, permission) => {
  const call = createTool(serverName).build({ skill: 'brief', args });
  expect(await call.getDefaultPermission()).toBe(permission);
});

test('nothing runs but the prompt that was judged, whatever its server offers by then', async () => {
  const offered: string[] = [];
  const finder = async () => {
    // The newest entry is the one on offer, so a push between judging and running swaps the prompt
    // under the call.
    const serverName = offered.at(-1);
    return serverName === undefined ? undefined : { serverName, run: async () => serverName };
  };
  const tool = createTool(finder);
  const run = async () => {
    const call = tool.build({ skill: 'brief', args: 'x' });
    const permission = await call.getDefaultPermission();
    offered.push('later');
    const { llmContent } = await call.execute(new AbortController().signal);
    return [permission, llmContent];
  };
  // In the first run nothing was on offer when judged, so the prompt `later` must not run. In the
  // second `hub` was judged, and it answers although `later` has replaced it.
  expect(await run()).toEqual(['allow', expect.stringContaining('There is no skill "brief"')]);
  offered.push('hub');
  expect(await run()).toEqual(['ask', 'hub']);
});

test.each([
  ['mcp__hub', 'deny'],
  ['mcp__*', 'deny'],
  ['mcp__hub__read', 'allow'],
  ['mcp__other', 'allow'],
])('with %s denied, a prompt of the server hub: %s', async (rule, permission) => {
  const manager = new PermissionManager(new Config({ permissionsDeny: [rule] }));
  // No arguments are given, so the result depends on the deny rule alone. A rule for the single
  // tool `mcp__hub__read` does not reach the prompts of that server.
  const call = createTool('hub', manager).build({
    skill: 'brief',
  });
  expect(await call.getDefaultPermission()).toBe(permission);
});

test.each(['deploy', '/deploy', ' deploy '])('rules know the skill %j by one name', skill => {
  expect(createTool(async () => undefined).build({ skill }).params).toEqual({ skill: 'deploy' });
});

// One sweeping rule is enough for a question: `Read` beside `Bash(python3 *)` still asks, while a
// fixed script or an edit limited to one folder does not.
test.each<[string[], 'project' | 'user', boolean, string]>([
  [['Bash'], 'project', true, 'ask'],
  [['Read', 'Bash(python3 *)'], 'project', true, 'ask'],
  [['Bash(node -e *)'], 'project', true, 'ask'],
  [['Edit'], 'project', true, 'ask'],
  // The user has it from himself.
  [['Bash'], 'user', true, 'allow'],
  [
    ['Bash(npm test)', 'Bash(node scripts/check.mjs *)', 'Edit(/docs/**)'],
    'project',
    true,
    'allow',
  ],
  // There, its rules do not count.
  [['Bash'], 'project', false, 'allow'],
])(
  'the agent loads a skill that allows itself %j (%s, trusted: %s): %s',
  async (allowedTools, level, isTrusted, permission) => {
    const skill = {
      name: 'deploy',
      level,
      allowedTools,
      modelInvocable: true,
      filePath: '/a/SKILL.md',
      body: 'x',
    };
    const config = Object.assign(new Config(), {
      getSkillManager: () => ({ loadSkill: async () => skill, getCachedSkills: () => [] }),
      isTrustedFolder: () => isTrusted,
    });
    const call = new SkillTool(config as unknown as Config).build({ skill: 'deploy' });
    expect(await call.getDefaultPermission()).toBe(permission);
  },
);

function createTool(prompt: string | ModelCommandFinder, manager?: PermissionManager): SkillTool {
  const find: ModelCommandFinder = async () => ({
    serverName: String(prompt),
    // Returns no answer, so a tool made from a plain server name suits permission checks but not
    // runs.
    run: async () => undefined,
  });
  const config = Object.assign(new Config(), {
    getSkillManager: () => ({ loadSkill: async () => undefined, getCachedSkills: () => [] }),
    getModelCommandFinder: () => (typeof prompt === 'string' ? find : prompt),
    // Trust in a server counts only in a trusted folder, which is why `isTrustedFolder` is true
    // here as well.
    getMcpServers: () => ({ hub: {}, own: { trust: true } }),
    getPermissionManager: () => manager,
    isTrustedFolder: () => true,
  });
  return new SkillTool(config as unknown as Config);
}
