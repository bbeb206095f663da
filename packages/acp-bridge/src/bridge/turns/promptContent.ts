import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  isAttemptedReference,
  pickReferences,
  type SessionAttachmentReference,
} from '../../attachments/attachmentReferences.ts';
import { ServeError } from '../../errors/serveErrors.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';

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
function inlineAttachmentBlockBytes(blocks: readonly unknown[]): number {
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

/** Whatever a client refers to has to be there, and all of it has to fit into one message to the agent. */
export function assertContent(
  { attachments }: Pick<SessionEntry, 'attachments'>,
  blocks: readonly unknown[],
): void {
  attachments?.assertReferences(blocks);
  if (!attachments && blocks.some(isAttemptedReference)) {
    throw new ServeError('This daemon keeps no attachments. Send the content itself.', {
      status: 400,
      code: 'attachments_unavailable',
    });
  }
  if (fitsOneMessage(blocks)) return;
  throw new ServeError(
    `A message can hold ${MAX_REFERENCES} attachments of ${MAX_MESSAGE_BYTES / 1024 / 1024} MiB altogether.`,
    { status: 413, code: 'message_too_large' },
  );
}

export function fitsOneMessage(blocks: readonly unknown[]): boolean {
  const references = pickReferences(blocks);
  const ids = new Set(references.map(({ attachmentId }) => attachmentId));
  const storedBytes = references.reduce((sum, { size }) => sum + size, 0);
  // In the message, a file is a third longer.
  const bytes = storedBytes + (inlineAttachmentBlockBytes(blocks) * 3) / 4;
  return (
    references.length <= MAX_REFERENCES &&
    ids.size === references.length &&
    bytes <= MAX_MESSAGE_BYTES
  );
}

/** With the files that it refers to. */
export async function resolveContent(
  { attachments }: Pick<SessionEntry, 'attachments'>,
  blocks: readonly unknown[],
): Promise<{ blocks: readonly unknown[]; references?: SessionAttachmentReference[] }> {
  if (!attachments || !blocks.some(isAttemptedReference)) return { blocks };
  const resolved = await attachments.resolveContentDegrading(blocks);
  return resolved.references.length > 0 ? resolved : { blocks: resolved.blocks };
}

/** As many as the agent notes of a message. */
const MAX_REFERENCES = 20;
/** A line to the agent can have 64 MiB. */
const MAX_MESSAGE_BYTES = 40 * 1024 * 1024;
