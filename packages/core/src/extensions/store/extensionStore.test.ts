/*
 * Runs the extension store against real files in a temporary folder: journals of unfinished
 * changes, broken state files, rules written by another program, and changes made at once. Each
 * test begins with a new folder and a store that is told of one extension, `tools`. `change`
 * stages a small file and commits it, and `readInstalled` then shows by its content which version
 * is in place. The generation of the state tells how many changes have counted.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hashText } from '../extensionId.ts';
import { ExtensionStore } from './extensionStore.ts';
import { createTransactionId } from './journal.ts';
import { getStorePaths } from './storePaths.ts';
import { getActivation, type StoreState } from './storeState.ts';

let root: string;
let store: ExtensionStore;
const tools = { id: hashText('tools'), name: 'tools' };

beforeEach(() => {
  // The temporary folder can lie behind a link, as on macOS. Its real path is used because the
  // tests compare paths as text.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-store-')));
  const paths = getStorePaths(join(root, 'extensions'));
  // `tools` is reported as installed even before a test installs it, which matters when the state
  // has to be rebuilt.
  store = new ExtensionStore({ paths, listInstalled: async () => [tools] });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Each call gets a folder of its own under a new transaction id, so changes that run at once don't
 * share files.
 */
function stage(content: string): string {
  const folder = join(store.paths.staging, createTransactionId());
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'a.txt'), content);
  return folder;
}

/**
 * An uninstall has no content, and then the member `stagingDirectory` is left out entirely.
 */
function change(operation: 'install' | 'update' | 'uninstall', content?: string) {
  return store.commitArtifact({
    operation,
    identity: tools,
    ...(content !== undefined && { stagingDirectory: stage(content) }),
  });
}

const readInstalled = () => readFileSync(join(store.paths.extensionsDir, 'tools/a.txt'), 'utf8');

test('a change that was cut off is taken back, or brought to its end', async () => {
  const first = await change('install', '1');
  expect(first).toMatchObject({ generation: 1, extensions: { [tools.id]: { name: 'tools' } } });
  const { extensionsDir, rollback, transactions } = store.paths;
  // Writes by hand what an update leaves when it stops just after the swap: a journal, and a
  // backup with the content `0`. `members` comes last in the journal and can replace any of its
  // fields.
  const write = (targetGeneration: number, members: object = {}) => {
    const transactionId = createTransactionId();
    const journal = {
      version: 1,
      transactionId,
      operation: 'update',
      phase: 'artifact_swapped',
      previousGeneration: targetGeneration - 1,
      targetGeneration,
      targetSnapshot: { ...first, generation: targetGeneration },
      destinationDirectory: join(extensionsDir, 'tools'),
      backupDirectory: join(rollback, transactionId),
      stagingDirectory: join(store.paths.staging, transactionId),
      ...members,
    };
    mkdirSync(join(rollback, transactionId));
    writeFileSync(join(rollback, transactionId, 'a.txt'), '0');
    writeFileSync(join(transactions, `${transactionId}.json`), JSON.stringify(journal));
  };
  // The stored state is at generation 1 already, so this change had reached its end, and the
  // installed `1` stays.
  write(1);
  // The callback does nothing; taking the lock is what has the leftover journals dealt with.
  await store.withLock(async () => {});
  expect(readInstalled()).toBe('1');
  // Generation 2 was never stored, so the swap is undone and the `0` of the backup returns.
  write(2);
  await store.withLock(async () => {});
  expect(readInstalled()).toBe('0');

  // Somebody wants the home folder of the user to go.
  write(9, { destinationDirectory: root });
  // Both journals name a folder that isn't theirs to touch: first the root as destination, now the
  // folder of all extensions as backup.
  write(9, { backupDirectory: join(root, 'extensions') });
  await store.withLock(async () => {});
  expect(readInstalled()).toBe('0');
  // The backups are cleared away, those of the two refused journals included.
  expect(readdirSync(rollback)).toEqual([]);
  const kept = readdirSync(transactions);
  // The two journals that were dealt with are gone. The refused ones are kept under another name,
  // where they can still be looked at.
  expect(kept).toHaveLength(2);
  expect(kept.every(name => name.includes('.json.corrupt-'))).toBe(true);
});

