/*
 * Runs the registration store on real files, in a new temporary folder for each test. Covered are
 * simultaneous additions by two stores, names that follow their workspaces, writes that happen
 * only on a change, the limit, and the cleaning of display names.
 */
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { normalizeWorkspaceDisplayName, WorkspaceRegistrationStore } from './registrationStore.ts';
import { workspaceRegistrationId } from './workspaceRegistrationId.ts';

let folder: string;
let store: WorkspaceRegistrationStore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'registrations-'));
  store = new WorkspaceRegistrationStore('/main', folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('what two daemons store at the same moment is all there, once', async () => {
  // The trailing slash makes no difference to the file's name, so both stores work on one file, as
  // two daemons of the same project would.
  const other = new WorkspaceRegistrationStore('/main/', folder);
  const paths = Array.from({ length: 12 }, (_, index) => `/p${index}`);
  const added = await Promise.all([
    ...paths.map(path => store.add(path, ' ')),
    ...paths.map(path => other.add(`${path}/`, 'Name')),
  ]);
  // There are 24 calls for 12 folders. Whichever spelling comes first is stored, and the other
  // call returns false.
  expect(added.filter(Boolean)).toHaveLength(12);
  expect(
    store
      .read()
      .workspaces.map(path => path.replace(/\/$/, ''))
      .sort(),
  ).toEqual(paths.sort());
  expect(statSync(store.path).mode & 0o777).toBe(0o600);
});

test('names go with their workspaces, and nothing is written without a change', async () => {
  await store.add('/a', 'A');
  await store.add('/b');
  const ids = ['/a', '/b', '/c'].map(workspaceRegistrationId);
  // `/a` counts although it is already called "A", and `/c` does not because it isn't stored,
  // which makes 2.
  expect(await store.setDisplayNameByIds(ids, 'A')).toBe(2);
  expect(Object.values(store.read().displayNames ?? {})).toEqual(['A', 'A']);
  expect(await store.removeByIds(ids.slice(0, 1))).toBe(1);
  // This clears the last name left, so `displayNames` is missing from the file altogether.
  expect(await store.setDisplayNameByIds(ids)).toBe(1);
  const text = readFileSync(store.path, 'utf8');
  expect(JSON.parse(text)).toEqual({
    schemaVersion: 1,
    primaryWorkspace: '/main',
    workspaces: ['/b'],
  });
  expect(await store.removeById('0000')).toBe(false);
  expect(readFileSync(store.path, 'utf8')).toBe(text);
  await expect(store.add('/main/')).rejects.toThrow(
    'can not be stored'.replace('can not', 'cannot'),
  );
  // `/b` is still there, and with `/p1` to `/p23` the store holds exactly 24.
  for (let index = 1; index < 24; index++) await store.add(`/p${index}`);
  await expect(store.add('/one-more')).rejects.toThrow('limit of 24');
});

test.each<[unknown, string | RegExp | undefined]>([
  ['  ', undefined],
  [` ${'x'.repeat(128)} `, 'x'.repeat(128)],
  ['x'.repeat(129), /exceeds 128/],
  ['a\tb', /control characters/],
  [7, /must be a string/],
])('the name %j: %s', (value, expected) => {
  const read = () => normalizeWorkspaceDisplayName(value);
  if (expected instanceof RegExp) expect(read).toThrow(expected);
  else expect(read()).toBe(expected);
});
