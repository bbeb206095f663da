/*
 * Tests the way into a channel at two levels: the pairing store against real files in a temporary
 * folder, and the decisions that follow from a parsed config, a message and that store. Folder and
 * store are made anew before each test and each table row, so requests and approvals of one can't
 * count in another. The rows of both tables name only what differs from a plain case, and the rest
 * comes from the parser's defaults and the shared message.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseChannelConfig } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { PairingStore } from './pairingStore.ts';
import { admit, mayBeOverheard } from './preflight.ts';

let folder: string;
let store: PairingStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'pairing-'));
  store = new PairingStore('my chat', folder);
});
afterEach(() => {
  // Runs after a failed test too, so a clock that was moved doesn't stay moved for the next one.
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

/**
 * A person asks for himself unless a sender is given, while a group needs somebody who asks on its
 * behalf.
 */
const ask = (id: string, type: 'user' | 'group' = 'user', sender = id) =>
  store.createSubjectRequest({ type, id }, sender, 'Ann');

test('a code lets one person in, in any letter case, for an hour', () => {
  const answer = ask('1');
  expect(ask('1')).toEqual(answer);
  // The group is a new subject, but sender 1 already has a request waiting, and one sender may
  // hold only one.
  expect(ask('-5', 'group', '1')).toEqual({ rejected: 'sender_pending' });
  const code = 'code' in answer ? answer.code : '';
  expect(store.approve(code.toLowerCase())?.subject.id).toBe('1');
  // The first approval took the request out of the pending file, so its code finds nothing now.
  expect(store.approve(code)).toBeUndefined();
  expect(store.isApproved({ type: 'user', id: '1' })).toBe(true);
  expect(store.revoke('1')).toBe(true);
  expect(store.isApproved({ type: 'user', id: '1' })).toBe(false);

  const late = ask('2');
  // The request carries the real time, and 61 minutes later it is past the limit of 60. Only
  // `Date` is replaced, so timers run as usual.
  vi.useFakeTimers({ now: Date.now() + 61 * 60_000, toFake: ['Date'] });
  expect(store.approve('code' in late ? late.code : '')).toBeUndefined();
});

test('approvals of an earlier version count in the first workspace that has the channel', () => {
  const name = (suffix: string) => join(folder, `old${suffix}`);
  writeFileSync(name('-allowlist.json'), '["7"]');
  // Has no `subject`, as in the old format. The store fills it in from `senderId` and
  // `senderName`.
  const request = { senderId: '8', senderName: 'Bob', code: 'ABCDEFGH', createdAt: Date.now() };
  writeFileSync(name('-pairing.json'), JSON.stringify([request]));
  // The order counts: the store for `a` moves both old files out of the parent folder, so the one
  // for `b` finds none.
  const [first, second] = ['a', 'b'].map(scope => new PairingStore('old', join(folder, scope)));
  expect(first?.approve('abcdefgh')?.subject).toEqual({ type: 'user', id: '8', name: 'Bob' });
  expect([first, second].map(each => each?.readAllowlist('user'))).toEqual([['7', '8'], []]);
});

test('no more than ten people wait at a time', () => {
  // Each index is its own sender, so ids 0 to 9 fill the ten places and the eleventh meets the
  // cap, not `sender_pending`.
  const answers = Array.from({ length: 11 }, (_, index) => ask(`${index}`));
  expect(answers.at(-1)).toEqual({ rejected: 'cap_reached' });
});

test('a damaged list lets nobody in, and no approval replaces it', () => {
  const answer = ask('1');
  writeFileSync(join(folder, 'my%20chat-allowlist.json'), '["2", ');
  // The list is read before anything is written, so the throw leaves the request pending, as the
  // last line of the test checks.
  expect(() => store.approve('code' in answer ? answer.code : '')).toThrow('refusing to rewrite');
  expect(store.isApproved({ type: 'user', id: '2' })).toBe(false);
  expect(store.readActive()).toHaveLength(1);
});

const message: ChannelEnvelope = {
  channelName: 'my chat',
  senderId: '1',
  chatId: '1',
  text: 'Hello',
  isGroup: false,
  isMentioned: false,
  isReplyToBot: false,
};
const PREFIXED = { senderPolicy: 'open', messagePrefix: 'bot' };
/**
 * Mentions the bot, because a group message that isn't addressed to it would end as `overheard`
 * before the group policy is looked at.
 */
const group = { isGroup: true, chatId: '-5', isMentioned: true };

// Columns are title, settings, message fields and expected kind. `bottle` begins with `bot` but
// isn't the prefix as a word, and `constructor` would be found in `groups` by a lookup that
// includes inherited names.
test.each<[string, object, object, string]>([
  ['a stranger', {}, {}, 'pairing'],
  ['a known person', { allowedUsers: ['1'] }, {}, 'admitted'],
  ['a stranger, where only known ones may', { senderPolicy: 'allowlist' }, {}, 'dropped'],
  ['a bot', { senderPolicy: 'open' }, { isFromBot: true }, 'dropped'],
  ['a direct message, where there are none', { dmPolicy: 'disabled' }, {}, 'dropped'],
  ['a group', { senderPolicy: 'open' }, group, 'dropped'],
  ['talk in a group', { groupPolicy: 'pairing' }, { ...group, isMentioned: false }, 'overheard'],
  ['a group that may ask', { groupPolicy: 'pairing' }, group, 'pairing'],
  [
    'a listed group',
    { groupPolicy: 'allowlist', groups: { '-5': {} }, senderPolicy: 'open' },
    group,
    'admitted',
  ],
  [
    'a group that is called like a member',
    { groupPolicy: 'allowlist' },
    { ...group, chatId: 'constructor' },
    'dropped',
  ],
  ['words without the prefix', PREFIXED, { text: 'bottle' }, 'dropped'],
  ['the prefix and nothing else', PREFIXED, { text: '@my_bot Bot' }, 'dropped'],
  ['the prefix behind mentions', PREFIXED, { text: '@my_bot <@U1> Bot hello' }, 'admitted'],
  [
    'the prefix in words that stand there twice',
    PREFIXED,
    { text: 'bot a / bot a.', displayText: 'bot a' },
    'dropped',
  ],
])('%s', (_who, settings, fields, kind) => {
  const config = parseChannelConfig('my chat', { type: 'x', ...settings }, '/');
  expect(admit({ ...message, ...fields }, { config, pairing: store }).kind).toBe(kind);
});

test.each<[string, object, boolean]>([
  ['a strange group', { groupPolicy: 'allowlist', senderPolicy: 'open' }, false],
  ['a group that waits for its approval', { groupPolicy: 'pairing' }, false],
  ['a stranger in an open group', { groupPolicy: 'open' }, false],
  ['a known member', { groupPolicy: 'open', allowedUsers: ['1'] }, true],
  ['anybody in a listed group', { groupPolicy: 'pairing', groups: { '-5': {} } }, true],
])('the talk of %s', (_who, settings, isKept) => {
  const config = parseChannelConfig('my chat', { type: 'x', ...settings }, '/');
  // Neither this group nor this sender is approved in the fresh store, so only the settings of the
  // row can make either known.
  const talk = { chatId: '-5', senderId: '1' };
  expect(mayBeOverheard(talk, { config, pairing: store })).toBe(isKept);
});
