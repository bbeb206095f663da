/*
 * Turns one raw record of a poll into what the channel works with: an envelope with the text, the
 * media still to be fetched, and the token for answers. The record is read field by field as
 * unknown data, and one that has neither words nor readable media gives undefined.
 */
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { type MediaItem, readMediaItem } from './media.ts';
import { MessageItemType, MessageType } from './platform.ts';

export interface InboundMessage {
  envelope: ChannelEnvelope;
  media: MediaItem[];
  hasOnlyPictures: boolean;
  /** An answer has to bring it back. */
  contextToken: string | undefined;
}

/** Nothing for what no person has said. */
export function toInboundMessage(
  channelName: string,
  message: unknown,
): InboundMessage | undefined {
  const senderId = readText(message, 'from_user_id');
  if (!senderId || readMember(message, 'message_type') !== MessageType.USER) return undefined;
  const list = readMember(message, 'item_list');
  const items: unknown[] = Array.isArray(list) ? list : [];
  // Items without words are filtered out before the join, so a picture between two texts leaves no
  // empty line.
  const text = items.map(readWords).filter(Boolean).join('\n').trim();
  // What was said is enough of a voice message.
  const media = items.flatMap(item => (readWords(item) ? [] : (readMediaItem(item) ?? [])));
  // This also ends a message without items, for which the `every` below would be true.
  if (!text && media.length === 0) return undefined;
  // Without either id the envelope gets no `messageId`, and the channel can't look for duplicates.
  const id = readMember(message, 'message_id') ?? readMember(message, 'client_id');
  return {
    envelope: {
      channelName,
      senderId,
      chatId: senderId,
      ...(id !== undefined && { messageId: String(id) }),
      text,
      displayText: text,
      isGroup: false,
      isMentioned: false,
      isReplyToBot: false,
    },
    media,
    hasOnlyPictures:
      !text && items.every(item => readMember(item, 'type') === MessageItemType.IMAGE),
    contextToken: readText(message, 'context_token'),
  };
}

function readWords(item: unknown): string {
  // A voice item holds its words in its own field; any other type is looked up under `text_item`,
  // which gives '' when there is none.
  const isVoice = readMember(item, 'type') === MessageItemType.VOICE;
  return readText(readMember(item, isVoice ? 'voice_item' : 'text_item'), 'text') ?? '';
}
