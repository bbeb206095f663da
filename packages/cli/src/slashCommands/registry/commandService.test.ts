/*
 * Checks how command lists are merged, replaced and kept per session. The first two tests build a
 * CommandService from hand-made loaders, so they decide what each load gives and when it ends. The
 * last one goes through the functions that keep one service per Config, with command files in a
 * temporary home, and counts how often skills are read.
 */
import { Config } from '@tarn-code/core/config/config';
import { SkillManager } from '@tarn-code/core/skills/skillManager';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, test, vi } from 'vitest';
import type { SlashCommand } from '../model/slashCommand.ts';
import type { CommandLoader } from './builtinCommands.ts';
import { CommandService, getAvailableCommands, reloadCommands } from './commandService.ts';

const command = (name: string, rest: Partial<SlashCommand> = {}): SlashCommand => ({
  name,
  description: name,
  kind: 'file',
  source: 'user',
  ...rest,
});

const loaderOf = (load: () => Promise<SlashCommand[]>): CommandLoader => ({ loadCommands: load });

test('a name belongs to who comes first, and a broken origin hides no other', async () => {
  const service = await CommandService.create([
    loaderOf(async () => {
      // loadSafely turns this into an empty list. Passed on, it would reject the Promise.all in
      // reload, and create with it.
      throw new Error('server is down');
    }),
    loaderOf(async () => [
      command('review', { source: 'github', kind: 'mcp-prompt' }),
      command('deploy', { source: 'project' }),
      command('exit', { source: 'project' }),
      command('deploy'),
    ]),
    loaderOf(async () => [command('quit', { kind: 'built-in', altNames: ['exit'] })]),
  ]);
  // The groups sort as 0, 10, 20, 20, 50, whatever the order of the loaders. The user's deploy
  // (10) thus beats the project's (20), and quit has taken "exit" as an alternative name before
  // the project's exit is reached.
  expect(service.getCommands().map(({ name }) => name)).toEqual([
    'quit',
    'deploy',
    'project:deploy',
    'project:exit',
    'review',
  ]);
});

test('a reload gives a new list, and an older one that ends later changes nothing', async () => {
  const waiting: Array<(commands: SlashCommand[]) => void> = [];
  let first = true;
  const loader = loaderOf(() => {
    // Each later load hangs until the test calls its resolver. A reload calls its loaders before
    // it returns, so waiting[0] and waiting[1] are filled as soon as both have been started.
    if (!first) return new Promise(resolve => waiting.push(resolve));
    first = false;
    return Promise.resolve([command('a')]);
  });
  const service = await CommandService.create([loader]);
  const before = service.getCommands();
  const reloads = [service.reload(), service.reload()];
  waiting[1]?.([command('new')]);
  await reloads[1];
  waiting[0]?.([command('old')]);
  await reloads[0];
  expect(service.getCommands().map(({ name }) => name)).toEqual(['new']);
  // A reload replaces the array and leaves one that was handed out earlier as it was.
  expect(before.map(({ name }) => name)).toEqual(['a']);

  // Who has asked for the older one gets the newer list, too.
  const overtaken = service.reload().then(() => service.getCommands().map(({ name }) => name));
  void service.reload();
  waiting[2]?.([command('old')]);
  // This runs after the pending promise callbacks. A reload that didn't wait for the newer one
  // would have read "new" by then.
  setImmediate(() => waiting[3]?.([command('newest')]));
  expect(await overtaken).toEqual(['newest']);
});

test('the commands of a session are read once for its first reload, and anew for each later one', async () => {
  const home = createTestHome({ git: false });
  vi.stubEnv('TARN_HOME', home.tarnHome);
  const write = (name: string) =>
    home.write(`${home.tarnHome}/commands/${name}.md`, `---\ndescription: ${name}\n---\nText`);
  const config = new Config({ targetDir: home.project, sessionId: 's' });
  config.skillManager = new SkillManager(config);
  const reads = vi.spyOn(config.skillManager, 'listSkills');
  const list = async () =>
    (await getAvailableCommands(config, undefined, 'interactive')).map(({ name }) => name);
  try {
    write('one');
    await reloadCommands(config);
    // The number of reads in one load is measured, not assumed. Listing reuses the kept service,
    // so only the second reload may add to it.
    const readsOfOne = reads.mock.calls.length;
    expect(await list()).toContain('one');
    write('two');
    await reloadCommands(config);
    expect(await list()).toContain('two');
    expect(reads).toHaveBeenCalledTimes(2 * readsOfOne);
  } finally {
    vi.unstubAllEnvs();
    home.remove();
  }
});
