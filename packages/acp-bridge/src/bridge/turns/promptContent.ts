import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { ServeError } from '../../errors/serveErrors.ts';

/** What clients show of a prompt that waits. */
export function extractPromptText(content: unknown): string {
  if (!Array.isArray(content)) return '';
  for (const block of content) {
    const text = readText(block, 'type') === 'text' && readText(block, 'text');
    if (text) return text;
  }
  return content.some(block => readText(block, 'type') === 'image') ? '[image]' : '';
}

/** So that a client that reloads can show a waiting prompt with its pictures and files. */
export function extractMediaBlocks(content: unknown): unknown[] | undefined {
  if (!Array.isArray(content)) return undefined;
  const blocks = content.filter(block => {
    const type = readText(block, 'type');
    const isAttachment = type === 'resource' && Boolean(readMember(block, 'attachmentId'));
    return type === 'image' || type === 'audio' || isAttachment;
  });
  return blocks.length > 0 ? blocks : undefined;
}

/** Bytes as they are sent, so those of the encoded text. */
export function inlineAttachmentBlockBytes(blocks: readonly unknown[]): number {
  let bytes = 0;
  for (const block of blocks) {
    const type = readText(block, 'type');
    const resource = type === 'resource' ? readMember(block, 'resource') : undefined;
    const text =
      type === 'image'
        ? readText(block, 'data')
        : (readText(resource, 'blob') ?? readText(resource, 'text'));
    bytes += Buffer.byteLength(text ?? '');
  }
  return bytes;
}

/** From what a client sends, names of ours are taken out: with them it could speak for another one. */
export function removeOwnMeta(meta: unknown): Record<string, unknown> {
  if (!isRecord(meta)) return {};
  return Object.fromEntries(Object.entries(meta).filter(([name]) => !name.startsWith('tarn.')));
}

/** Only a daemon that keeps attachments can say what stands behind such a name. */
export function assertNoAttachments(blocks: readonly unknown[]): void {
  if (!blocks.some(block => readText(block, 'attachmentId') !== undefined)) return;
  throw new ServeError('This daemon keeps no attachments. Send the content itself.', {
    status: 400,
    code: 'attachments_unavailable',
  });
}
