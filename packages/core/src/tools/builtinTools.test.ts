/*
 * Registers a small catalogue in a real registry, with the status check of the permission rules
 * replaced by a stub, and checks which tools get in and in what state. Each entry meets a
 * different reason to be dropped, held back or sent.
 */
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { ToolNames } from './base/toolNames.ts';
import { ToolRegistry } from './base/toolRegistry.ts';
import { type BuiltinTool, registerBuiltinTools } from './builtinTools.ts';

const load = async () => {
  throw new Error('Nothing is loaded while tools are registered.');
};
const catalogue: BuiltinTool[] = [
  { name: ToolNames.SHELL, load },
  { name: ToolNames.READ_FILE, load },
  { name: ToolNames.EDIT, load },
  { name: ToolNames.GLOB, load },
  { name: ToolNames.WEB_FETCH, load, deferred: true, alwaysSent: true },
  { name: ToolNames.CRON_LIST, load, existsWhen: config => config.isCronEnabled() },
];

test('settings and rules decide which tools a session has', async () => {
  const config = new Config({ excludeTools: ['Bash'], cronEnabled: false });
  const statuses: Record<string, 'deferred' | 'disabled'> = { edit: 'deferred', glob: 'disabled' };
  config.permissionManager = Object.assign(new PermissionManager(config), {
    getToolRegistrationStatus: async (name: string) => {
      if (name === 'read_file') throw new Error('unreadable rule');
      return statuses[name] ?? 'registered';
    },
  });
  const registry = new ToolRegistry(config);
  await registerBuiltinTools(config, registry, catalogue);
  // The shell falls to excludeTools, read_file to the rule that throws, glob to its status and
  // cron_list to existsWhen. Edit and web_fetch remain in catalogue order, both deferred, but
  // alwaysSent has revealed web_fetch.
  expect(registry.getAllToolNames()).toEqual(['edit', 'web_fetch']);
  expect(registry.isPermissionDeferred('edit')).toBe(true);
  expect(registry.isDeferredToolRevealed('web_fetch')).toBe(true);
});
