import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseChannelConfig } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { PairingStore } from './pairingStore.ts';
import { admit } from './preflight.ts';

let folder: string;
let store: PairingStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'pairing-'));
  store = new PairingStore('my chat', folder);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const ask = (id: string, type: 'user' | 'group' = 'user', sender = id) =>
  store.createSubjectRequest({ type, id }, sender, 'Ann');

test('a code lets one person in, in any letter case, for an hour', () => {
  const answer = ask('1');
  expect(ask('1')).toEqual(answer);
  expect(ask('-5', 'group', '1')).toEqual({ rejected: 'sender_pending' });
  const code = 'code' in answer ? answer.code : '';
  expect(store.approve(code.toLowerCase())?.subject.id).toBe('1');
  expect(store.approve(code)).toBeUndefined();
  expect(store.isApproved({ type: 'user', id: '1' })).toBe(true);
  expect(store.revoke('1')).toBe(true);
  expect(store.isApproved({ type: 'user', id: '1' })).toBe(false);

  const late = ask('2');
  vi.useFakeTimers({ now: Date.now() + 61 * 60_000, toFake: ['Date'] });
  expect(store.approve('code' in late ? late.code : '')).toBeUndefined();
});

test('no more than ten people wait at a time', () => {
  const answers = Array.from({ length: 11 }, (_, index) => ask(`${index}`));
  expect(answers.at(-1)).toEqual({ rejected: 'cap_reached' });
});

test('a damaged list lets nobody in, and no approval replaces it', () => {
  const answer = ask('1');
  writeFileSync(join(folder, 'my%20chat-allowlist.json'), '["2", ');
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
const group = { isGroup: true, chatId: '-5', isMentioned: true };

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
  [
    'words without the prefix',
    { senderPolicy: 'open', messagePrefix: 'bot' },
    { text: 'bottle' },
    'dropped',
  ],
])('%s', (_who, settings, fields, kind) => {
  const config = parseChannelConfig('my chat', { type: 'x', ...settings }, '/');
  expect(admit({ ...message, ...fields }, { config, pairing: store }).kind).toBe(kind);
});
