/*
 * Checks the reading side of the channel without a network: texts and mentions, posts, files,
 * quoted messages, the checks on webhook calls, and settings that must be refused. Events are
 * built by hand in the form the platform sends, with a bot, a colleague and a sender whose ids
 * stay the same throughout.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { parseFeishuConfig } from './feishuConfig.ts';
import { readQuotedMessage, toEnvelope } from './inboundMessages.ts';
import { stripLeadingMentionNames } from './mentions.ts';
import { readWebhookRequest } from './webhookRequests.ts';

// The rows cover a name called twice, a name that begins with another one, a text that opens with
// the prefix, a prefix after the name, and an empty name that must not match anything.
test.each([
  ['@Bot @Bot /help', ['Bot'], undefined, '/help'],
  ['@Bot2 hi', ['Bot', 'Bot2'], undefined, 'hi'],
  ['  tarn @Bot hi', ['Bot'], 'tarn', 'tarn @Bot hi'],
  ['@Bot tarn @Bot hi', ['Bot'], 'tarn', 'tarn @Bot hi'],
  ['@Ann hi', ['', 'Bot'], undefined, '@Ann hi'],
])('%s without the names of the bot', (text, names, prefix, rest) => {
  expect(stripLeadingMentionNames(text, names, prefix)).toBe(rest);
});

/**
 * Its open_id equals the botOpenId that read() passes on, which makes this mention the bot's own.
 */
const bot = { key: '@_user_1', id: { open_id: 'ou_bot' }, name: 'Bot' };
const bob = { key: '@_user_2', id: { open_id: 'ou_bob' }, name: 'Bob' };

/**
 * Wraps the content in a group message from ou_ann. The content is a JSON text inside the event,
 * as toEnvelope() expects, and the last argument adds or replaces fields of the message.
 */
function read(message_type: string, content: object, others: object = {}) {
  const ids = { message_id: 'om_1', chat_id: 'oc_1', chat_type: 'group' };
  const message = { ...ids, message_type, content: JSON.stringify(content), ...others };
  const event = { sender: { sender_id: { open_id: 'ou_ann' } }, message };
  // Any other parent id stands for a message that somebody else wrote.
  const isOwn = (id: string) => id === 'om_own';
  return toEnvelope(event, { channelName: 'team', botOpenId: 'ou_bot', isOwn });
}

test('what messages say', () => {
  // The bot's name is cut at the beginning but kept in the middle, and the bot is missing from the
  // mentioned members.
  const text = { text: '@_user_1 /ask @_user_2 about @_user_1' };
  expect(read('text', text, { mentions: [bot, bob] })).toMatchObject({
    envelope: {
      text: '/ask @Bob about @Bot',
      isMentioned: true,
      isGroup: true,
      mentionedMemberIds: ['ou_bob'],
    },
  });
  // The paragraph with the picture has no text and leaves an empty line, hence the two line breaks
  // before the code block. Its language comes out in lower case.
  const post = {
    title: 'Plan',
    content: [
      [
        { tag: 'text', text: 'See ' },
        { tag: 'a', text: 'this', href: 'https://a.b' },
      ],
      [{ tag: 'img', image_key: 'img_1' }],
      [{ tag: 'code_block', language: 'TS', text: 'f();' }],
    ],
  };
  expect(read('post', post)).toMatchObject({
    envelope: { text: 'Plan\nSee this (https://a.b)\n\n```ts\nf();\n```', isMentioned: false },
    files: [{ messageId: 'om_1', key: 'img_1', type: 'image' }],
  });
  expect(read('file', { file_key: 'f1', file_name: 'a.pdf' })).toMatchObject({
    files: [{ messageId: 'om_1', key: 'f1', type: 'file', name: 'a.pdf' }],
  });
  // It has a name but neither a file_key nor an image_key, so there is nothing to read.
  expect(read('location', { name: 'Here' })).toMatchObject({ kind: 'ignored' });
});

test('what a message answers', () => {
  const answer = read('text', { text: 'Why?' }, { parent_id: 'om_own' });
  expect(answer).toMatchObject({ parentId: 'om_own', envelope: { isReplyToBot: true } });
  // An answer in a group to somebody else's message, without a mention of the bot, is meant for
  // that colleague.
  expect(read('text', { text: 'yes' }, { parent_id: 'om_picture' })).toMatchObject({
    envelope: { isNoAnswer: true },
  });
  const body = { content: JSON.stringify({ text: 'Ask @_user_2' }) };
  // Quoted messages give the id as a plain text, where events have an object with an open_id.
  const mentions = [{ ...bob, id: 'ou_bob' }];
  const data = { items: [{ msg_type: 'text', body, mentions }] };
  expect(readQuotedMessage('om_2', data)).toEqual({ text: 'Ask @Bob', files: [] });
  // A card has no content that readContent() knows, so nothing is quoted instead of an empty text.
  expect(readQuotedMessage('om_2', { items: [{ msg_type: 'interactive' }] })).toBeUndefined();
});

test('with the token alone, webhook calls need it, and are no older than five minutes', () => {
  // One moment serves for both the calls and the check, so the age is exact however slowly the
  // test runs.
  const now = Date.now();
  const config = { host: '', port: 0, path: '/', verificationToken: 'right' };
  const ask = (token: string, create_time: number) => {
    const body = JSON.stringify({ header: { token, create_time: `${create_time}` }, event: {} });
    return readWebhookRequest({}, Buffer.from(body), config, now).kind;
  };
  expect(ask('right', now)).toBe('event');
  expect(ask('wrong', now)).toBe('refused');
  // 301 seconds, one more than the five minutes allowed.
  expect(ask('right', now - 301_000)).toBe('refused');
  // The time arrives as the text "NaN". Comparisons with NaN are false, so a bare test for being
  // too old would let it pass.
  expect(ask('right', Number.NaN)).toBe('refused');
});

test('an encrypted webhook takes nothing in plain text, though it is signed', () => {
  const body = '{"header":{},"event":{}}';
  const time = `${Math.floor(Date.now() / 1_000)}`;
  // The signature covers the time, the nonce "n", the key "key" and the body, joined in this
  // order, so it fits the request.
  const headers = {
    'x-lark-request-timestamp': time,
    'x-lark-request-nonce': 'n',
    'x-lark-signature': createHash('sha256').update(`${time}nkey${body}`).digest('hex'),
  };
  const config = { host: '', port: 0, path: '/', encryptKey: 'key' };
  // The body is not encrypted, and a fitting signature does not make up for that once an
  // encryptKey is set.
  expect(readWebhookRequest(headers, Buffer.from(body), config).kind).toBe('refused');
});

test.each([
  [{ clientId: 'a' }, 'requires clientId (appId) and clientSecret (appSecret) for Feishu.'],
  [{ baseUrl: 'http://example.com' }, '"baseUrl" must be an https address.'],
  [{ connectionMode: 'webhook' }, 'requires encryptKey or verificationToken'],
  [{ connectionMode: 'polling' }, '"connectionMode" must be'],
  [{ connectionMode: 'webhook', encryptKey: 'k', webhookPort: 1.5 }, '"webhookPort" must be'],
])('the settings %j are refused', (own, problem) => {
  // The first row tests the credentials themselves and gets no others. The rest get a full pair,
  // so that they fail at the setting in question.
  const app = 'clientId' in own ? {} : { clientId: 'a', clientSecret: 'b' };
  const config = { own: { ...app, ...own } } as unknown as Parameters<typeof parseFeishuConfig>[1];
  expect(() => parseFeishuConfig('team', config)).toThrow(problem);
});
