/*
 * Runs a SettingsWatcher on real files in a test home and checks which batches of change events
 * reach a listener. The watcher cases go through watch(), which loads the settings, collects
 * batches and broken-file reports, and settles once watching has begun. They then edit files and
 * poll with vi.waitFor, because reloads come only after a debounce. The tables at the end check
 * the two pure helpers without touching files.
 */
import { renameSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, describe, expect, test, vi } from 'vitest';
import type { LoadedSettings } from '../settings/settings.ts';
import { loadSettings } from '../settings/settingsLoader.ts';
import {
  collectChangedKeys,
  isRestartRequiredKey,
  type SettingsChangeEvent,
  SettingsWatcher,
} from './settingsWatcher.ts';

const files = useTestHome();
let watcher: SettingsWatcher | undefined;
// Also runs after the table cases, where the watcher may be undefined or already stopped; stopping
// twice does no harm.
afterEach(() => watcher?.stopWatching());

async function watch(
  whileStarting = () => {},
): Promise<{ settings: LoadedSettings; batches: SettingsChangeEvent[][]; broken: string[] }> {
  const settings = loadSettings(files.project, { workspaceTrusted: true });
  const batches: SettingsChangeEvent[][] = [];
  const broken: string[] = [];
  watcher = new SettingsWatcher(settings, (path, message) => broken.push(`${path}: ${message}`));
  watcher.addChangeListener(() => {
    throw new Error('a listener that fails must not stop the others');
  });
  watcher.addChangeListener(events => {
    batches.push(events);
  });
  // Runs between loading and watching, so an edit made here has no watcher to see it. Only the
  // comparison of the loaded text with the disk in startWatching finds it.
  whileStarting();
  await watcher.startWatching();
  return { settings, batches, broken };
}

describe('SettingsWatcher', () => {
  test('broken text changes nothing, the repaired file gives one event', async () => {
    files.write(files.userFile, { permissions: { deny: ['a'] } });
    const { settings, batches, broken } = await watch();
    const reload = vi.spyOn(settings, 'reloadScopeFromDisk');
    files.write(files.userFile, '{ "permissions": ');
    // Waits until the broken text was really read; otherwise the repair could fall into the same
    // debounce and the broken state would go unseen.
    await vi.waitFor(() => expect(reload).toHaveReturnedWith(false), 5000);
    expect(settings.merged.permissions?.deny).toEqual(['a']);
    await vi.waitFor(() => expect(broken).toHaveLength(1), 8000);
    expect(broken[0]).toMatch(/settings\.json: .*line 1/);

    // The writes follow each other well within the 300 ms debounce, so one reload compares the
    // last state with the one kept from before the break: deny goes from a to a, b, and the values
    // between never show.
    for (const deny of [['b'], ['c'], ['a', 'b']]) {
      files.write(files.userFile, { permissions: { deny }, ui: { theme: 'x' } });
    }
    await vi.waitFor(() => expect(batches).toHaveLength(1), 5000);
    expect(batches[0]).toEqual([
      {
        scope: 'User',
        path: files.userFile,
        changeType: 'modified',
        changedKeys: ['permissions.deny', 'ui.theme'],
        previous: { permissions: { deny: ['a'] } },
      },
    ]);
    expect(settings.merged.permissions?.deny).toEqual(['a', 'b']);
  });

  test('an edit while the session starts is not lost', async () => {
    files.write(files.userFile, {});
    const { settings, batches } = await watch(() => {
      files.write(files.userFile, { ui: { hideTips: true } });
    });
    await vi.waitFor(() => expect(batches).toHaveLength(1), 5000);
    expect(settings.merged.ui?.hideTips).toBe(true);
  });

  test('what the program writes itself, or what needs a restart, is no news', async () => {
    files.write(files.userFile, { ui: {} });
    const { settings, batches } = await watch();
    const reload = vi.spyOn(settings, 'reloadScopeFromDisk');
    process.env['SOME_THEME'] = 'x';
    settings.setValue('User', 'ui.theme', '$SOME_THEME');
    // An empty list of batches proves nothing until the reload has happened, so the call is
    // awaited first.
    await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(1), 5000);
    // Repeats the theme so that only the restart key differs: the merged value changes, yet no
    // event is sent.
    files.write(files.userFile, {
      ui: { theme: '$SOME_THEME' },
      security: { folderTrust: { enabled: false } },
    });
    await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(2), 5000);
    expect(settings.merged.security?.folderTrust?.enabled).toBe(false);
    expect(batches).toEqual([]);
  });

  test('follows a link to a file elsewhere, also when that is replaced', async () => {
    const dotfile = join(files.home, 'dotfiles', 'tarn.json');
    files.write(dotfile, {});
    symlinkSync(dotfile, files.userFile);
    const { batches } = await watch();
    for (const theme of ['a', 'b', 'c']) {
      files.write(`${dotfile}.new`, { ui: { theme } });
      renameSync(`${dotfile}.new`, dotfile);
      // Taking the batches out makes each round wait for a fresh one, which shows that watching
      // survives every replacement.
      await vi.waitFor(() => expect(batches.splice(0)).toHaveLength(1), 5000);
    }
  });

  test('follows a settings folder that appears, goes and comes back', async () => {
    const { batches } = await watch();
    const types = () => batches.flat().map(({ changeType }) => changeType);
    files.write(files.workspaceFile, { ui: { theme: 'a' } });
    await vi.waitFor(() => expect(types()).toEqual(['created']), 5000);
    rmSync(dirname(files.workspaceFile), { recursive: true });
    await vi.waitFor(() => expect(types()).toEqual(['created', 'deleted']), 5000);
    files.write(files.workspaceFile, { ui: { theme: 'b' } });
    await vi.waitFor(() => expect(types()).toEqual(['created', 'deleted', 'created']), 5000);
    // Shows that the watcher is back on the file itself, not just on its folder's return.
    files.write(`${files.workspaceFile}.new`, { ui: { theme: 'c' } });
    renameSync(`${files.workspaceFile}.new`, files.workspaceFile);
    await vi.waitFor(() => expect(types()).toHaveLength(4), 5000);
  });
});

// An added empty object has no inner keys to name, so its own path c is given; arrays count as one
// value, order included.
test.each([
  [{ a: { b: 1 } }, { a: { b: 2 } }, ['a.b']],
  [{ a: { b: 1 } }, { a: 3 }, ['a']],
  [{ a: [1, 2] }, { a: [2, 1], c: {} }, ['a', 'c']],
  [{}, { a: { b: { c: 1 } } }, ['a.b.c']],
  [{ a: undefined }, {}, []],
])('from %j to %j changes %j', (before, after, keys) => {
  expect(collectChangedKeys(before, after)).toEqual(keys);
});

// A key without a definition loses its last part and is looked up again, until no dot is left and
// the answer is false.
test.each([
  ['security.folderTrust.enabled', true],
  ['mcpServers.docs.command', false],
  ['unknown.key', false],
])('%s needs a restart: %s', (key, expected) => {
  expect(isRestartRequiredKey(key)).toBe(expected);
});
