/** The images that a conversation has shown last, and how many there are. */
import type { Content, Part } from '../content/contentTypes.ts';
import { inlineImageParts } from '../content/inlineMedia.ts';
import { getFunctionResponseParts, listToolParts } from '../content/parts.ts';

export interface RecentImage {
  part: Part;
  /** The entry of the history that held it. */
  turnIndex: number;
  /**
   * Set when the entry right before is the model's and holds a call.
   */
  sourceToolName?: string;
  sourceToolArgs?: Record<string, unknown>;
}

/** Oldest first. */
export function extractRecentImages(history: readonly Content[], maxCount: number): RecentImage[] {
  const images: RecentImage[] = [];
  // Goes from the end, so that the limit leaves out the oldest; `unshift` then restores the order
  // of the conversation.
  for (let turnIndex = history.length - 1; turnIndex >= 0; turnIndex--) {
    const found = imagePartsInContentReverse(history[turnIndex]!);
    const before = history[turnIndex - 1];
    const calls = before?.role === 'model' ? (before.parts ?? []) : [];
    const source = calls.find(part => part.functionCall)?.functionCall;
    for (const part of found) {
      if (images.length >= maxCount) return images;
      // Spreading undefined adds no keys, so an image without a call before it has no source and
      // is later listed as the user's.
      const origin = source && { sourceToolName: source.name, sourceToolArgs: source.args };
      images.unshift({ part, turnIndex, ...origin });
    }
  }
  return images;
}

/**
 * Last shown first, also within a response: an image A followed by a response with B and C gives
 * C, B, A. `toReversed` copies, so the history keeps its own order.
 */
export function imagePartsInContentReverse({ parts = [] }: Content): Part[] {
  return parts.toReversed().flatMap(part => {
    if (isImage(part)) return [part];
    return (getFunctionResponseParts(part) ?? []).filter(isImage).toReversed();
  });
}

/** What tools have shown; images of the user's own don't count. */
export function countToolResponseImages(history: readonly Content[]): number {
  return listToolParts(history)
    .flatMap(part => getFunctionResponseParts(part) ?? [])
    .filter(isImage).length;
}

/** Characters of base64 in all images. */
export function measureImagePayload(history: readonly Content[]): number {
  let size = 0;
  for (const part of inlineImageParts(history)) size += part.inlineData?.data.length ?? 0;
  return size;
}

/**
 * Makes one user entry: a text with a line for each image, then the images in the same order, so
 * that the first line belongs to the first image and so on. Without images there is no entry.
 */
export function buildImageRestorationBlock(images: readonly RecentImage[]): Content | undefined {
  if (images.length === 0) return undefined;
  const lines = images.map(({ turnIndex, sourceToolName, sourceToolArgs = {} }) => {
    const origin = sourceToolName
      ? `${sourceToolName} args=${JSON.stringify(sourceToolArgs)}`
      : 'user-provided image';
    return `- turn ${turnIndex}: ${origin}`;
  });
  const text = [HEADER, '', ...lines].join('\n');
  return { role: 'user', parts: [{ text }, ...images.map(image => image.part)] };
}

const HEADER =
  'Recent visual snapshots preserved from before context was compacted, the most recent last. Each image stands for a tool result or a user-pasted image from earlier in the conversation:';

/**
 * Looks at inline data only; an image that is given as `fileData` doesn't count.
 */
function isImage(part: Part): boolean {
  return part.inlineData?.mimeType?.startsWith('image/') ?? false;
}
