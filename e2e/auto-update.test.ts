/*
 * Checks how the program learns of a new version and what it does then, against a package registry
 * that the test runs itself. The first test installs a real global package with npm and uses it in
 * two sessions, one with a registry that hangs and one with a registry that answers. The second
 * starts the program's file directly, as a host application would, and looks at the exit code. The
 * order in the first test matters: the old version must be installed before the new one is
 * published.
 */
import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { startTerminal } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, expect, test } from 'vitest';
import { makeRelease, startPackageRegistry } from './support/releases.ts';
import { endAfterTest, home, letKeyboardRest, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

beforeEach(() => {
  Object.assign(home.env, WITH_WAITING_PARENT);
});

test('a silent registry bothers no user, and a new version comes at the end of a session', async () => {
  home.write(join(home.tarnHome, 'settings.json'), { general: { autoUpdate: true } });
  const registry = await startPackageRegistry(home.home);
  endAfterTest(registry.close);
  const env = { ...home.env, ...registry.env, OPENAI_API_KEY: 'key', OPENAI_MODEL: 'model' };
  const prefix = join(home.home, 'global');
  const tarn = join(prefix, 'bin', 'tarn');
  const run = promisify(execFile);
  registry.publish('1.0.0');
  await run('npm', ['install', '-g', '--prefix', prefix, '@tarn-code/tarn-code@1.0.0'], { env });
  registry.publish('1.1.0');

  /** Gives what the screen shows then, and after the end of the session. */
  const useUntil = async (condition: () => boolean): Promise<[then: string, atEnd: string]> => {
    const terminal = startTerminal(tarn, [], { cwd: home.project, env });
    endAfterTest(terminal.close);
    await terminal.waitForText('Type a prompt');
    // Keeps the session open until the update check has come to its end, so the first screen shows
    // what the user sees after the check but before leaving.
    await expect.poll(condition).toBe(true);
    const show = () => terminal.screen().lines.join('\n');
    const then = show();
    await terminal.type('/quit\n');
    // The new version is installed while the program ends, so the exit gets up to a minute. No
    // child process may outlive it.
    expect(await terminal.exit(60_000)).toMatchObject({ code: 0, childrenLeft: [] });
    return [then, show()];
  };

  registry.setHanging(true);
  const logs = join(home.tarnHome, 'debug');
  // The timeout is looked for in the debug logs, since the screen must not show a word of it.
  const hasGivenUp = () =>
    readdirSync(logs).some(name =>
      readFileSync(join(logs, name), 'utf8').includes('UpdateCheckTimeoutError'),
    );
  const silent = await useUntil(hasGivenUp);
  expect(silent.join('\n')).not.toMatch(/newer|available|registry|Installing/i);

  registry.setHanging(false);
  // The test takes this file as the sign that the check has gone through. It then expects no word
  // of the new version until the session ends.
  const marker = join(home.tarnHome, 'housekeeping', 'update-check');
  const [before, after] = await useUntil(() => existsSync(marker));
  expect(before).not.toContain('1.1.0');
  expect(after).toContain('Installing Tarn Code 1.1.0');
  // The same path that was installed as 1.0.0 now reports the new version, so the installation
  // really took place and was not only announced.
  expect((await run(tarn, ['-v'], { env })).stdout).toBe('1.1.0\n');
});

test('a host that takes care of updates is asked by the exit code', async () => {
  const registry = await startPackageRegistry(home.home);
  endAfterTest(registry.close);
  const own = { OPENAI_API_KEY: 'key', OPENAI_MODEL: 'model', TARN_CODE_HOST_UPDATE_RELAUNCH: '1' };
  registry.announce('1.1.0');
  // The host has put the files somewhere, and no package manager knows of them.
  const program = join(makeRelease(join(home.home, 'app'), '1.0.0'), 'index.js');
  const terminal = startTerminal(process.execPath, [program], {
    cwd: home.project,
    env: { ...home.env, ...registry.env, ...own },
  });
  endAfterTest(terminal.close);
  await terminal.waitForText('Tarn Code 1.1.0 is available');
  await letKeyboardRest();
  // Enter accepts the marked answer. The program installs nothing itself here but ends with 91, by
  // which the host knows that it should update.
  await terminal.type('\n');
  expect((await terminal.exit()).code).toBe(91);
});
