/*
 * Maps a stored chat message to the envelope that the desk takes, and keeps no state. The source
 * kind sets the flags, and decides whether the agent's own mention is cut from the text.
 */
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { PendingSkivMessage } from './channelCursor.ts';
import { withoutOwnMention } from './ownMention.ts';

export function createImEnvelope(
  channelName: string,
  { source, message }: PendingSkivMessage,
): ChannelEnvelope {
  const { type, eventId, messageId, conversationId, content, senderId, senderName } = message;
  const { referencedText } = message;
  // Kind 'at' gives a group message with a mention, 'direct' neither, and any other kind a group
  // message without a mention. The conversation id also serves as the chat's name.
  return {
    channelName,
    senderId,
    senderName,
    chatId: conversationId,
    chatName: conversationId,
    messageId,
    text: source.kind === 'at' ? withoutOwnMention(content) : content.trim(),
    bypassMessagePrefix: true,
    ...(referencedText !== undefined && { referencedText }),
    isGroup: source.kind !== 'direct',
    isMentioned: source.kind === 'at',
    isReplyToBot: false,
    metadata: [
      `SKIV event type: ${type}`,
      `Chimewell conversation: ${conversationId}`,
      `SKIV event ID: ${eventId}`,
    ]
      .map(line => sanitizeLogText(line, 300))
      .join('\n'),
  };
}
