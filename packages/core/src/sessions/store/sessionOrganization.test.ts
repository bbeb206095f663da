/*
 * Runs the organization service against a real file in a temporary folder that each test gets
 * anew. The tests go through the public methods and then look at what they return, at the bytes on
 * the disk or at the warnings gathered in an array. Together they cover refused groups, the
 * ordinary life of groups and pins, and what happens to a file with bad content.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SessionOrganizationService } from './sessionOrganization.ts';

let folder: string;
let path: string;
let warnings: string[];
let service: SessionOrganizationService;

beforeEach(() => {
  // The service keeps its queue and its given warnings by path for the whole process, so a new
  // folder also keeps the tests apart.
  folder = mkdtempSync(join(tmpdir(), 'organization-'));
  path = join(folder, 'session-organization.json');
  warnings = [];
  service = new SessionOrganizationService({ getProjectDir: () => folder }, it =>
    warnings.push(it),
  );
});

afterEach(() => rmSync(folder, { recursive: true }));

test.each([
  [{ name: 7, color: 'red' }, 'invalid_group_name'],
  [{ name: '  ', color: 'red' }, 'invalid_group_name'],
  [{ name: 'x'.repeat(65), color: 'red' }, 'invalid_group_name'],
  [{ name: 'a\u200bb', color: 'red' }, 'invalid_group_name'],
  [{ name: 'a', color: '#abc' }, 'invalid_group_color'],
  [{ name: ' MÜLL ', color: 'red' }, 'group_name_conflict'],
])('refuses the group %j', async (group, code) => {
  // Stored first so that the last case, which differs in case and outer spaces, has something to
  // clash with.
  await service.createGroup({ name: 'Müll', color: '#A1B2C3' });
  const before = readFileSync(path, 'utf8');
  await expect(service.createGroup(group)).rejects.toMatchObject({ code });
  expect(readFileSync(path, 'utf8')).toBe(before);
  expect(await service.listGroups()).toMatchObject([{ name: 'Müll', color: '#a1b2c3', order: 0 }]);
});

test('groups, pins and colours of sessions', async () => {
  // Both start without waiting for each other. The lock runs them in the order of the calls, so
  // "one" gets order 0 and "two" order 1.
  const [one, two] = await Promise.all(
    ['one', 'two'].map(name => service.createGroup({ name, color: 'red' })),
  );
  // Order -1 sorts before the 0 of "one".
  await service.updateGroup(two!.id, { name: 'Two', order: -1 });
  expect((await service.listGroups()).map(({ name }) => name)).toEqual(['Two', 'one']);
  await expect(service.updateGroup(two!.id, { name: 'ONE' })).rejects.toThrow('already exists');

  const pinned = await service.updateSessionOrganization('a', { isPinned: true, groupId: one!.id });
  const again = await service.updateSessionOrganization('a', { isPinned: true, color: 'blue' });
  expect(again).toMatchObject({ pinnedAt: pinned.pinnedAt, groupId: one!.id, color: 'blue' });
  await expect(service.updateSessionOrganization('a', { groupId: 'x' })).rejects.toMatchObject({
    code: 'group_not_found',
  });
  expect(await service.deleteGroup('x')).toBe(false);
  expect(await service.deleteGroup(one!.id)).toBe(true);
  const unpinned = await service.updateSessionOrganization('a', { isPinned: false });
  expect(unpinned).toMatchObject({ groupId: null, isPinned: false });
  expect(unpinned).not.toHaveProperty('pinnedAt');
  // "a" still has an entry here, so the removal gets as far as the write, and the throw must leave
  // that entry on the disk.
  await expect(
    service.removeSession('a', {
      assertCanCommit: () => {
        throw new Error('lost');
      },
    }),
  ).rejects.toThrow('lost');
  expect((await service.readSnapshot()).sessions.size).toBe(1);
  await service.removeSessions(['a', 'a', 'b']);
  expect((await service.readSnapshot()).sessions.size).toBe(0);
});

test('what is damaged is neither used nor overwritten', async () => {
  const group = { id: '1', name: 'A', color: 'beige', order: 0, createdAt: '', updatedAt: '' };
  // The second has the name of the first but for case, the third lacks most members; only the
  // first is to survive.
  const groups = [group, { ...group, id: '2', name: 'a' }, { id: '3' }];
  writeFileSync(
    path,
    JSON.stringify({ groups, sessions: { s: { color: 'beige', groupId: '9' } } }),
  );
  const { sessions } = await service.readSnapshot();
  expect(sessions.get('s')).toMatchObject({ color: null, groupId: null });
  expect(await service.listGroups()).toEqual([{ ...group, color: 'gray' }]);
  // Groups 1 and 2 give one warning each, although the file has been read twice by now.
  expect(warnings.filter(text => text.includes('unsupported color'))).toHaveLength(2);

  writeFileSync(path, '{"groups":');
  await expect(service.createGroup({ name: 'b', color: 'red' })).rejects.toMatchObject({
    code: 'session_organization_store_unreadable',
  });
  expect(readFileSync(path, 'utf8')).toBe('{"groups":');
});
