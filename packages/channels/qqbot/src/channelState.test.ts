/*
 * Checks how `ChannelState` limits replies by age and number, and how it keeps its data in a file.
 * Each test has its own temporary folder and a fake clock, so minutes pass at once and delayed
 * writes happen when the test moves the time on.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChannelState } from './channelState.ts';

const MINUTE = 60_000;
let folder: string;
let path: string;
const open = () => new ChannelState(path, () => {});

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qq-state-'));
  path = join(folder, 'state.json');
  // Runs before a test opens its state, so the timers and times used there follow the fake clock.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

// The pairs enclose the limits: a group's lies between 4 and 6 minutes, a user's between 59 and
// 61. Past it `takeReply` gives undefined.
test.each([
  ['a group', true, 4, 1],
  ['a group', true, 6, undefined],
  ['a user', false, 59, 1],
  ['a user', false, 61, undefined],
])('%s (%s) can be answered after %i minutes: %s', (_, isGroup, minutes, msgSeq) => {
  const state = open();
  state.noteMessage('chat', isGroup, 'm1');
  vi.advanceTimersByTime(minutes * MINUTE);
  expect(state.takeReply('chat')?.msg_seq).toBe(msgSeq);
});

test('a message is answered four times, also across a restart', () => {
  const first = open();
  first.noteMessage('chat', false, 'm1');
  expect([1, 2, 3].map(() => first.takeReply('chat')?.msg_seq)).toEqual([1, 2, 3]);
  first.hold('chat', 'Later');
  first.dispose();
  const second = open();
  // The number goes on at 4 after the three replies of the first instance, so both message and
  // count came from the file. The next call finds the four used up.
  expect(second.takeReply('chat')).toEqual({ msg_id: 'm1', msg_seq: 4 });
  expect(second.takeReply('chat')).toBeUndefined();
  expect(second.takeHeld('chat')).toEqual(['Later']);
  expect(second.takeHeld('chat')).toEqual([]);
});

test('what is said after a long work answers the latest message', () => {
  const state = open();
  const began = { msgId: 'm1', timestamp: Date.now() };
  state.noteMessage('chat', true, 'm1');
  expect(state.takeReply('chat', began)?.msg_id).toBe('m1');
  vi.advanceTimersByTime(6 * MINUTE);
  expect(state.takeReply('chat', began)).toBeUndefined();
  state.noteMessage('chat', true, 'm2');
  // `began` still names m1, which is 6 minutes old by now. The reply goes to m2 instead, and its
  // numbers start at 1 again.
  expect(state.takeReply('chat', began)).toEqual({ msg_id: 'm2', msg_seq: 1 });
});

test('many changes are one write, and a broken file is no obstacle', () => {
  // Valid JSON with bad entries: the pair without a type and the bare 7 are dropped, and "a"
  // remains. The null must not make `dropOldReplies` throw.
  writeFileSync(path, '{"chatTypeMap":[["a","group"],["b"],7],"replyMsgId":[["a",null]]}');
  const state = open();
  expect([...state.chatTypeMap]).toEqual([['a', 'group']]);
  state.dropOldReplies();
  for (const id of ['m1', 'm2', 'm3']) {
    state.noteMessage('chat', false, id);
    vi.advanceTimersByTime(100);
  }
  // 300 ms after the first change the file still lacks m1, so no write has followed that change
  // directly. After 500 ms more, the file has the expected keys in their order.
  expect(readFileSync(path, 'utf8')).not.toContain('m1');
  vi.advanceTimersByTime(500);
  expect(Object.keys(JSON.parse(readFileSync(path, 'utf8'))).slice(0, 5)).toEqual([
    'chatTypeMap',
    'replyMsgId',
    'msgSeqMap',
    'groupActiveMsgEnabled',
    'botOpenIdByGroup',
  ]);
});
