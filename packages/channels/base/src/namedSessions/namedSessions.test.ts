/*
 * Runs a NamedSessionManager on a real TaskRegistryFile in a temporary folder that each test gets
 * anew. Each call of open() builds a fresh manager on the same tasks.json, so a second call stands
 * for a restart. The callbacks share `busy` and `ended` with the tests: a test sets who is at work
 * in one and reads whose session was ended from the other.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import { NamedSessionManager } from './namedSessionManager.ts';
import { TaskRegistryFile } from './registryFile.ts';

let folder: string;
const busy = new Set<string | undefined>();
const ended: Array<string | undefined> = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tasks-'));
  busy.clear();
  ended.length = 0;
});
afterEach(() => rmSync(folder, { recursive: true }));

const open = (cwd = '/a') => {
  // Serves as both `rest` and `discard`, so `ended` tells which task was ended but not by which of
  // the two.
  const end = async ({ taskName }: SessionTarget) => void ended.push(taskName);
  const isBusy = ({ taskName }: SessionTarget) => busy.has(taskName);
  const file = new TaskRegistryFile(join(folder, 'tasks.json'), cwd);
  return new NamedSessionManager(file, { isBusy, rest: end, discard: end });
};
const ann = { channelName: 'c', chatId: '1', senderId: 'ann' };

test('messages go to the task that was chosen before them, also after a restart', async () => {
  const tasks = open();
  expect(await tasks.bind(ann)).toBeUndefined();
  // Nothing is awaited between these calls, so all four are under way at once. The first bind must
  // still give "one", although "two" is asked for before it has settled.
  const bound = [
    tasks.create(ann, 'one'),
    tasks.bind(ann),
    tasks.create(ann, 'two'),
    tasks.bind(ann),
  ];
  expect(await Promise.all(bound)).toEqual([undefined, 'one', undefined, 'two']);
  await expect(tasks.create(ann, 'one')).rejects.toThrow('already');
  await expect(tasks.create(ann, 'Two!')).rejects.toThrow('small letters');
  expect(await open().bind(ann)).toBe('two');
  expect(await open().bind({ ...ann, senderId: 'bob' })).toBeUndefined();
});

test('a task at work is neither closed nor reset', async () => {
  const tasks = open();
  await tasks.create(ann, 'one');
  busy.add('one');
  await expect(tasks.close(ann, 'one')).rejects.toThrow('is at work');
  await expect(tasks.reset(ann, 'one')).rejects.toThrow('is at work');
  busy.clear();
  await tasks.reset(ann, 'default');
  await tasks.close(ann, 'one');
  // The two refused calls left no entry. The default task reaches the callbacks with an undefined
  // `taskName`, while bind and list call it "default".
  expect(ended).toEqual([undefined, 'one']);
  expect(await tasks.bind(ann)).toBe('default');
  expect(tasks.list(ann, true).map(({ name, status }) => [name, status])).toEqual([
    ['default', 'open'],
    ['one', 'closed'],
  ]);
});

test('tasks of another folder are put aside, and a damaged list stays', async () => {
  await open().create(ann, 'one');
  expect(open('/b').list(ann, true)).toEqual([]);
  expect(readdirSync(folder).join()).toContain('tasks.json.stale-');
  writeFileSync(join(folder, 'tasks.json'), '{');
  // The error comes out of open() itself rather than a promise, hence the function around it.
  expect(() => open()).toThrow('Failed to read named-session registry');
});
