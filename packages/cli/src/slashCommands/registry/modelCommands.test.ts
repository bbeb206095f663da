/*
 * Checks which server's prompt a name from the model leads to, and that a found command stays
 * bound to that server. Each session replaces the built-in and file loaders, while its prompts
 * pass through a real registry and the real merging of names. The prompts note their server in a
 * shared list when invoked, which shows what was really called.
 */
import { Config } from '@tarn-code/core/config/config';
import { McpPromptRegistry } from '@tarn-code/core/mcp/mcpRegistries';
import { afterEach, expect, test, vi } from 'vitest';
import { createMinimalSettings } from '../../config/settings/testSettings.ts';
import { FileCommandLoader } from '../loaders/fileCommandLoader.ts';
import { BuiltinCommandLoader } from './builtinCommands.ts';
import { getCommandService } from './commandService.ts';
import { findModelCommand } from './modelCommands.ts';

// The spies sit on prototypes, which all tests here share.
afterEach(() => vi.restoreAllMocks());

const file = (name: string) => ({ name, description: name, kind: 'file' as const, source: 'user' });

/** A session with commands of the user, and prompts of tool servers: "server/name". */
function createSession(prompts: string[], files: string[] = []) {
  // getCommandService makes its loaders itself, so a test can reach them only through their
  // prototypes.
  vi.spyOn(BuiltinCommandLoader.prototype, 'loadCommands').mockResolvedValue([]);
  vi.spyOn(FileCommandLoader.prototype, 'loadCommands').mockResolvedValue(files.map(file));
  const promptRegistry = new McpPromptRegistry();
  const sent: string[] = [];
  const offer = (prompt: string) => {
    // The first slash divides: "hub/note/all" gives the server "hub" and the name "note/all".
    const [, serverName = '', name = ''] = /^(\w+)\/(.*)$/s.exec(prompt) ?? [];
    const invoke = async () => {
      sent.push(serverName);
      return {
        messages: [{ role: 'user' as const, content: { type: 'text' as const, text: 'x' } }],
      };
    };
    promptRegistry.registerPrompt({ name, serverName, invoke });
  };
  for (const prompt of prompts) offer(prompt);
  const config = Object.assign(new Config(), { promptRegistry });
  const find = (name: string) => findModelCommand(config, createMinimalSettings(), name);
  return { config, find, offer, promptRegistry, sent };
}

test.each([
  ['note_all', 'hub'],
  ['hub:note_all', 'hub'],
  ['note/all', 'hub'],
  // Commands whose names are taken get a number.
  ['hub:note_all-2', 'hub'],
  // Commands leave out the codes of colours.
  ['red', 'hub'],
  ['note_all2', 'other'],
  ['note', undefined],
  ['mine', undefined],
])('%s is a prompt of the server %s', async (name, server) => {
  // The first three come down to one command name, so they are listed as note_all, hub:note_all
  // and hub:note_all-2.
  const prompts = ['note all', 'note/all', 'note_all', '\x1b[31mred'].map(it => `hub/${it}`);
  const { find } = createSession([...prompts, 'other/note_all2'], ['mine']);
  expect((await find(name))?.serverName).toBe(server);
});

test('the arguments go to no other command than the one that was found', async () => {
  const { config, find, offer, promptRegistry, sent } = createSession(['hub/note'], ['note now']);
  const command = await find('note');
  // "/note now" is parsed as the file command "note now", so the prompt isn't invoked. "/note
  // then" matches no such file and reaches it.
  expect(await command?.run('now')).toBeUndefined();
  expect(await command?.run('then')).toBe('x\n\nthen');
  promptRegistry.removePromptsByServer('hub');
  offer('other/note');
  // From here on "note" is the prompt of the other server, and the command found earlier still
  // expects "hub", so it gives nothing.
  await (await getCommandService(config)).reload();
  expect(await command?.run('then')).toBeUndefined();
  expect(sent).toEqual(['hub']);
});
