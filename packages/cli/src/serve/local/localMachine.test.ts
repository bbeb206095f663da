/*
 * Tests what the daemon does on the desktop of its own machine: opening folders and terminals,
 * choosing a folder, telling whether somebody sits there, and completing paths. Fake programs
 * stand in for the real ones and record the arguments they get, and makeDesktop points PATH at
 * them. Each test starts with new fakes and a new temporary folder.
 */
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  type Desktop,
  hasGuiSession,
  isLocalPathOpenAvailable,
  isLocalTerminalAvailable,
  isNativeDirectoryPickerAvailable,
} from './desktop.ts';
import { pickDirectory } from './directoryPicker.ts';
import { openPathLocally, openTerminalLocally } from './openLocally.ts';
import { suggestFolders } from './pathSuggestions.ts';

let programs: FakePrograms;
let folder: string;

beforeEach(() => {
  programs = createFakePrograms();
  // The temporary folder may lie behind a link, as on macOS. The code resolves links before it
  // opens a folder, so the expected paths must be resolved too.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'desk-')));
});
afterEach(() => {
  programs.remove();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The developer's own TERMINAL is taken out, so that it can't decide which program is found. What
 * a test passes in `env` comes last and wins.
 */
const makeDesktop = (env: object = {}, platform: NodeJS.Platform = 'linux'): Desktop => ({
  platform,
  env: { ...process.env, PATH: programs.path, DISPLAY: ':7', TERMINAL: undefined, ...env },
  uids: { own: 501, console: 501 },
});

test('a file is never opened itself, and the path is always one argument', async () => {
  programs.add('xdg-open');
  // A shell that expanded this name would create a file `hacked`, for which the test looks at the
  // end.
  const odd = join(folder, `a "b" '$(touch hacked)' & c`);
  mkdirSync(odd);
  writeFileSync(join(odd, 'run.desktop'), '[Desktop Entry]');
  await openPathLocally(odd, makeDesktop());
  await openPathLocally(join(odd, 'run.desktop'), makeDesktop());
  // The second call was for the file, yet the opener got the folder around it.
  expect(programs.calls('xdg-open').map(call => call.arguments)).toEqual([[odd], [odd]]);
  await expect(openPathLocally(join(folder, 'missing'), makeDesktop())).rejects.toThrow('ENOENT');

  // For macOS this folder is a program.
  const game = join(folder, 'Game.app');
  mkdirSync(game);
  programs.add('open');
  await openPathLocally(game, makeDesktop({}, 'darwin'));
  expect(programs.calls('open')[0]?.arguments).toEqual([folder]);

  programs.add('xterm');
  await openTerminalLocally(odd, makeDesktop({ TERMINAL: 'xterm' }));
  // The terminal runs detached, so its call may be recorded only after the function has returned.
  await expect.poll(() => programs.calls('xterm')[0]?.arguments.at(-1)).toBe(odd);
  // `xterm` has no entry of its own for a working directory, so it gets the general form with a
  // small shell script.
  expect(programs.calls('xterm')[0]?.arguments.slice(0, 3)).toEqual(['-e', 'sh', '-c']);
  expect(existsSync('hacked') || existsSync(join(folder, 'hacked'))).toBe(false);
});

test('the user chooses a folder, or none', async () => {
  programs.add('zenity', { stdout: `${folder}\n` });
  const [first, second] = await Promise.all([
    pickDirectory(makeDesktop()),
    pickDirectory(makeDesktop()),
  ]);
  expect([first, second]).toEqual([folder, folder]);
  // Two requests at the same time share one dialog and its answer.
  expect(programs.calls('zenity')).toHaveLength(1);
  // The dialog ends with 1 when the user cancels, which is a choice of nothing and no failure.
  programs.add('zenity', { exitCode: 1 });
  expect(await pickDirectory(makeDesktop())).toBeUndefined();
  const headless = makeDesktop({ DISPLAY: '', WAYLAND_DISPLAY: '' });
  await expect(pickDirectory(headless)).rejects.toMatchObject({ status: 501 });
  for (const isThere of [
    isNativeDirectoryPickerAvailable,
    isLocalPathOpenAvailable,
    isLocalTerminalAvailable,
  ]) {
    expect(isThere(headless)).toBe(false);
  }
});

// A session counts as somebody's only if the daemon's user also owns the console, isn't root, and
// hasn't come by SSH. For Linux the answer stays open: undefined, not false.
test.each<[NodeJS.Platform, object, Partial<Desktop['uids']>, boolean | undefined]>([
  ['darwin', {}, {}, true],
  ['darwin', { SSH_TTY: '/dev/ttys1' }, {}, false],
  ['darwin', {}, { console: 502 }, false],
  ['darwin', {}, { own: 0, console: 0 }, false],
  ['win32', { SESSIONNAME: 'Console' }, {}, true],
  ['win32', { SESSIONNAME: ' Services ' }, {}, false],
  ['linux', {}, {}, undefined],
])('%s %j %j: somebody sits there: %s', (platform, env, uids, expected) => {
  const desktop = { platform, env: { ...env }, uids: { own: 501, console: 501, ...uids } };
  expect(hasGuiSession(desktop)).toBe(expected);
});

test('paths of folders are completed', async () => {
  for (const name of ['boats', 'Bogs', '.bones', 'terns']) mkdirSync(join(folder, name));
  writeFileSync(join(folder, 'book'), '');
  // Capitals sort before small letters, so `Bogs` comes first. `book` is a file, and `.bones`
  // appears only when the dot was typed.
  const names = ['Bogs', 'boats'].map(name => `${join(folder, name)}/`);
  expect(await suggestFolders(join(folder, 'bo'))).toEqual(names);
  expect(await suggestFolders(join(folder, '.b'))).toEqual([`${join(folder, '.bones')}/`]);
  expect(await suggestFolders('//server/share/')).toEqual([]);
  expect(await suggestFolders('bo')).toEqual([]);
});
