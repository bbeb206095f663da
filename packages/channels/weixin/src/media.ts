/** Pictures and files on the platform's own servers, where they lie enciphered. */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import type { DownloadedMedia } from '@tarn-code/channel-base/media/mediaDownload';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import { type BotAccess, getUploadUrl } from './ilinkApi.ts';
import { AES_ECB, CDN_URL, MessageItemType } from './platform.ts';

/** Something in a message that is no text. */
export interface MediaItem {
  encryptedQueryParam: string;
  /** In Base64. */
  aesKey: string;
  fileName?: string;
}

/** Nothing when the item is no file, or can't be fetched. */
export function readMediaItem(item: unknown): MediaItem | undefined {
  // A type that the map doesn't know gives no field, and so ends as undefined at the check below.
  const field = MEDIA_FIELDS.get(readMember(item, 'type'));
  const content = field && readMember(item, field);
  const media = readMember(content, 'media');
  const encryptedQueryParam = readText(media, 'encrypt_query_param');
  const hexKey = readText(content, 'aeskey');
  // The hex digits are encoded as characters, not as the bytes they stand for. 32 digits so become
  // the Base64 of 32 bytes, the second form that `parseAesKey` takes.
  const aesKey = hexKey ? Buffer.from(hexKey).toString('base64') : readText(media, 'aes_key');
  if (!encryptedQueryParam || !aesKey) return undefined;
  const fileName = readText(content, 'file_name');
  return { encryptedQueryParam, aesKey, ...(fileName && { fileName }) };
}

const MEDIA_FIELDS: ReadonlyMap<unknown, string> = new Map([
  [MessageItemType.IMAGE, 'image_item'],
  [MessageItemType.VOICE, 'voice_item'],
  [MessageItemType.FILE, 'file_item'],
  [MessageItemType.VIDEO, 'video_item'],
]);

export async function downloadAndDecrypt(
  { encryptedQueryParam, aesKey, fileName }: MediaItem,
  signal: AbortSignal,
): Promise<DownloadedMedia> {
  const param = encodeURIComponent(encryptedQueryParam);
  const response = expectResponse(
    await boundedFetch(`${CDN_URL}/download?encrypted_query_param=${param}`, {
      timeoutMs: TRANSFER_MS,
      maxBytes: MAX_MEDIA_BYTES,
      signal,
    }),
  );
  // Checked before deciphering, so that the body of an error answer is not taken for a file.
  if (!response.ok) throw new Error(`CDN download failed: HTTP ${response.status}`);
  // ECB has no initialization vector, hence the null.
  const decipher = createDecipheriv('aes-128-ecb', parseAesKey(aesKey), null);
  // `final` throws when the length is no multiple of 16 or the padding is wrong, so a broken
  // download ends as an error here.
  const data = Buffer.concat([decipher.update(response.body), decipher.final()]);
  return { data, ...(fileName && { fileName }) };
}

/** The key itself, or its digits: both come. */
export function parseAesKey(text: string): Buffer {
  const bytes = Buffer.from(text, 'base64');
  // The length decides: 16 bytes are the key, 32 have to be hex digits. The two can't be confused.
  if (bytes.length === 16) return bytes;
  // Latin-1 makes one character of each byte, so the pattern sees exactly as many characters as
  // there are bytes.
  const digits = bytes.toString('latin1');
  if (/^[\da-f]{32}$/i.test(digits)) return Buffer.from(digits, 'hex');
  throw new Error(
    `Invalid aes_key: expected 16 raw bytes or 32 hex chars, got ${bytes.length} bytes`,
  );
}

/** Gives the item of a message that shows the picture. */
export async function uploadPicture(access: BotAccess, to: string, data: Buffer): Promise<object> {
  // Each picture gets a key of its own, which travels in the upload request and in the finished
  // item.
  const key = randomBytes(16);
  const cipher = createCipheriv('aes-128-ecb', key, null);
  // The padding adds 1 to 16 bytes: 32 bytes of picture become 48. The upload request therefore
  // names both sizes, and the MD5 is that of the plain data.
  const encrypted = Buffer.concat([cipher.update(data), cipher.final()]);
  // The same name has to stand in the request for a place and in the address built from its
  // answer.
  const fileKey = randomBytes(16).toString('hex');
  const aesKey = key.toString('hex');
  const place = await getUploadUrl(access, {
    to,
    fileKey,
    rawSize: data.length,
    rawMd5: createHash('md5').update(data).digest('hex'),
    encryptedSize: encrypted.length,
    aesKey,
  });
  // `getUploadUrl` gives a whole address or just a parameter; the parameter is put into an address
  // of the CDN.
  const address = /^https:/.test(place)
    ? place
    : `${CDN_URL}/upload?encrypted_query_param=${encodeURIComponent(place)}&filekey=${fileKey}`;
  const { ok, status, headers } = expectResponse(
    await boundedFetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/octet-stream' },
      body: new Uint8Array(encrypted),
      timeoutMs: TRANSFER_MS,
      maxBytes: 64 * 1024,
    }),
  );
  // The message points to the picture by this header, so an upload without it is a failure even
  // with a good status.
  const param = headers.get('x-encrypted-param');
  if (!ok || !param) throw new Error(`CDN upload failed: HTTP ${status}`);
  // The key goes out as the Base64 of its 32 hex digits, which `parseAesKey` could read back.
  const media = {
    encrypt_query_param: param,
    aes_key: Buffer.from(aesKey).toString('base64'),
    encrypt_type: AES_ECB,
  };
  return { type: MessageItemType.IMAGE, image_item: { media, mid_size: encrypted.length } };
}

const TRANSFER_MS = 40_000;
/**
 * Holds for the enciphered bytes, since the limit is applied while downloading.
 */
const MAX_MEDIA_BYTES = 20 * 1024 * 1024;
