/*
 * Checks how changed paths are sorted into reload, re-read or nothing, and then runs the watcher
 * on real files in a temporary folder. Each test gets one installed and one linked extension, a
 * store file with generation 1 and a fresh refresh state. What that state announces is collected
 * in `told`, and `tellMutation` plays the part of the extension manager.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { ExtensionRefreshState } from '@tarn-code/core/extensions/extensionRefreshState';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ExtensionFileWatcher } from './extensionFileWatcher.ts';

type MutationListener = Parameters<ExtensionManager['addMutationListener']>[0];

let root: string;
let watcher: ExtensionFileWatcher;
let state: ExtensionRefreshState;
let told: string[];
let tellMutation: MutationListener;

const extensions = () => join(root, 'extensions');

beforeEach(() => {
  // Links in the temporary path are resolved, because the watcher compares paths as text.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'extension-watcher-')));
  write('extensions/tools/tarn-extension.json');
  write('linked/tarn-extension.json');
  write('extension-store/state.json', '{"generation":1}');
  told = [];
  state = new ExtensionRefreshState();
  // A stale change is noted by its reason, the others by their kind, so a test can tell which path
  // led to the mark.
  state.onChange(change => told.push(change.kind === 'stale' ? change.reason : change.kind));
  const records = [
    createRecord('tools', join(extensions(), 'tools')),
    {
      ...createRecord('linked', join(extensions(), 'linked')),
      installMetadata: { type: 'link' as const, source: join(root, 'linked') },
    },
  ];
  const manager: Pick<ExtensionManager, 'addMutationListener'> = {
    // Keeps the listener, so that a test can begin and end a mutation by hand.
    addMutationListener(listener) {
      tellMutation = listener;
      return () => {};
    },
  };
  const session = { getActiveExtensions: () => records, getExtensionManager: () => manager };
  watcher = new ExtensionFileWatcher(session, extensions(), state);
});
afterEach(() => {
  watcher.stopWatching();
  rmSync(root, { recursive: true, force: true });
});

function createRecord(name: string, path: string): ExtensionRecord {
  // The hooks file lies outside of the `hooks` folder on purpose: `checks/hooks.json` can be stale
  // only because the manifest names it.
  const config = { name, hooks: './checks/hooks.json' };
  return { id: name, name, path, isActive: true, contextFiles: [], config };
}

function write(file: string, text = '{}'): void {
  mkdirSync(dirname(join(root, file)), { recursive: true });
  writeFileSync(join(root, file), text);
}

test.each([
  ['extensions/tools/TARN.md', 'stale'],
  ['extensions/tools/checks/hooks.json', 'stale'],
  ['extensions/tools/tarn-extension.json', 'stale'],
  ['extensions/tools/commands/a.md', 'content'],
  ['extensions/tools/docs/a.md', false],
  ['extensions/without-manifest/docs/a.md', 'stale'],
  ['extensions/extension-enablement.json', 'stale'],
  ['extensions/notes.txt', false],
  ['linked', 'stale'],
  ['linked/skills/a/SKILL.md', 'content'],
  ['elsewhere/TARN.md', false],
])('a change of %s is answered with %s', (file, action) => {
  // `docs/a.md` shows the role of the manifest: under `tools`, which has one, it means nothing,
  // and under `without-manifest` it is stale.
  expect(watcher.getRefreshAction('change', join(root, file))).toBe(action);
});

test.each([
  ['/x/node_modules/a.md', true],
  ['C:\\x\\.git\\HEAD', true],
  ['/x/notes.txt~', true],
  ['/x/a.swp', true],
  ['/x/a.swap', false],
])('%s is ignored: %s', (path, expected) => {
  expect(watcher.isIgnored(path)).toBe(expected);
});

test('tells of what others change, and not of our own work', async () => {
  await watcher.startWatching();
  write('linked/commands/a.md', 'A command.');
  // `splice(0)` also empties the list, so that the next check begins with nothing told.
  await vi.waitFor(() => expect(told.splice(0)).toEqual(['content']), 5_000);

  tellMutation({ phase: 'start', id: 'install' });
  write('extensions/new/tarn-extension.json');
  write('extension-store/state.json', '{"generation":2}');
  // Twice the debounce time, so a mark that was wrongly scheduled would have been made by now.
  await sleep(ExtensionFileWatcher.DEBOUNCE_MS * 2);
  tellMutation({ phase: 'end', id: 'install' });
  // An end without a matching start must do nothing.
  tellMutation({ phase: 'end', id: 'unknown' });
  // Generation 2 was written during the mutation and taken over at its end, so it is no news.
  // Generation 3 is.
  watcher.markStoreGenerationChanged(2);
  expect(told).toEqual([]);
  watcher.markStoreGenerationChanged(3);
  expect(told.splice(0)).toEqual(['extension store generation changed']);
});

test('follows the folder of the extensions when it goes and comes back', async () => {
  await watcher.startWatching();
  rmSync(extensions(), { recursive: true });
  await vi.waitFor(() => expect(told).toEqual(['extension files changed']), 5_000);
  state.clearExtensionsChanged();
  // Leaves time for late events of the removal, which are then thrown away with the rest of
  // `told`.
  await sleep(200);
  told.length = 0;
  write('extensions/tools/tarn-extension.json');
  await vi.waitFor(() => expect(told).toEqual(['extension directory created']), 5_000);
});
