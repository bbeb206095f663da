import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

export type GroupAllPolicy = 'keyword' | 'all' | 'log';

export interface InboundRules {
  channelName: string;
  groupAllPolicy: GroupAllPolicy | undefined;
  groupKeywords: readonly string[];
}

export interface QQAttachment {
  url: string;
  contentType: string;
  filename: string;
}

export interface InboundMessage {
  envelope: ChannelEnvelope;
  attachments: QQAttachment[];
}

/** Nothing for events that are no message, and for messages that nobody has meant for the bot. */
export function toInboundMessage(
  type: string,
  event: Readonly<Record<string, unknown>>,
  rules: InboundRules,
  /** Of the bot in this group, when one is known. */
  knownOpenId?: string,
): InboundMessage | undefined {
  const isGroup = type !== 'C2C_MESSAGE_CREATE';
  if (isGroup && type !== 'GROUP_AT_MESSAGE_CREATE' && type !== 'GROUP_MESSAGE_CREATE') {
    return undefined;
  }
  const { author } = event;
  const senderId = readText(author, isGroup ? 'member_openid' : 'user_openid');
  const chatId = isGroup ? readText(event, 'group_openid') : senderId;
  const messageId = readText(event, 'id');
  if (!senderId || !chatId || !messageId || !isValidChatId(chatId)) return undefined;
  const ownOpenId = findOwnMention(event) || knownOpenId;
  const content = readText(event, 'content') ?? '';
  // The name of the bot is for the platform, and not for the agent: "<@6D3A…> hello".
  const text = (ownOpenId ? content.replaceAll(`<@${ownOpenId}>`, '') : content).trim();
  const isMentioned =
    type === 'GROUP_AT_MESSAGE_CREATE' ||
    findOwnMention(event) !== undefined ||
    (ownOpenId !== undefined && content.includes(`<@${ownOpenId}>`));
  const attachments = readAttachments(event);
  if (!text && attachments.length === 0) return undefined;
  const isOverheard = isGroup && !isMentioned;
  if (isOverheard && !passesGroupPolicy(text, rules)) return undefined;
  return {
    envelope: {
      channelName: rules.channelName,
      senderId,
      ...(readText(author, 'username') && { senderName: readText(author, 'username') ?? '' }),
      chatId,
      messageId,
      text,
      displayText: text,
      isGroup,
      isMentioned,
      isReplyToBot: false,
      ...(isOverheard && rules.groupAllPolicy === 'log' && { isOverheard }),
      isFromBot: readMember(author, 'bot') === true,
    },
    attachments,
  };
}

function passesGroupPolicy(text: string, { groupAllPolicy, groupKeywords }: InboundRules): boolean {
  if (groupAllPolicy !== 'keyword') return groupAllPolicy !== undefined;
  const lower = text.toLowerCase();
  return groupKeywords.some(keyword => lower.includes(keyword.toLowerCase()));
}

/** The member that stands for the bot in a group. */
export function findOwnMention({
  mentions,
}: Readonly<Record<string, unknown>>): string | undefined {
  const own = (Array.isArray(mentions) ? mentions : []).find(
    mention => readMember(mention, 'is_you') === true,
  );
  return own ? (readText(own, 'member_openid') ?? readText(own, 'id') ?? '') : undefined;
}

function readAttachments({ attachments }: Readonly<Record<string, unknown>>): QQAttachment[] {
  return (Array.isArray(attachments) ? attachments : []).filter(isRecord).flatMap(each => {
    const url = readText(each, 'url') ?? '';
    const address = url.startsWith('//') ? `https:${url}` : url;
    if (!URL.canParse(address)) return [];
    return {
      url: address,
      contentType: readText(each, 'content_type') ?? '',
      filename: readText(each, 'filename') ?? 'file',
    };
  });
}

/** They become parts of addresses. */
export function isValidChatId(id: string): boolean {
  return QQ_OPENID_RE.test(id);
}

export const QQ_OPENID_RE = /^[\w-]{1,128}$/;
