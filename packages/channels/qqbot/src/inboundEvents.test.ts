import { expect, test } from 'vitest';
import { getCredsFilePath } from './credentials.ts';
import { validateGatewayUrl } from './gatewayUrl.ts';
import { type GroupAllPolicy, toInboundMessage } from './inboundEvents.ts';

const ofGroup = { id: 'm1', group_openid: 'team', author: { member_openid: 'ann' } };
const ownMention = { mentions: [{ is_you: true, member_openid: 'BOT' }] };

test.each([
  [
    'a direct message',
    'C2C_MESSAGE_CREATE',
    { id: 'm1', content: ' Hi ', author: { user_openid: 'ann' } },
    { text: 'Hi', chatId: 'ann', isGroup: false },
  ],
  [
    'a mention',
    'GROUP_AT_MESSAGE_CREATE',
    { ...ofGroup, content: ' Hi' },
    { text: 'Hi', chatId: 'team', isMentioned: true },
  ],
  [
    'a mention among all messages',
    'GROUP_MESSAGE_CREATE',
    { ...ofGroup, ...ownMention, content: '<@BOT> Hi' },
    { text: 'Hi', isMentioned: true },
  ],
  [
    'a mention by the known id',
    'GROUP_MESSAGE_CREATE',
    { ...ofGroup, content: 'Hi <@KNOWN>' },
    { text: 'Hi', isMentioned: true },
  ],
  ['another event', 'GROUP_MEMBER_ADD', { ...ofGroup, content: 'Hi' }, undefined],
  [
    'an id that would change the address',
    'GROUP_AT_MESSAGE_CREATE',
    { ...ofGroup, group_openid: '../users/x', content: 'Hi' },
    undefined,
  ],
  ['no content', 'GROUP_AT_MESSAGE_CREATE', { ...ofGroup, content: ' ' }, undefined],
])('%s', (_, type, event, envelope) => {
  const rules = { channelName: 'qq', groupAllPolicy: 'all', groupKeywords: [] } as const;
  const message = toInboundMessage(type, event, rules, 'KNOWN');
  if (envelope) expect(message?.envelope).toMatchObject(envelope);
  else expect(message).toBeUndefined();
});

test.each<[GroupAllPolicy | undefined, string, object | undefined]>([
  [undefined, 'Deploy it', undefined],
  ['keyword', 'Please DEPLOY it', { isMentioned: false }],
  ['keyword', 'Lunch?', undefined],
  ['all', 'Lunch?', { isMentioned: false }],
  ['log', 'Lunch?', { isOverheard: true }],
])('policy %s and "%s"', (groupAllPolicy, content, envelope) => {
  const rules = { channelName: 'qq', groupAllPolicy, groupKeywords: ['deploy'] };
  const message = toInboundMessage('GROUP_MESSAGE_CREATE', { ...ofGroup, content }, rules);
  if (envelope) expect(message?.envelope).toMatchObject(envelope);
  else expect(message).toBeUndefined();
});

test('the token goes to servers of the platform only', () => {
  expect(validateGatewayUrl('wss://me:pass@api.sgroup.QQ.com/ws')).toBe(
    'wss://api.sgroup.qq.com/ws',
  );
  const refusals = ['ws://api.qq.com', 'wss://qq.com', 'wss://api.qq.com.evil.test', 'nothing'];
  const messages = refusals.map(url => {
    try {
      return validateGatewayUrl(url);
    } catch (error) {
      return String(error);
    }
  });
  expect(messages).toEqual([
    'Error: QQ Bot gateway URL must use wss:// protocol, got: ws:',
    'Error: QQ Bot gateway URL has unexpected hostname: qq.com (expected *.qq.com)',
    'Error: QQ Bot gateway URL has unexpected hostname: api.qq.com.evil.test (expected *.qq.com)',
    'Error: QQ Bot gateway URL is not a valid URL',
  ]);
});

test('channels whose names have no plain letters have bots of their own', () => {
  expect(getCredsFilePath('客服')).not.toBe(getCredsFilePath('测试'));
});
