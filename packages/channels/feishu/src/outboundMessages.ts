/** Messages that are no cards. */
import { randomUUID } from 'node:crypto';
import type { OutboundFile } from '@tarn-code/channel-base/media/outboundFiles';
import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import { readText } from '@tarn-code/core/utils/json/members';
import { disarmMentions, toCardMarkdown } from './cards/cardText.ts';
import { splitByTables } from './cards/tables.ts';
import { type FeishuApi, FeishuCardDeliveryError } from './feishuApi.ts';
import { MAX_MESSAGE_BYTES } from './platform.ts';

/**
 * Each part is awaited before the next, which keeps their order. When one fails for good, the
 * earlier ones are already in the chat and the later ones are not sent.
 */
export async function sendMarkdown(api: FeishuApi, chatId: string, text: string): Promise<void> {
  for (const part of splitText(toCardMarkdown(text))) {
    // These messages know no tables.
    const content = splitByTables(part).map(segment => [
      segment.isTable
        ? { tag: 'code_block', language: 'PLAIN', text: segment.text }
        : { tag: 'md', text: segment.text },
    ]);
    try {
      await api.send(chatId, 'post', { zh_cn: { content } });
    } catch (error) {
      // With such a status the platform has answered and not taken the post, so the same part goes
      // out as plain text. Other failures leave open whether it arrived, and a second try could
      // show it twice.
      const isRefused =
        error instanceof FeishuCardDeliveryError && /^HTTP [24]/.test(error.detail ?? '');
      if (!isRefused) throw error;
      await api.send(chatId, 'text', { text: part });
    }
  }
}

export async function sendPlainText(api: FeishuApi, chatId: string, text: string): Promise<void> {
  // Mentions are disarmed before the split, so that the limit is measured on the text that is
  // really sent.
  for (const part of splitText(disarmMentions(text)))
    await api.send(chatId, 'text', { text: part });
}

export async function sendPicture(
  api: FeishuApi,
  chatId: string,
  { data, fileName }: OutboundFile,
): Promise<void> {
  const boundary = randomUUID();
  // A quote or line break would end the file name early and spoil the header: a"b.png becomes
  // a_b.png.
  const name = fileName.replace(/["\r\n]/g, '_');
  const parts = [
    `--${boundary}\r\nContent-Disposition: form-data; name="image_type"\r\n\r\nmessage\r\n`,
    `--${boundary}\r\nContent-Disposition: form-data; name="image"; filename="${name}"\r\n`,
    'Content-Type: application/octet-stream\r\n\r\n',
    data,
    `\r\n--${boundary}--\r\n`,
  ].map(part => (typeof part === 'string' ? Buffer.from(part) : part));
  const upload = {
    contentType: `multipart/form-data; boundary=${boundary}`,
    data: new Uint8Array(Buffer.concat(parts)),
  };
  const answer = await api.call('POST', '/im/v1/images', { upload, timeoutMs: 60_000 });
  // The message carries only this key, so the upload has to come first. No answer at all ends in
  // the same error as one without a key.
  const key = readText(answer?.data, 'image_key');
  if (!key) throw new Error(`Feishu did not take the picture ${name}: ${answer?.detail ?? ''}`);
  await api.send(chatId, 'image', { image_key: key });
}

function splitText(text: string): string[] {
  // The limit counts bytes, not characters: of Chinese ones, with three bytes each, about 6,666
  // fill a part.
  return splitReply(text, { limit: MAX_MESSAGE_BYTES, measure: Buffer.byteLength });
}
