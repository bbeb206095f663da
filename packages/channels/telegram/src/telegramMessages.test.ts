/*
 * Checks how toEnvelope reads Telegram messages: mentions and commands, forwarded text, replies
 * and forum topics. Most cases go through one helper, which builds a group message by Ann with its
 * entities, so that a test names only the fields it is about. Expectations are partial, and where
 * a field must be missing this is asked separately.
 */
import { expect, test } from 'vitest';
import { type TelegramMessage, toEnvelope } from './telegramMessages.ts';

const BOT = { id: 7, username: 'my_bot' };

function read(text: string, fields: Partial<TelegramMessage> = {}) {
  // Stands in for Telegram, which sends entities along with the text. A command counts only at the
  // very start, a mention only after white space or at the start. The offsets are UTF-16 units, as
  // in the real entities.
  const entities = [...text.matchAll(/^\/\w+(?:@\w+)?|(?<!\S)@\w+/g)].map(found => ({
    type: found[0].startsWith('/') ? 'bot_command' : 'mention',
    offset: found.index,
    length: found[0].length,
  }));
  const from = { id: 1, is_bot: false, first_name: 'Ann' };
  const chat = { id: -5, type: 'supergroup', title: 'Work' };
  const message = { message_id: 3, date: 0, from, chat, text, entities, ...fields };
  return toEnvelope('chat', [message], BOT);
}

// In the first case the emoji takes two units, so the mention starts at 3. Cutting it out leaves
// the blanks on both sides, hence two in the result.
test.each([
  ['😀 @My_Bot look', { text: '😀  look', isMentioned: true }],
  ['/new@my_bot now', { text: '/new now', isMentioned: true }],
  ['/new', { text: '/new', isMentioned: false }],
  ['@other look', { text: '@other look', isMentioned: false, mentionedMemberIds: ['@other'] }],
])('%s', (text, expected) => {
  expect(read(text)).toMatchObject(expected);
});

test('a command for another bot, and news of the chat, are no messages', () => {
  expect(read('/new@other_bot')).toBeUndefined();
  expect(
    toEnvelope('chat', [{ message_id: 1, date: 0, chat: { id: 1, type: 'private' } }], BOT),
  ).toBe(undefined);
});

// The quote puts a heading in front, so "/approve" no longer starts the text and can't run as a
// command.
test('what others have written is neither an answer of the sender nor his command', () => {
  const forward_origin = { sender_user: { id: 9, is_bot: false, first_name: 'Eve' } };
  for (const text of ['yes', '/approve']) {
    expect(read(text, { forward_origin })).toMatchObject({
      text: `Forwarded, written by Eve:\n> ${text}`,
      isNoAnswer: true,
    });
  }
});

test('a reply to a colleague is no answer to the bot, also when it is to a photo or in another chat', () => {
  const photo = { message_id: 2, date: 0, chat: { id: -5, type: 'supergroup' }, photo: [] };
  const fields = { chat: photo.chat, reply_to_message: photo };
  expect(read('yes', fields)).toMatchObject({ isNoAnswer: true });
  // Naming the bot makes the same reply count as meant for it.
  expect(read('@my_bot yes', fields)).not.toHaveProperty('isNoAnswer');
  const via_bot = { id: 9, is_bot: true, first_name: 'Weather' };
  for (const other of [{ external_reply: {} }, { via_bot }]) {
    expect(read('yes', other)).toMatchObject({ isNoAnswer: true });
  }
});

test('only a topic is a thread, and its first message answers nobody', () => {
  const created = {
    message_id: 2,
    date: 0,
    chat: { id: -5, type: 'supergroup' },
    forum_topic_created: {},
  };
  // Messages in a topic point to the service message that made it. This is no real reply, so it
  // must not count as one.
  const inTopic = { message_thread_id: 2, is_topic_message: true, reply_to_message: created };
  expect(read('Hi', inTopic)).toMatchObject({ threadId: '2', isReplyToBot: false });
  const answer = {
    ...created,
    forum_topic_created: undefined,
    text: 'Yes?',
    from: { id: 7, is_bot: true, first_name: 'Bot' },
  };
  // Without is_topic_message the thread number belongs to an ordinary chain of replies, and no
  // threadId may come of it.
  const reply = read('Go', { message_thread_id: 2, reply_to_message: answer });
  expect(reply).toMatchObject({ isReplyToBot: true, referencedText: 'Yes?' });
  expect(reply).not.toHaveProperty('threadId');
});
