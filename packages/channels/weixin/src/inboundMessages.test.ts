/*
 * Pins down how a raw message becomes an envelope, its media and the mark for pictures alone, and
 * which messages give nothing. The items at the top are shared by the cases, and `toMatchObject`
 * compares just the fields that a case names.
 */
import { expect, test } from 'vitest';
import { toInboundMessage } from './inboundMessages.ts';

const words = { type: 1, text_item: { text: ' Hi ' } };
const media = { encrypt_query_param: 'p', aes_key: 'a2V5' };
/**
 * Has two keys on purpose: the expected "MGE=" is the Base64 of the characters "0a", which shows
 * that `aeskey` wins over the `aes_key` in `media`.
 */
const picture = { type: 2, image_item: { aeskey: '0a', media } };

test.each([
  ['text', [words], { text: 'Hi' }, [], false],
  ['a picture alone', [picture], { text: '' }, [{ aesKey: 'MGE=' }], true],
  ['a picture with words', [picture, words], { text: 'Hi' }, [{ encryptedQueryParam: 'p' }], false],
  [
    'spoken words',
    [{ type: 3, voice_item: { text: 'Hello', media } }],
    { text: 'Hello' },
    [],
    false,
  ],
  [
    'a voice without words',
    [{ type: 3, voice_item: { media } }],
    { text: '' },
    [{ aesKey: 'a2V5' }],
    false,
  ],
  [
    'a file',
    [{ type: 4, file_item: { file_name: 'a.pdf', media } }],
    { text: '' },
    [{ fileName: 'a.pdf' }],
    false,
  ],
])('%s', (_, item_list, envelope, expected, hasOnlyPictures) => {
  // The id is a number here and is expected as the string "7".
  const message = { message_id: 7, from_user_id: 'ann', message_type: 1, item_list };
  expect(toInboundMessage('chat', message)).toMatchObject({
    envelope: { ...envelope, chatId: 'ann', messageId: '7' },
    media: expected,
    hasOnlyPictures,
  });
});

test.each([
  ['what the bot has said', { from_user_id: 'bot', message_type: 2, item_list: [words] }],
  ['nothing that can be read', { from_user_id: 'ann', message_type: 1, item_list: [{ type: 9 }] }],
  ['no message', 'text'],
])('%s is left out', (_, message) => {
  expect(toInboundMessage('chat', message)).toBeUndefined();
});
