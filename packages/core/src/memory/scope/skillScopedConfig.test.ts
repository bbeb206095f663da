/*
 * Checks what an agent scoped to a folder of skills may read and write. Each row sends one call
 * through the scoped permission manager, on top of a session with its own ask and deny rules.
 */
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { createSkillScopedConfig } from './skillScopedConfig.ts';

const home = useTestHome();

test.each([
  ['read_file', 'src/a.ts', 'allow'],
  ['read_file', 'asked/a.ts', 'ask'],
  ['read_file', 'denied/a.ts', 'deny'],
  ['read_file', '../a.ts', 'deny'],
  ['write_file', 'copy/auto-skill-a/SKILL.md', 'allow'],
  ['write_file', 'copy/mine/SKILL.md', 'deny'],
  ['write_file', 'src/a.ts', 'deny'],
])('%s of %s: %s', async (toolName, file, verdict) => {
  // The session's rules for reading still count. Its question about edits doesn't: the write to
  // auto-skill-a is allowed outright, while "mine" in the same folder is denied.
  const config = new Config({
    targetDir: home.project,
    permissionsAsk: ['Read(asked/**)', 'Edit'],
    permissionsDeny: ['Read(denied/**)'],
  });
  config.permissionManager = new PermissionManager(config);
  const scoped = createSkillScopedConfig(config, join(home.project, 'copy'));
  const call = { toolName, filePath: join(home.project, file), cwd: home.project };
  expect(await scoped.getPermissionManager()?.evaluate(call)).toBe(verdict);
});
