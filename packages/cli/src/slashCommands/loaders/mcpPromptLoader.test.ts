/*
 * Runs the loader against a real registry and permission manager, to show that a deny rule for a
 * whole server hides its prompts while a rule for one of its tools does not.
 */
import { Config } from '@tarn-code/core/config/config';
import { McpPromptRegistry } from '@tarn-code/core/mcp/mcpRegistries';
import { PermissionManager } from '@tarn-code/core/permissions/permissionManager';
import { expect, test, vi } from 'vitest';
import { McpPromptLoader } from './mcpPromptLoader.ts';

test('a server that a rule forbids offers no commands', async () => {
  // The first rule names a server, the second only the tool `send` of the other, so `ask-open` has
  // to remain.
  const config = new Config({ permissionsDeny: ['mcp__closed', 'mcp__open__send'] });
  const manager = new PermissionManager(config);
  const registry = new McpPromptRegistry();
  for (const serverName of ['closed', 'open']) {
    registry.registerPrompt({ serverName, name: `ask-${serverName}`, invoke: vi.fn() });
  }
  Object.assign(config, {
    getPermissionManager: () => manager,
    getPromptRegistry: () => registry,
  });
  const commands = await new McpPromptLoader(config).loadCommands();
  expect(commands.map(({ name }) => name)).toEqual(['ask-open']);
});