test('a lost state comes back from the one before it, or from what is installed', async () => {
  await change('install', '1');
  await store.setDefaultActivation([tools], 'disabled');
  const { statePath, previousStatePath } = store.paths;
  // JSON that breaks off in the middle, as after a write that was cut short.
  writeFileSync(statePath, '{"generation":');
  const load = async () => 'loaded';
  const restored = await store.readConsistent(load);
  // The install gave generation 1 and the disabling 2, so the restored state goes on past both.
  expect(restored.snapshot).toMatchObject({ generation: 3, extensions: { [tools.id]: {} } });

  await store.setDefaultActivation([tools], 'disabled');
  writeFileSync(statePath, 'x');
  // With both files unreadable there is no earlier state to go back to, yet the extension must
  // still be disabled.
  writeFileSync(previousStatePath, 'x');
  const { snapshot } = await store.readConsistent(load);
  expect(getActivation(snapshot, tools, root).effective).toBe('disabled');
});

test('rules that another program has written count until the next word', async () => {
  await change('install', '1');
  await store.setWorkspaceActivation([tools], join(root, 'a'), 'disabled');
  const { enablementPath } = store.paths;
  const path = join(root, 'a');
  // The rules are kept by name, not by id; `!` turns an extension off for the path behind it.
  expect(JSON.parse(readFileSync(enablementPath, 'utf8'))).toEqual({
    tools: { overrides: [`!${path}/`] },
  });
  // Everything is off except below `b`. The later rule outweighs the earlier one, as the
  // expectation for `b/c` shows.
  const rules = { tools: { overrides: ['!/*', `${root}/b/*`] }, other: { overrides: ['!/*'] } };
  writeFileSync(enablementPath, JSON.stringify(rules));
  const later = new Date(Date.now() + 10_000);
  // Ten seconds ahead, so the file looks newer than the store's own last write even where file
  // times are coarse.
  utimesSync(enablementPath, later, later);
  const isOn = (state: StoreState, folder: string) =>
    getActivation(state, tools, join(root, folder)).effective === 'enabled';
  const foreign = await store.readSnapshot();
  expect(['a', 'b/c', 'd'].map(folder => isOn(foreign, folder))).toEqual([false, true, false]);

  const own = await store.setWorkspaceActivation([tools], join(root, 'b/c'), 'disabled');
  expect(isOn(own, 'b/c')).toBe(false);
  // Taking back the word on `b/c` leaves it off, while its neighbour `b/d` still follows the
  // foreign rule.
  const inherited = await store.setWorkspaceActivation([tools], join(root, 'b/c'), 'inherit');
  expect([isOn(inherited, 'b/c'), isOn(inherited, 'b/d')]).toEqual([false, true]);
  // Rules for an extension that the store doesn't know must outlast its own writes.
  expect(JSON.parse(readFileSync(enablementPath, 'utf8'))).toMatchObject({
    other: { overrides: ['!/*'] },
  });
  // A new default also does away with what was said about single folders, so even `a` is on.
  const all = await store.setDefaultActivation([tools], 'enabled');
  expect(['a', 'b/c', 'd'].map(folder => isOn(all, folder))).toEqual([true, true, true]);
});

test('changes of one process and of two objects follow each other', async () => {
  await change('install', '1');
  // A second object on the same paths shares no memory with the first, so only the files can keep
  // the two in order.
  const other = new ExtensionStore({ paths: store.paths });
  await Promise.all([
    store.setDefaultActivation([tools], 'disabled'),
    other.setWorkspaceActivation([tools], root, 'enabled'),
    change('update', '2'),
  ]);
  const state = await store.readSnapshot();
  // The install and the three changes make 4; a smaller number would mean that one had overwritten
  // another.
  expect(state.generation).toBe(4);
  // Both settings survive the update. The artifact has its own count, 2 for install and update,
  // while the state is at 4.
  expect(state.extensions[tools.id]).toMatchObject({
    defaultActivation: 'disabled',
    workspaceOverrides: { [root]: 'enabled' },
    artifactGeneration: 2,
  });
  await change('uninstall');
  expect(existsSync(join(store.paths.extensionsDir, 'tools'))).toBe(false);
  // The entry goes along with the folder, and with it the settings made above.
  expect((await store.readSnapshot()).extensions).toEqual({});
});
