/*
 * Runs the contact store and ChannelContacts together on a real file in a temporary folder that
 * lasts for one test. A clock set by hand drives the single story: renamed members, a refused
 * observation, expiry after a month, and a file of another version.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ObservedContactStore } from './observedContactStore.ts';
import { ChannelContacts } from './observedContacts.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'contacts-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('the newest name of a member counts, in his group before elsewhere', () => {
  let now = Date.parse('2026-01-01');
  const path = join(folder, 'contacts.json');
  const store = new ObservedContactStore(path, { maxCount: 3, now: () => new Date(now) });
  const group = { id: '-5', label: 'Team' };
  const observe = (label: string, fields: object = {}) => {
    // Two minutes lie between observations, more than the minute within which a repeated one isn't
    // written.
    now += 120_000;
    store.observe('c', { user: { id: '1', label }, ...fields });
  };
  observe('Ann');
  observe('Ann B.', { group });
  observe('Annie', { group });
  observe('Anna');
  const contacts = new ChannelContacts(store, 'c', () => {});
  const find = (chatId: string) => contacts.findSenderName({ chatId, senderId: '1' });
  // In group "-5" the older "Annie" wins over the newer "Anna". Chats "1" and "2" are no known
  // groups, so the name seen outside groups counts.
  expect([find('-5'), find('1'), find('2')]).toEqual(['Annie', 'Anna', 'Anna']);
  expect(store.list().groups).toMatchObject([{ id: '-5', users: [{ id: '1', label: 'Annie' }] }]);
  // A topic without its group is refused.
  expect(() => observe('x', { topic: group })).toThrow('Invalid observed contact observation.');

  // After a month nobody is known any more.
  now += 31 * 24 * 60 * 60_000;
  store.observe('c', { user: { id: '2', label: 'Bob' } });
  // Bob's arrival drops both of the older entries, as 31 days exceed the 30 that are kept.
  expect(JSON.parse(readFileSync(path, 'utf8')).observations).toHaveLength(1);
  writeFileSync(path, '{"version": 2}');
  expect(() => observe('Ann')).toThrow('Unsupported observed contact registry version.');
  expect(readFileSync(path, 'utf8')).toBe('{"version": 2}');
});
