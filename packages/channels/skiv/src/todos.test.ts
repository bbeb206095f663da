import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { SkivState } from './channelCursor.ts';
import type { SkivTodoTask } from './client/todoListing.ts';
import type { SkivRequest } from './requests.ts';
import { Todos } from './todos.ts';

afterEach(() => {
  vi.useRealTimers();
});

function openTodos() {
  const folder = mkdtempSync(join(tmpdir(), 'todos-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const listed = new Map<string, SkivTodoTask>();
  const allowed = new Set(['ann']);
  const handed: SkivRequest[] = [];
  const told: string[] = [];
  const client = {
    listTodoTasks: async () => [...listed.values()],
    // As the details can't be read, each envelope here is built from what the list tells.
    readTodoTask: async () => Promise.reject(new Error('No details today')),
  };
  const desk = {
    name: 'work',
    handOver: (request: SkivRequest) => void handed.push(request),
    announcePairing: ({ senderId }: { senderId: string }) => void told.push(senderId),
    isAllowed: (senderId: string) => allowed.has(senderId),
    log() {},
  };
  // Each call reads the cursor file anew and starts with nothing in hand, while list, desk and
  // allowed senders stay shared.
  const open = () => {
    const state = new SkivState(join(folder, 'cursor.json'), () => {});
    return new Todos({ desk, client, state, signal: new AbortController().signal });
  };
  const set = (taskId: string, title: string, creatorId = 'ann', more: object = {}) =>
    listed.set(taskId, { taskId, title, creatorId, data: { title, ...more } });
  // Empties the array, so each check sees only what came since the one before.
  const takeHanded = () => handed.splice(0).map(({ envelope }) => envelope.displayText);
  return { open, set, listed, allowed, handed, told, takeHanded };
}

test('each change of a todo is work for one turn, and what the agent changes for none', async () => {
  const { open, set, listed, handed, takeHanded } = openTodos();
  const todos = open();
  // The first round only takes note of what is there, so 'old' is never handed over at this point.
  set('1', 'old');
  await todos.poll();
  set('2', 'new');
  await todos.poll();
  // In hand it is not handed over again, however it changes.
  set('2', 'changed by the agent');
  const list = todos.poll();
  const [request] = handed;
  request?.settle();
  await list;
  await todos.poll();
  expect(takeHanded()).toEqual(['new']);
  set('1', 'old', 'ann', { commentCount: 2 });
  await todos.poll();
  expect(takeHanded()).toEqual([]);

  // Once it is missing in a list, and then it was done for a while.
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const goneMs of [1_000, 600_000]) {
    const gone = listed.get('1');
    listed.delete('1');
    await todos.poll();
    vi.setSystemTime(Date.now() + goneMs);
    if (gone) listed.set('1', gone);
    await todos.poll();
    expect(takeHanded()).toEqual(goneMs > 60_000 ? ['old'] : []);
  }
});

test('the todo of a stranger waits until he is let in, and he is told once', async () => {
  const { open, set, allowed, told, takeHanded } = openTodos();
  // Uses up the first round on an empty list. Otherwise 'tea' would merely be noted.
  await open().poll();
  set('1', 'tea', 'bob');
  const todos = open();
  await todos.poll();
  await open().poll();
  expect([told, takeHanded()]).toEqual([['bob'], []]);
  allowed.add('bob');
  await todos.poll();
  // A service that is killed now begins with it again.
  await open().poll();
  expect(takeHanded()).toEqual(['tea', 'tea']);
});
