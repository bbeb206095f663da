import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { sanitizeSenderName } from '@tarn-code/channel-base/text/guards';

/** What is read of an update. Everything else of it is ignored. */
export interface TelegramUpdate {
  update_id: number;
  message?: TelegramMessage;
}

export interface TelegramMessage {
  message_id: number;
  /** In seconds. */
  date: number;
  from?: TelegramUser;
  chat: { id: number; type: string; title?: string };
  text?: string;
  caption?: string;
  entities?: readonly TelegramEntity[];
  caption_entities?: readonly TelegramEntity[];
  message_thread_id?: number;
  is_topic_message?: boolean;
  reply_to_message?: TelegramMessage;
  /** The message that this one answers, when it stands in another chat. */
  external_reply?: object;
  /** The program that has made the text, which its sender only chose from a list. */
  via_bot?: TelegramUser;
  /** Who wrote it, when the sender has only passed it on. */
  forward_origin?: TelegramOrigin;
  /** A service message: it has made the topic, and nobody wrote it. */
  forum_topic_created?: unknown;
  media_group_id?: string;
  photo?: readonly TelegramPhoto[];
  document?: TelegramFile;
  voice?: TelegramFile;
  audio?: TelegramFile;
  video?: TelegramFile;
  video_note?: TelegramFile;
  animation?: TelegramFile;
  sticker?: TelegramFile;
}

export interface TelegramFile {
  file_id: string;
  file_size?: number;
  file_name?: string;
}

export interface TelegramPhoto {
  file_id: string;
  file_size?: number;
}

interface TelegramUser {
  id: number;
  is_bot: boolean;
  first_name: string;
  last_name?: string;
  username?: string;
}

/** A person who is known or not, or a chat that speaks under its own name. */
interface TelegramOrigin {
  sender_user?: TelegramUser;
  sender_user_name?: string;
  sender_chat?: { title?: string };
  chat?: { title?: string };
}

interface TelegramEntity {
  type: string;
  /** Both in UTF-16 units, as strings count here. */
  offset: number;
  length: number;
  user?: TelegramUser;
}

export interface TelegramBot {
  id: number;
  username: string;
}

/** The messages of an album are one. Nothing when nobody has said anything, as when a member joins. */
export function toEnvelope(
  channelName: string,
  messages: readonly TelegramMessage[],
  bot: TelegramBot,
): ChannelEnvelope | undefined {
  const [first] = messages;
  if (!first?.from || !messages.some(hasContent)) return undefined;
  const worded = messages.find(({ text, caption }) => text ?? caption) ?? first;
  const { forward_origin: origin } = worded;
  const { text: words, isMentioned, isForOtherBot, mentionedMemberIds } = readWords(worded, bot);
  if (isForOtherBot) return undefined;
  // What others have written is neither a command of the sender nor his answer to a question.
  const text = origin && words ? quoteForwarded(words, origin) : words;
  const { from, chat, message_id, message_thread_id, is_topic_message } = first;
  const replied = first.reply_to_message?.forum_topic_created ? undefined : first.reply_to_message;
  const referencedText = replied?.text ?? replied?.caption;
  const isGroup = chat.type !== 'private';
  const isReplyToBot = replied?.from?.id === bot.id;
  // A colleague's photo has no text that could be quoted.
  const isForColleague = isGroup && replied !== undefined && !isReplyToBot && !isMentioned;
  const isNoAnswer = Boolean(origin || first.via_bot || first.external_reply || isForColleague);
  return {
    channelName,
    senderId: String(from.id),
    senderName: [from.first_name, from.last_name].filter(Boolean).join(' '),
    chatId: String(chat.id),
    ...(chat.title && { chatName: chat.title }),
    // Ordinary replies have a number there, too, and no answer can be sent to it.
    ...(is_topic_message && { threadId: String(message_thread_id) }),
    messageId: String(message_id),
    text,
    displayText: text,
    ...(referencedText && { referencedText }),
    isGroup,
    isMentioned,
    isReplyToBot,
    isFromBot: from.is_bot,
    mentionedMemberIds,
    ...(isNoAnswer && { isNoAnswer }),
  };
}

function quoteForwarded(words: string, origin: TelegramOrigin): string {
  const { sender_user: user, sender_user_name: hidden, sender_chat, chat } = origin;
  const name = user?.first_name ?? hidden ?? sender_chat?.title ?? chat?.title ?? '';
  const lines = words.split('\n').map(line => `> ${line}`);
  return [`Forwarded, written by ${sanitizeSenderName(name)}:`, ...lines].join('\n');
}

/** All but its photo. */
export function findFile(message: TelegramMessage): TelegramFile | undefined {
  const { document, voice, audio, video, video_note, animation, sticker } = message;
  return [document, voice, audio, video, video_note, animation, sticker].find(Boolean);
}

function hasContent(message: TelegramMessage): boolean {
  const { text, caption, photo } = message;
  return Boolean(text ?? caption ?? photo) || findFile(message) !== undefined;
}

/** The bot's own name is for Telegram, and not for the agent. */
function readWords(message: TelegramMessage, bot: TelegramBot) {
  const whole = message.text ?? message.caption ?? '';
  const entities = (message.entities ?? message.caption_entities ?? []).toSorted(
    (a, b) => a.offset - b.offset,
  );
  const ownName = `@${bot.username}`.toLowerCase();
  const mentionedMemberIds: string[] = [];
  let [text, position, isMentioned, isForOtherBot] = ['', 0, false, false];
  for (const { type, offset, length, user } of entities) {
    const words = whole.slice(offset, offset + length);
    const at = words.indexOf('@');
    const isOwn = user ? user.id === bot.id : words.slice(at).toLowerCase() === ownName;
    if (type === 'bot_command' && at > 0) {
      if (!isOwn) isForOtherBot = true;
    } else if (type !== 'mention' && type !== 'text_mention') continue;
    if (isOwn) {
      isMentioned = true;
      text += whole.slice(position, offset + (type === 'bot_command' ? at : 0));
      position = offset + length;
    } else if (type !== 'bot_command') mentionedMemberIds.push(user ? String(user.id) : words);
  }
  text += whole.slice(position);
  return { text: text.trim(), isMentioned, isForOtherBot, mentionedMemberIds };
}
