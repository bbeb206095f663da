/*
 * Reads the size of a PNG from its first 24 bytes and judges whether it can be shown.
 * `readPngHeaderSize` doesn't judge what it reads, so its caller has to ask `isDrawable`.
 */
import { open } from 'node:fs/promises';
import type { ImageSize } from './fitImage.ts';

const MAX_INLINE_IMAGE_DIMENSION = 8192;
const MAX_INLINE_IMAGE_PIXELS = 40_000_000;

export function readValidatedInlinePngSize(png: Buffer): ImageSize | undefined {
  if (png.length < HEADER_LENGTH) return undefined;
  // Eight bytes of signature come first, then the chunk's length, 13 for IHDR, and its name.
  if (png.readUInt32BE(8) !== 13 || png.toString('latin1', 12, 16) !== 'IHDR') return undefined;
  const size = readSize(png);
  return isDrawable(size) ? size : undefined;
}

/**
 * Both limits are needed: 8192 x 8192 keeps to the first but has 67 million pixels.
 */
export function isDrawable({ width, height }: ImageSize): boolean {
  return (
    width > 0 &&
    height > 0 &&
    Math.max(width, height) <= MAX_INLINE_IMAGE_DIMENSION &&
    width * height <= MAX_INLINE_IMAGE_PIXELS
  );
}

/** The size of a picture without reading the whole file. */
export async function readPngHeaderSize(filePath: string): Promise<ImageSize | undefined> {
  try {
    const file = await open(filePath);
    try {
      const header = Buffer.alloc(HEADER_LENGTH);
      const { bytesRead } = await file.read(header, 0, HEADER_LENGTH, 0);
      return bytesRead === HEADER_LENGTH ? readSize(header) : undefined;
    } finally {
      await file.close();
    }
  } catch {
    return undefined;
  }
}

const HEADER_LENGTH = 24;

function readSize(header: Buffer): ImageSize {
  return { width: header.readUInt32BE(16), height: header.readUInt32BE(20) };
}
