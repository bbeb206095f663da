/*
 * Follows pictures without words from their arrival until they join a later message or become a
 * prompt themselves. Messages must be met in the order of the chat, since each call may settle the
 * promise of an earlier picture.
 */
import { expect, test } from 'vitest';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { WaitingPictures } from './waitingPictures.ts';

function say(senderId: string, text: string, picture?: string): ChannelEnvelope {
  const images = picture ? [{ data: picture, mimeType: 'image/png' }] : [];
  const chat = { channelName: 'phone', chatId: 'group', isGroup: true };
  return { ...chat, senderId, text, images, isMentioned: true, isReplyToBot: false };
}

test('a picture goes with the next words of its sender', async () => {
  const pictures = new WaitingPictures(60_000);
  const first = pictures.meet(say('ann', '', 'one'), true);
  // A command neither takes the picture nor ends its wait, so the question after it still can.
  const command = pictures.meet(say('ann', '/status'), false);
  expect(command.takeEarlier()).toEqual([]);
  const question = pictures.meet(say('ann', 'What is this?'), false);
  expect(await first.isPrompt()).toBe(false);
  expect(question.takeEarlier()).toMatchObject([{ data: 'one' }]);
  expect(await question.isPrompt()).toBe(true);
  // The picture has left the waiting list, so it is handed over once only.
  expect(pictures.meet(say('ann', 'And this?'), false).takeEarlier()).toEqual([]);
});

test.each([
  ['nobody says anything', undefined],
  ['another member speaks', say('bob', 'Lunch?')],
])('it is a prompt of its own when %s', async (_, next) => {
  // One millisecond lets the timer run out; with the long wait only Bob's message can settle the
  // promise in time.
  const pictures = new WaitingPictures(next ? 60_000 : 1);
  const first = pictures.meet(say('ann', '', 'one'), true);
  if (next) expect(pictures.meet(next, false).takeEarlier()).toEqual([]);
  expect(await first.isPrompt()).toBe(true);
});
