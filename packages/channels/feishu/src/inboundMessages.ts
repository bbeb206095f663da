/** What the messages of the platform say. */
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { stripLeadingMentionNames } from './mentions.ts';

/** Where the file of a message is to be had. */
export interface FileReference {
  /**
   * The message that holds the file. For a quoted file this is the quoted message and not the one
   * that answers it.
   */
  messageId: string;
  key: string;
  /** Pictures and all other files have roads of their own. */
  type: 'image' | 'file';
  /**
   * Given for files only. Pictures come without one.
   */
  name?: string;
}

export type InboundMessage =
  | {
      kind: 'message';
      envelope: ChannelEnvelope;
      files: FileReference[];
      /** The message that this one answers. */
      parentId?: string;
    }
  | { kind: 'ignored'; reason: string };

export interface InboundRules {
  channelName: string;
  /**
   * While it is undefined no mention counts as the bot's, and the bot's own messages can't be told
   * by their sender.
   */
  botOpenId: string | undefined;
  /** Whether the bot has sent the message. */
  isOwn?: (messageId: string) => boolean;
  messagePrefix?: string | undefined;
}

export function toEnvelope(event: unknown, rules: InboundRules): InboundMessage {
  const sender = readMember(event, 'sender');
  const message = readMember(event, 'message');
  const senderId = readText(readMember(sender, 'sender_id'), 'open_id');
  const [messageId, chatId] = [readText(message, 'message_id'), readText(message, 'chat_id')];
  // All three ids are needed later, to answer, to drop duplicates and to load files, so a message
  // lacking one goes no further.
  if (!senderId || !messageId || !chatId) return { kind: 'ignored', reason: 'it names no sender' };
  // Otherwise the bot could answer itself.
  if (senderId === rules.botOpenId) return { kind: 'ignored', reason: 'it is our own' };
  const type = readText(message, 'message_type') ?? '';
  const content = readContent(messageId, type, readText(message, 'content'));
  if (!content) return { kind: 'ignored', reason: `it is of the kind ${type}` };
  const mentions = readMentions(readMember(message, 'mentions'));
  // The check for undefined matters while the bot's id is unknown: two missing ids would be equal,
  // and a mention without an id would pass for the bot's.
  const own = mentions.filter(({ id }) => id !== undefined && id === rules.botOpenId);
  const named = nameMentions(content.text, mentions);
  const names = own.map(({ name }) => name);
  const text = stripLeadingMentionNames(named, names, rules.messagePrefix).trim();
  const parentId = readText(message, 'parent_id');
  // Everything but 'p2p' is a group, even a missing type.
  const isGroup = readText(message, 'chat_type') !== 'p2p';
  const isMentioned = own.length > 0;
  // Comparing with true turns the undefined of a missing isOwn into false.
  const isReplyToBot = parentId !== undefined && rules.isOwn?.(parentId) === true;
  // A colleague's picture has no text that could be quoted.
  const isForColleague = isGroup && parentId !== undefined && !isReplyToBot && !isMentioned;
  return {
    kind: 'message',
    files: content.files,
    ...(parentId && { parentId }),
    envelope: {
      channelName: rules.channelName,
      senderId,
      chatId,
      messageId,
      text,
      displayText: text,
      isGroup,
      isMentioned,
      isReplyToBot,
      ...(isForColleague && { isNoAnswer: true }),
      isFromBot: readText(sender, 'sender_type') === 'app',
      mentionedMemberIds: mentions.flatMap(({ id }) => (id && id !== rules.botOpenId ? [id] : [])),
    },
  };
}

/** What a message says that another one answers. Nothing when the agent can't read it. */
export function readQuotedMessage(messageId: string, data: unknown): Content | undefined {
  // The answer is a list, and its first item is the message that was asked for. An empty list
  // leads to undefined in the end.
  const items = readMember(data, 'items');
  const [message]: unknown[] = Array.isArray(items) ? items : [];
  const type = readText(message, 'msg_type') ?? '';
  const content = readContent(messageId, type, readText(readMember(message, 'body'), 'content'));
  const mentions = readMember(message, 'mentions');
  // A mention of the bot at the beginning stays here, for this is what was said and no command.
  return content && { ...content, text: nameMentions(content.text, readMentions(mentions)) };
}

interface Mention {
  /** Stands for the name in the text: "@_user_1". */
  key: string;
  name: string;
  id: string | undefined;
}

function readMentions(given: unknown): Mention[] {
  return (Array.isArray(given) ? given : []).flatMap(mention => {
    const [key, name] = [readText(mention, 'key'), readText(mention, 'name')];
    // In quoted messages the id stands there itself.
    const id = readText(readMember(mention, 'id'), 'open_id') ?? readText(mention, 'id');
    // A mention without a key can't be found in the text, and one without a name can't replace
    // anything, so both are dropped.
    return key && name ? [{ key, name, id }] : [];
  });
}

function nameMentions(text: string, mentions: readonly Mention[]): string {
  const names = new Map(mentions.map(({ key, name }) => [key, name]));
  return text.replace(/@_user_\d+/g, key => (names.has(key) ? `@${names.get(key)}` : key));
}

export interface Content {
  text: string;
  files: FileReference[];
}

/** Nothing for what the agent can't read, such as a map or a vote. */
function readContent(messageId: string, type: string, json = ''): Content | undefined {
  const content = parseJson(json);
  if (type === 'text') return { text: readText(content, 'text') ?? '', files: [] };
  if (type === 'post') return readPost(messageId, content);
  // Other kinds are judged by their content: whatever holds a file_key or image_key is a file
  // without text, and the rest gives undefined.
  const file = readFile(messageId, content);
  return file && { text: '', files: [file] };
}

function readPost(messageId: string, content: unknown): Content {
  const title = readText(content, 'title');
  const files: FileReference[] = [];
  const paragraphs = readMember(content, 'content');
  // Each paragraph becomes one line, and anything that is no list counts as an empty one. The
  // files are gathered on the same walk, so they keep the order of reading.
  const lines = (Array.isArray(paragraphs) ? paragraphs : []).map(paragraph =>
    (Array.isArray(paragraph) ? paragraph : []).map(element => {
      const file = readFile(messageId, element);
      if (file) files.push(file);
      return describeElement(element);
    }),
  );
  // Elements of a paragraph are joined without a space, paragraphs by a line break. A title, if
  // there is one, becomes the first line.
  const text = [...(title ? [title] : []), ...lines.map(parts => parts.join(''))].join('\n');
  return { text: text.trim(), files };
}

function describeElement(element: unknown): string {
  const text = readText(element, 'text') ?? '';
  switch (readText(element, 'tag')) {
    case 'a': {
      const address = readText(element, 'href') ?? '';
      // A link whose text is its own address is not written twice.
      return text === address ? text : `${text} (${address})`;
    }
    case 'at':
      return readText(element, 'user_id') ?? '';
    case 'code_block':
      return `\`\`\`${(readText(element, 'language') ?? '').toLowerCase()}\n${text}\n\`\`\``;
    default:
      return text;
  }
}

function readFile(messageId: string, content: unknown): FileReference | undefined {
  const fileKey = readText(content, 'file_key');
  const name = readText(content, 'file_name');
  // Comes first, so content with both keys is loaded as a file and not as a picture.
  if (fileKey) return { messageId, key: fileKey, type: 'file', ...(name && { name }) };
  const key = readText(content, 'image_key');
  return key ? { messageId, key, type: 'image' } : undefined;
}
