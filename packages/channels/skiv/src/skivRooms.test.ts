import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { messageKey, SkivState } from './channelCursor.ts';
import { ConversationOrder } from './conversationOrder.ts';
import { getRestartDelay, listImSources } from './imSources.ts';
import { withoutOwnMention } from './ownMention.ts';
import { fingerprintTodo } from './todoFingerprint.ts';

test('a new task is told from one that only has news', () => {
  const todo = { taskId: 't', subject: 'Paint', detail: { due: 5, list: [1, 2] } };
  // Keys are judged in lower case and by letters and digits alone, so 'Updated-At' becomes
  // updatedat and is left out.
  const news = {
    commentCount: 3,
    gmt_modified: 9,
    lastUpdateTime: 8,
    'Updated-At': 7,
    unreadNum: 1,
  };
  const same = {
    detail: { list: [1, 2], ...news, due: 5 },
    ...news,
    subject: 'Paint',
    taskId: 't',
  };
  expect(fingerprintTodo(same)).toBe(fingerprintTodo(todo));
  // The key updatedBy names no time, so it counts, and so does the order within a list.
  expect(fingerprintTodo({ ...todo, updatedBy: 'Ann' })).not.toBe(fingerprintTodo(todo));
  expect(fingerprintTodo({ ...todo, detail: { due: 5, list: [2, 1] } })).not.toBe(
    fingerprintTodo(todo),
  );
});

test('a command waits for the message before it, and not for the turn that it should stop', () => {
  const order = new ConversationOrder();
  const handed: string[] = [];
  const add = (key: string) => order.add('chat', key, () => handed.push(key));
  const say = (...keys: string[]) => keys.forEach(add);
  say('paint', '/cancel');
  expect(handed).toEqual(['paint']);
  // The start of "paint" is enough to release the command. If it had to wait for the end, there
  // would be nothing left to stop.
  order.noteStart('chat', 'paint');
  expect(handed).toEqual(['paint', '/cancel']);
  order.noteEnd('chat', '/cancel');
  // It can't begin before "paint" has ended.
  say('later', '/cancel again');
  expect(handed.slice(2)).toEqual(['later', '/cancel again']);
  for (const key of ['/cancel again', 'paint', 'later']) order.noteEnd('chat', key);
  say('new', 'newer');
  expect(handed.slice(4)).toEqual(['new']);
  // An end releases the next message too, even when no start was noted.
  order.noteEnd('chat', 'new');
  expect(handed.slice(5)).toEqual(['newer']);
});

test('a damaged cursor gives what is left of it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'cursor-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'cursor.json');
  const open = () => new SkivState(path, () => {});
  const state = open();
  const message = {
    type: 'user_im_message_receive_at',
    ...{ eventId: 'e', messageId: 'm', conversationId: 'c', content: '' },
    ...{ senderId: 's', senderName: 'S' },
  } as const;
  state.cursor.pendingMessages.push({ source: { kind: 'at' }, message, starts: 1 });
  // These are 2,001 ids, one more than are still known after reading, so id 0 has to be gone.
  for (let id = 0; id <= 2_000; id++) {
    state.markHandled(messageKey({ conversationId: 'c', messageId: `${id}` }));
  }
  state.save();
  const stored = JSON.parse(readFileSync(path, 'utf8'));
  stored.pendingMessages.push({ source: { kind: 'group' }, message }, null);
  stored.deliveries = [{ chatId: 'c', parts: 'none' }];
  stored.at = { watermark: -1, checkpoint: { startTime: 5, endTime: 4, cursor: 'x' } };
  writeFileSync(path, JSON.stringify(stored));
  const read = open();
  // Equal to the cursor from before the damage: bad entries are dropped one by one, and the sound
  // message beside them stays.
  expect(read.cursor).toEqual(state.cursor);
  expect([0, 1, 2_000].map(id => read.isHandled(`c\0${id}`))).toEqual([false, true, true]);
});

test.each([
  ['disabled', {}, ['direct']],
  ['open', { a: {} }, ['direct', 'at']],
  ['allowlist', { a: { requireMention: false }, b: {} }, ['direct', 'at', 'a']],
  [
    'open',
    { a: { requireMention: false }, '*': { requireMention: false } },
    ['direct', 'at', 'group-all'],
  ],
] as const)('with groups %s %j', (groupPolicy, groups, sources) => {
  // A group that needs no mention gets a source of its own, unless '*' says so for all groups:
  // then group-all covers it.
  const found = listImSources({ groupPolicy, groups });
  expect(found.map(it => (it.kind === 'group' ? it.conversationId : it.kind))).toEqual(sources);
});

test('a source that fails again and again is asked less often, and when it wants to be asked', () => {
  const waits = [0, 1, 2, 3, 6, 99].map(restarts => getRestartDelay(restarts) / 1_000);
  // The 5 s double with each restart. Six restarts would give 320 s, so the limit of 300 s
  // applies.
  expect(waits).toEqual([5, 10, 20, 40, 300, 300]);
  // A wait that is asked for replaces the 5 s and doubles as well.
  expect(getRestartDelay(1, 1_500)).toBe(3_000);
});

test.each([
  ['@Agent /cancel', '/cancel'],
  ['  @Agent yes ', 'yes'],
  ['@Agent ask @Ann', '@Agent ask @Ann'],
  ['Write to a@b.c', 'Write to a@b.c'],
  ['Why, @Agent ?', 'Why, @Agent ?'],
])('%j is read as %j', (text, words) => {
  expect(withoutOwnMention(text)).toBe(words);
});
