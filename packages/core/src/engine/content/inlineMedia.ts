/** Keeps media in the history within bounds, and finds the images it holds. Nothing is decoded. */
import { createHash } from 'node:crypto';
import type { Content, Part } from './contentTypes.ts';
import { getFunctionResponseParts } from './parts.ts';

export interface StoredImagePayload {
  id: string;
  mimeType: string;
  data: string;
  /** Estimated decoded size. */
  bytes: number;
  displayName?: string;
}

export const IMAGE_ID_LENGTH = 12;

/** How a text refers to an image. */
export const IMAGE_REFERENCE_PATTERN = /\[image:([0-9a-f]{12})\]/gi;

const MEGABYTE = 1024 * 1024;
const DEFAULT_MAX_INLINE_MEDIA_BYTES = 5 * MEGABYTE;
const FALLBACK_MIME_TYPE = 'application/octet-stream';

export function getMaxInlineMediaBytes(env: NodeJS.ProcessEnv = process.env): number {
  const configured = Number(env['TARN_CODE_MAX_INLINE_MEDIA_BYTES']?.trim() || Number.NaN);
  return Number.isSafeInteger(configured) && configured > 0
    ? configured
    : DEFAULT_MAX_INLINE_MEDIA_BYTES;
}

export function approxBase64Bytes(data: string): number {
  const comma = data.startsWith('data:') ? data.indexOf(',') : -1;
  const length = data.length - (comma + 1);
  if (length === 0) return 0;
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0;
  return Math.floor((length * 3) / 4) - padding;
}

export function oversizedMediaPlaceholder(mimeType: string, bytes: number, limit: number): string {
  const mime = /^[\w.+-]+\/[\w.+-]+$/.test(mimeType) ? mimeType : FALLBACK_MIME_TYPE;
  return `[Media omitted: ${mime} is ~${megabytes(bytes)}MB, exceeding the ${megabytes(limit)}MB inline limit. Ask the user to resize/compress it, or reference it via an @file path so it can be read from disk.]`;
}

/** An oversized payload becomes a notice that tells the model what to do instead. */
export function clampInlineMediaPart(part: Part, limit = getMaxInlineMediaBytes()): Part {
  const data = part.inlineData?.data;
  if (!data) return part;
  const bytes = approxBase64Bytes(data);
  if (bytes <= limit) return part;
  const mimeType = part.inlineData?.mimeType || FALLBACK_MIME_TYPE;
  return { text: oversizedMediaPlaceholder(mimeType, bytes, limit) };
}

/** Lazy: whoever needs the first few images does not visit the whole history. */
export function* inlineImageParts(contents: readonly Content[], skip?: Content): Generator<Part> {
  for (const content of contents) {
    if (content === skip) continue;
    for (const part of content.parts ?? []) {
      if (isInlineImage(part)) yield part;
      for (const nested of getFunctionResponseParts(part) ?? []) {
        if (isInlineImage(nested)) yield nested;
      }
    }
  }
}

export function collectReferencedImageIds(contents: readonly Content[]): Set<string> {
  const ids = new Set<string>();
  const visit = (part: Part): void => {
    for (const match of part.text?.matchAll(IMAGE_REFERENCE_PATTERN) ?? []) {
      if (match[1]) ids.add(match[1].toLowerCase());
    }
    for (const nested of getFunctionResponseParts(part) ?? []) visit(nested);
  };
  for (const content of contents) content.parts?.forEach(visit);
  return ids;
}

/** The newest different images, oldest first. */
export function recentUniqueImages<T extends { stored: StoredImagePayload }>(
  images: ReadonlyArray<T | undefined>,
  max: number,
): T[] {
  const seen = new Set<string>();
  const taken: T[] = [];
  for (let index = images.length - 1; index >= 0 && taken.length < max; index--) {
    const image = images[index];
    if (!image || seen.has(image.stored.id)) continue;
    seen.add(image.stored.id);
    taken.push(image);
  }
  return taken.reverse();
}

/** The same image under the same MIME type always gets the same id. */
export function imagePartToStoredPayload(part: Part): StoredImagePayload {
  const data = part.inlineData?.data ?? '';
  const mimeType = part.inlineData?.mimeType || FALLBACK_MIME_TYPE;
  const displayName = part.inlineData?.displayName;
  const digest = createHash('sha256').update(mimeType).update('\0').update(data).digest('hex');
  return {
    id: digest.slice(0, IMAGE_ID_LENGTH),
    mimeType,
    data,
    bytes: approxBase64Bytes(data),
    ...(displayName === undefined ? {} : { displayName }),
  };
}

function isInlineImage(part: Part): boolean {
  return Boolean(part.inlineData?.mimeType?.startsWith('image/') && part.inlineData.data);
}

function megabytes(bytes: number): string {
  return (bytes / MEGABYTE).toFixed(1).replace(/\.0$/, '');
}
