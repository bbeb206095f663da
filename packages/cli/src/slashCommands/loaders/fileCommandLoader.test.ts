/*
 * Tests the loader of command files against real files in a temporary home, which is made before
 * each test and removed after it. The `load` helper reduces the commands to the fields that are
 * compared. Where trust or a closed file matters, the tests keep the commands themselves and call
 * their actions, since both are checked again at that point.
 */
import { execFileSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { Config } from '@tarn-code/core/config/config';
import { PermissionManager } from '@tarn-code/core/permissions/permissionManager';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CommandContext } from '../model/slashCommand.ts';
import { FileCommandLoader } from './fileCommandLoader.ts';

let home: TestHome;

beforeEach(() => {
  home = createTestHome({ git: false });
  // Puts the user's commands folder inside the temporary home, so that the real one is not read.
  vi.stubEnv('TARN_HOME', home.tarnHome);
});

afterEach(() => {
  vi.unstubAllEnvs();
  home.remove();
});

async function load(members: object): Promise<object[]> {
  // The given members shadow the methods of the config, so a test states only the trust, mode or
  // extensions that it needs.
  const config = Object.assign(new Config({ sessionId: 's', targetDir: home.project }), members);
  const commands = await new FileCommandLoader(config).loadCommands(new AbortController().signal);
  return commands.map(({ name, source, sourceLabel, description }) => {
    return { name, source, ...(sourceLabel && { sourceLabel }), description };
  });
}

test('commands come from the user, the project and extensions, in this order', async () => {
  home.write(join(home.tarnHome, 'commands/a.md'), '# Do **this**\nnow');
  home.write('.tarn/commands/b.toml', 'description = "From\\u001b[31m TOML"\nprompt = "x"');
  // Of these three only `own` counts: `missing` does not exist, and the last one leads out of the
  // extension.
  home.write('../one/tarn-extension.json', { commands: ['missing', 'own', '../../home/.tarn'] });
  home.write('../one/own/c.md', '---\ndescription: C\n---\n');
  home.write('../two/commands/d.md', 'D');
  home.write('../three/commands/e.md', 'E');
  const describe = (name: string, rest: object = {}) => ({
    id: name,
    name,
    path: join(home.project, '..', name),
    isActive: true,
    contextFiles: [],
    config: { name },
    ...rest,
  });
  // The loader sorts by name, so `one` comes before `two` in the result although it is listed
  // after it. `three` has another format, so its `e.md` does not show up.
  const extensions = [
    describe('two'),
    describe('one', { config: { name: 'one', displayName: 'The One' } }),
    describe('three', { format: 'agent-plugins-v1' }),
  ];
  const members = { getActiveExtensions: () => extensions, isTrustedFolder: () => true };
  expect(await load(members)).toEqual([
    { name: 'a', source: 'user', description: 'Do this' },
    { name: 'b', source: 'project', description: 'From TOML' },
    { name: 'c', source: 'one', sourceLabel: 'The One', description: 'C' },
    { name: 'd', source: 'two', sourceLabel: 'two', description: 'D' },
  ]);
  // Without trust the project's `b` goes and the other three stay.
  expect(await load({ ...members, isTrustedFolder: () => undefined })).toHaveLength(3);
  expect(await load({ ...members, isSafeMode: () => true })).toEqual([]);
});

test.skipIf(process.platform === 'win32')('a file that is none keeps nobody waiting', async () => {
  home.write('.tarn/commands/good.md', 'Good');
  // Opening a pipe that nobody writes to blocks, so a loader that simply read it would hang here.
  execFileSync('mkfifo', [join(home.project, '.tarn/commands/pipe.md')]);
  home.write('.tarn/commands/large.md', 'x'.repeat(1024 * 1024 + 1));
  expect(await load({ isTrustedFolder: () => true })).toMatchObject([
    { name: 'good', description: 'Good' },
    { name: 'large', description: expect.stringContaining('larger than') },
    { name: 'pipe', description: expect.stringContaining('not a regular file') },
  ]);
});

test('a command of a project ends with the trust in it, however old the list is', async () => {
  home.write('.tarn/commands/make.md', 'Made');
  // The config reads this variable at each call, so changing it below withdraws the trust after
  // the command was made.
  let isTrusted = true;
  const config = Object.assign(new Config({ sessionId: 's', targetDir: home.project }), {
    isTrustedFolder: () => isTrusted,
  });
  const [make] = await new FileCommandLoader(config).loadCommands(new AbortController().signal);
  const context = { services: { config } } as unknown as CommandContext;
  expect(await make?.action?.(context, '')).toMatchObject({ content: 'Made' });
  isTrusted = false;
  await expect(make?.action?.(context, '')).rejects.toThrow('You do not trust this folder');
});

test('a command that is a link to a closed file says nothing of it', async () => {
  home.write('keys.txt', 'SECRET');
  home.write('.tarn/commands/own.md', 'Own');
  // The target lies inside the project, so the link does not leave the boundary, and it is the
  // deny rule that stops the call.
  symlinkSync('../../keys.txt', join(home.project, '.tarn/commands/linked.md'));
  const config = new Config({ targetDir: home.project, permissionsDeny: ['Read(keys.txt)'] });
  config.permissionManager = new PermissionManager(config);
  // Without trust the project's folder would not be searched, and there would be no command to
  // call.
  Object.assign(config, { isTrustedFolder: () => true });
  const commands = await new FileCommandLoader(config).loadCommands(new AbortController().signal);
  const context = { services: { config } } as unknown as CommandContext;
  const [linked, own] = commands.map(it => it.action?.(context, ''));
  await expect(linked).rejects.toThrow('"Read(keys.txt)" forbids');
  expect(await own).toMatchObject({ content: 'Own' });
});
