/*
 * Checks an unknown value and turns it into attachment references, all or nothing. The list is
 * measured first, then each entry is checked by itself, and a single bad one discards the whole
 * list. Accepted entries are built anew from four fields, so other keys do not get through.
 */
import type { AttachmentReference } from '@tarn-code/core/engine/chat/chatTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** What the daemon keeps of a message's attachments. Nothing as soon as one of them is not in order. */
export function readDaemonAttachmentReferences(value: unknown): AttachmentReference[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  if (value.length > MAX_DAEMON_ATTACHMENT_REFERENCES) return undefined;
  const references = value.map(readReference);
  return references.every(each => each !== undefined) ? references : undefined;
}

function readReference(value: unknown): AttachmentReference | undefined {
  if (!isRecord(value)) return undefined;
  const { type, attachmentId, mimeType, size } = value;
  if (type !== 'image' && type !== 'resource') return undefined;
  if (!isName(attachmentId, 255) || !isName(mimeType, 128)) return undefined;
  // An image of 0 bytes is refused, a resource of 0 bytes passes; -1, 1.5 and NaN fail for both.
  const smallest = type === 'image' ? 1 : 0;
  if (typeof size !== 'number' || !Number.isSafeInteger(size) || size < smallest) return undefined;
  return { type, attachmentId, mimeType, size };
}

function isName(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength;
}

const MAX_DAEMON_ATTACHMENT_REFERENCES = 20;
