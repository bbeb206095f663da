/** Keeps media in the history within bounds, and finds the images it holds. Nothing is decoded. */
import type { Content, Part } from './contentTypes.ts';
import { getFunctionResponseParts } from './parts.ts';

const MEGABYTE = 1024 * 1024;
const DEFAULT_MAX_INLINE_MEDIA_BYTES = 5 * MEGABYTE;
const FALLBACK_MIME_TYPE = 'application/octet-stream';

/**
 * The limit is in bytes. Unset, blank, zero, negative, fractional or unreadable values all give
 * the default.
 */
export function getMaxInlineMediaBytes(env: NodeJS.ProcessEnv = process.env): number {
  const configured = Number(env['TARN_CODE_MAX_INLINE_MEDIA_BYTES']?.trim() || Number.NaN);
  return Number.isSafeInteger(configured) && configured > 0
    ? configured
    : DEFAULT_MAX_INLINE_MEDIA_BYTES;
}

export function approxBase64Bytes(data: string): number {
  // Without a prefix `comma` is -1, so the subtraction below removes nothing and the whole string
  // counts.
  const comma = data.startsWith('data:') ? data.indexOf(',') : -1;
  const length = data.length - (comma + 1);
  if (length === 0) return 0;
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0;
  // Four characters carry three bytes, less the padding: 'AAAAAA==' gives 8 × 3 / 4 - 2 = 4.
  return Math.floor((length * 3) / 4) - padding;
}

export function oversizedMediaPlaceholder(mimeType: string, bytes: number, limit: number): string {
  // The type goes into text for the model, so anything not shaped like `type/subtype` is replaced
  // by the fallback.
  const mime = /^[\w.+-]+\/[\w.+-]+$/.test(mimeType) ? mimeType : FALLBACK_MIME_TYPE;
  return `[Media omitted: ${mime} is ~${megabytes(bytes)}MB, exceeding the ${megabytes(limit)}MB inline limit. Ask the user to resize/compress it, or reference it via an @file path so it can be read from disk.]`;
}

/** An oversized payload becomes a notice that tells the model what to do instead. */
export function clampInlineMediaPart(part: Part, limit = getMaxInlineMediaBytes()): Part {
  const data = part.inlineData?.data;
  if (!data) return part;
  const bytes = approxBase64Bytes(data);
  // A payload of exactly the limit passes, as the same object.
  if (bytes <= limit) return part;
  const mimeType = part.inlineData?.mimeType || FALLBACK_MIME_TYPE;
  return { text: oversizedMediaPlaceholder(mimeType, bytes, limit) };
}

/** Lazy: a caller that needs the first few images does not visit the whole history. */
export function* inlineImageParts(contents: readonly Content[], skip?: Content): Generator<Part> {
  for (const content of contents) {
    // Compared by identity: an equal copy of `skip` would still be visited.
    if (content === skip) continue;
    for (const part of content.parts ?? []) {
      if (isInlineImage(part)) yield part;
      // Tool results can carry images of their own, which follow directly after their part.
      for (const nested of getFunctionResponseParts(part) ?? []) {
        if (isInlineImage(nested)) yield nested;
      }
    }
  }
}

function isInlineImage(part: Part): boolean {
  return Boolean(part.inlineData?.mimeType?.startsWith('image/') && part.inlineData.data);
}

function megabytes(bytes: number): string {
  // One decimal, dropped when it is zero: 5 MB reads "5", not "5.0".
  return (bytes / MEGABYTE).toFixed(1).replace(/\.0$/, '');
}
