/** What the messages of the platform say, and which files belong to them. */
import { createDecipheriv } from 'node:crypto';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { toFileName } from '@tarn-code/channel-base/media/attachmentFolders';
import { type DownloadedMedia, downloadMedia } from '@tarn-code/channel-base/media/mediaDownload';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

/**
 * These names serve twice: as values of msgtype, and as the members of a body that hold the file.
 */
const MEDIA_TYPES = ['image', 'file', 'video', 'voice'] as const;
type WeComMediaType = (typeof MEDIA_TYPES)[number];

export interface InboundMediaRef {
  type: WeComMediaType;
  url: string;
  /** In Base64. */
  aesKey?: string;
  fileName?: string;
}

/** Nothing for what names no sender. */
export function toEnvelope(channelName: string, body: unknown): ChannelEnvelope | undefined {
  // The sender and the id are both required: replies need the one, and duplicates are recognized
  // by the other.
  const senderId = readText(readMember(body, 'from'), 'userid');
  const messageId = readText(body, 'msgid');
  if (!senderId || !messageId) return undefined;
  const isGroup = readText(body, 'chattype') === 'group';
  // A group message without chatid falls back to the sender.
  const chatId = (isGroup && readText(body, 'chatid')) || senderId;
  // A placeholder such as "(voice)" is not what the person said, so the text becomes empty and the
  // file speaks for itself.
  const said = isSyntheticMediaText(body, extractText(body)) ? '' : extractText(body);
  // Groups tell the bot only of messages that call it.
  const text = isGroup ? said.replace(/^@\S+\s*/, '') : said;
  // Placeholders stay in here: a quoted picture reads "(image)", which still tells what was
  // quoted.
  const quote = extractText(readMember(body, 'quote'));
  return {
    channelName,
    senderId,
    chatId,
    messageId,
    text,
    displayText: text,
    ...(quote && { referencedText: quote }),
    isGroup,
    isMentioned: isGroup,
    isReplyToBot: false,
  };
}

/**
 * Items of a mixed message are joined by line breaks. Otherwise real words win, typed or spoken,
 * and a placeholder comes last. An unknown type without words gives an empty text.
 */
export function extractText(body: unknown): string {
  const type = readText(body, 'msgtype');
  if (type === 'mixed') return listItems(body).map(readItemText).filter(Boolean).join('\n').trim();
  const text = readContent(body, 'text') || readContent(body, 'voice');
  if (text) return text;
  if (type === 'file') {
    const file = readMember(body, 'file');
    // "a/b.pdf" gives "(file: b.pdf)", and a file without a name "(file: file)".
    return `(file: ${toFileName(readFileName(file) ?? 'file')})`;
  }
  return isWeComMediaType(type) ? `(${type})` : '';
}

/** The text only stands for a file. */
export function isSyntheticMediaText(body: unknown, text: string): boolean {
  // A mixed message has no placeholder, so it counts as synthetic when nothing was written. A
  // voice message does when it has no transcript. For pictures, files and videos the type alone
  // decides.
  const type = readText(body, 'msgtype');
  if (type === 'mixed') return text === '';
  if (type === 'voice') return !readContent(body, 'voice');
  return isWeComMediaType(type);
}

/** Those of the quoted messages as well. Each file once. */
export function collectInboundMediaRefs(
  body: unknown,
  seen: Set<string> = new Set(),
  depth = 0,
): InboundMediaRef[] {
  // The message itself has depth 0, so with a limit of 3 the files of three nested quotes are
  // taken and those of the fourth are not.
  if (depth > MAX_QUOTES || body === undefined) return [];
  const take = (type: WeComMediaType, media: unknown): InboundMediaRef[] => {
    const url = readText(media, 'url');
    // The set is shared with the calls for the quotes, so a file that is both sent and quoted
    // appears once, at its first place.
    if (!url || seen.has(url)) return [];
    seen.add(url);
    const [aesKey, fileName] = [readText(media, 'aeskey'), readFileName(media)];
    return [{ type, url, ...(aesKey && { aesKey }), ...(fileName && { fileName }) }];
  };
  const ofItems = listItems(body).flatMap(item => {
    const type = readText(item, 'msgtype');
    return isWeComMediaType(type) ? take(type, readMember(item, type)) : [];
  });
  // Goes by the members that are there, whatever msgtype says.
  const own = MEDIA_TYPES.flatMap(type => take(type, readMember(body, type)));
  const quoted = collectInboundMediaRefs(readMember(body, 'quote'), seen, depth + 1);
  return [...ofItems, ...own, ...quoted];
}

export async function downloadInboundMedia(
  { url, aesKey, fileName }: InboundMediaRef,
  signal?: AbortSignal,
): Promise<DownloadedMedia> {
  const found = await downloadMedia(url, signal && { signal });
  // The name in the message wins over the one that the download brings.
  const name = fileName ?? found.fileName;
  const data = aesKey ? decryptMedia(found.data, aesKey) : found.data;
  return { data, ...(name && { fileName: name }) };
}

/** The padding fills blocks of 32 bytes, which the libraries don't know. */
function decryptMedia(data: Buffer, aesKey: string): Buffer {
  // AES-256 needs 32 bytes here, and createDecipheriv() throws on any other length. The first 16
  // of them are the IV as well. Automatic padding is off because it would reject pads longer than
  // 16 bytes.
  const key = Buffer.from(aesKey, 'base64');
  const decipher = createDecipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false);
  const padded = Buffer.concat([decipher.update(data), decipher.final()]);
  // The last byte tells the length of the pad: after a 5, the last five bytes must all be 5 and
  // are cut off. Empty data gives 0, which is refused below.
  const length = padded.at(-1) ?? 0;
  const isValid =
    length >= 1 && length <= 32 && padded.subarray(-length).every(byte => byte === length);
  if (!isValid) throw new Error('A file of the chat can not be decrypted.');
  return padded.subarray(0, -length);
}

function isWeComMediaType(type: string | undefined): type is WeComMediaType {
  return MEDIA_TYPES.some(each => each === type);
}

function listItems(body: unknown): unknown[] {
  const items = readMember(readMember(body, 'mixed'), 'msg_item');
  return Array.isArray(items) ? items : [];
}

/**
 * Pictures and other items give an empty text, which extractText() filters out.
 */
function readItemText(item: unknown): string {
  const type = readText(item, 'msgtype');
  return type === 'text' || type === 'voice' ? readContent(item, type) : '';
}

function readContent(body: unknown, type: 'text' | 'voice'): string {
  return readText(readMember(body, type), 'content') ?? '';
}

/**
 * Two spellings are accepted, and an empty name counts as none.
 */
function readFileName(media: unknown): string | undefined {
  return readText(media, 'filename') || readText(media, 'file_name') || undefined;
}

const MAX_QUOTES = 3;
