import { execFile } from 'node:child_process';
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { startTerminal } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { startPackageRegistry } from './support/releases.ts';
import {
  endAfterTest,
  home,
  letKeyboardRest,
  server as model,
  useModelAndHome,
} from './support/scenario.ts';

useModelAndHome({ signedIn: true, git: false });

test('a conversation goes on in the new version, and a failed update changes nothing', async () => {
  const registry = await startPackageRegistry(home.home);
  endAfterTest(registry.close);
  model.addSteps({ text: 'First answer.' }, { text: 'Second answer.' });
  const env = { ...home.env, ...registry.env, ...WITH_WAITING_PARENT };
  const prefix = join(home.home, 'global');
  const tarn = join(prefix, 'bin', 'tarn');
  // The registry runs in this process, so nothing may block it.
  const run = promisify(execFile);
  const install = () =>
    run('npm', ['install', '-g', '--prefix', prefix, '@tarn-code/tarn-code@1.0.0'], { env });
  const askVersion = async () => (await run(tarn, ['-v'], { env })).stdout;
  registry.publish('1.0.0');
  await install();
  expect(await askVersion()).toBe('1.0.0\n');

  registry.publish('1.1.0');
  const terminal = startTerminal(tarn, [], { cwd: home.project, env });
  endAfterTest(terminal.close);
  await terminal.waitForText('Type a prompt');
  await terminal.type('hello\n');
  await terminal.waitForText('First answer.');
  const updateNow = async () => {
    await terminal.waitForText('Tarn Code 1.1.0 is available');
    await letKeyboardRest();
    await terminal.type('\n');
  };
  registry.setHanging(false);
  await updateNow();
  registry.setHanging(true);
  await terminal.waitForText('(registry did not respond within 5s)');
  await terminal.waitForText('Type a prompt');
  expect(await askVersion()).toBe('1.0.0\n');

  // As if a day had passed.
  registry.setHanging(false);
  rmSync(join(home.tarnHome, 'housekeeping', 'update-check'));
  await updateNow();
  await terminal.waitForText('Installing Tarn Code 1.1.0');
  await terminal.waitForText('v1.1.0');
  await terminal.waitForText('Type a prompt');
  await terminal.type('and again\n');
  await terminal.waitForText('Second answer.');
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('First answer.');
  expect(await askVersion()).toBe('1.1.0\n');

  // A damaged version is no reason to have none.
  const [launcher = ''] = readdirSync(join(home.tarnHome, 'updates', 'npm'));
  const version = join(home.tarnHome, 'updates', 'npm', launcher, 'versions', '1.1.0');
  const program = join(version, 'node_modules', '@tarn-code', 'tarn-code', 'dist', 'cli.js');
  writeFileSync(program, 'damaged');
  const help = await run(tarn, ['--help'], { env });
  expect(help.stderr).toMatch(/^Version 1\.1\.0 can't be started .* This is version 1\.0\.0\.\n$/);
  expect(help.stdout).toContain('--version');

  // A user who installs the program anew gets that version.
  await install();
  expect(await askVersion()).toBe('1.0.0\n');
}, 400_000);
