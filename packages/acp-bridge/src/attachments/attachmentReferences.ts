/** What clients send, and transcripts keep, in the place of a file that the daemon has. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export interface SessionAttachmentReference {
  type: 'image' | 'resource';
  attachmentId: string;
  mimeType: string;
  size: number;
}

export function isSessionAttachmentReference(value: unknown): value is SessionAttachmentReference {
  if (!isRecord(value)) return false;
  const { type, attachmentId, mimeType, size } = value;
  const isImage = type === 'image';
  return (
    (isImage || type === 'resource') &&
    typeof attachmentId === 'string' &&
    attachmentId !== '' &&
    typeof mimeType === 'string' &&
    (isImage ? mimeType.startsWith('image/') : mimeType !== '') &&
    Number.isSafeInteger(size) &&
    Number(size) >= (isImage ? 1 : 0)
  );
}

/** Whether it is meant as one, in order or not. All other blocks are content themselves. */
export function isAttemptedReference(block: unknown): boolean {
  return isRecord(block) && 'attachmentId' in block;
}

/** As the transcript keeps them: nothing else of what the client has sent. */
export function pickReferences(blocks: readonly unknown[]): SessionAttachmentReference[] {
  return blocks
    .filter(isSessionAttachmentReference)
    .map(({ type, attachmentId, mimeType, size }) => ({ type, attachmentId, mimeType, size }));
}
